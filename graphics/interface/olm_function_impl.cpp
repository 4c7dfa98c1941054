// Functions and lists of them.

#include "interfaces.h"
#include "interp_function.h"
#include "pc_function.h"
#include "proc_conventions.h"
#include "sampled_function.h"
#include "stitch_function.h"

namespace olm {
namespace {

// ---- Making ----

ZEVContainer* OLMNewSampledFunctionProcV2(uint32_t inputs, const float* domain, uint32_t outputs,
                                          const float* range,
                                          const OLMSampledFunctionParams* params,
                                          ZEVContainer* samples) {
  // The signature joins the two counts with the arrays they describe, and the order inputs,
  // domain, outputs, range is the same in all four makers. Nothing here compares a count with the
  // length of its array, which the caller has to get right.
  return Made([&] {
    return New<SampledFunction>(FunctionSignature{inputs, domain, outputs, range}, Given(params),
                                Required<ObjDataSource>(samples));
  });
}
ZEVContainer* OLMNewInterpFunctionProcV2(uint32_t inputs, const float* domain, uint32_t outputs,
                                         const float* range,
                                         const OLMInterpFunctionParams* params) {
  return Made([&] {
    return New<InterpFunction>(FunctionSignature{inputs, domain, outputs, range}, Given(params));
  });
}
ZEVContainer* OLMNewStitchFunctionProcV2(uint32_t inputs, const float* domain, uint32_t outputs,
                                         const float* range,
                                         const OLMStitchFunctionParams* params) {
  return Made([&] {
    // Three separate fields of params are needed below, so it is turned into a reference once,
    // before the first of them is read. The function list goes through Optional, so a null list is
    // left for StitchFunction to judge.
    const OLMStitchFunctionParams& given = Given(params);
    return New<StitchFunction>(FunctionSignature{inputs, domain, outputs, range},
                               Optional<FunctionList>(given.functions), given.bounds, given.encode);
  });
}
ZEVContainer* OLMNewPCFunctionProcV2(uint32_t inputs, const float* domain, uint32_t outputs,
                                     const float* range, const OLMCalculatorBlock* program) {
  return Made([&] {
    // The program is passed on as a plain pointer, without Given, which leaves a null program to
    // PCFunction.
    return New<PCFunction>(FunctionSignature{inputs, domain, outputs, range}, program);
  });
}

// ---- Asking ----

int32_t OLMFunctionGetTypeProc(ZEVContainer* function) {
  // The fallback is spelled out as OLMNoType, whereas the dimension queries below leave theirs to
  // Ask.
  return Reported(int32_t{OLMNoType},
                  [&] { return static_cast<int32_t>(ObjectOf<Function>(function).Type()); });
}
uint32_t OLMFunctionGetDimInProc(ZEVContainer* function) {
  return Ask<Function>(function, [](Function& f) { return static_cast<uint32_t>(f.DimIn()); });
}
uint32_t OLMFunctionGetDimOutProc(ZEVContainer* function) {
  return Ask<Function>(function, [](Function& f) { return static_cast<uint32_t>(f.DimOut()); });
}
const float* OLMFunctionGetDomainProc(ZEVContainer* function) {
  // The pointer comes without a length. A caller has to work that out from the number of inputs,
  // and for the range from the number of outputs.
  return Ask<Function>(function, [](Function& f) { return DataOf(f.Domain()); });
}
const float* OLMFunctionGetRangeProc(ZEVContainer* function) {
  return Ask<Function>(function, [](Function& f) { return DataOf(f.Range()); });
}

void OLMFunctionGetSampledFunctionDataProc(ZEVContainer* function, int32_t* order,
                                           const float** encode, const float** decode,
                                           const uint32_t** size, ZEVContainer** samples) {
  // The handle is cleared ahead of the lookup, so a call that fails inside Reported leaves null in
  // samples rather than whatever the caller's variable held. The other outputs are written after
  // the cast and keep their old contents on such a failure.
  Put(samples, nullptr);
  Reported([&] {
    const auto& f = As<SampledFunction>(ObjectOf<Function>(function));
    Put(order, f.Order());
    Put(encode, DataOf(f.Encode()));
    Put(decode, DataOf(f.Decode()));
    Put(size, DataOf(f.Size()));
    Put(samples, HandleOf(f.Source()));
  });
}
void OLMFunctionGetInterpFunctionDataProc(ZEVContainer* function, const float** c0,
                                          const float** c1, float* exponent) {
  // No handle is among these outputs, so nothing is cleared first. If the function is not an
  // InterpFunction, c0, c1 and exponent stay as the caller left them, and their contents do not
  // tell whether the call worked.
  Reported([&] {
    const auto& f = As<InterpFunction>(ObjectOf<Function>(function));
    Put(c0, DataOf(f.C0()));
    Put(c1, DataOf(f.C1()));
    Put(exponent, f.Exponent());
  });
}
void OLMFunctionGetStitchFunctionDataProc(ZEVContainer* function, ZEVContainer** functions,
                                          const float** bounds, const float** encode) {
  // As with sampled functions, the handle is cleared first so that a failed lookup cannot leave a
  // stale one behind.
  Put(functions, nullptr);
  Reported([&] {
    const auto& f = As<StitchFunction>(ObjectOf<Function>(function));
    Put(functions, HandleOf(f.GetFunctionList()));
    Put(bounds, DataOf(f.Bounds()));
    Put(encode, DataOf(f.Encode()));
  });
}
void OLMFunctionGetPCFunctionDataProc(ZEVContainer* function, const OLMCalculatorBlock** program) {
  // What goes out is the address of the block that GetProgram refers to, not a copy, so the caller
  // must neither change nor free it.
  Reported([&] { Put(program, &As<PCFunction>(ObjectOf<Function>(function)).GetProgram()); });
}

uint8_t OLMFunctionFunctionEqualProc(ZEVContainer* function, ZEVContainer* other) {
  // Nulls are settled before any lookup: two nulls are equal and give 1, while one null against a
  // real function gives 0. Only two real containers get as far as Equal, and there both must hold
  // functions.
  if (!function || !other) return function == other;
  return Ask<Function>(function, [&](Function& f) { return f.Equal(ObjectOf<Function>(other)); });
}
int32_t OLMFunctionApplyFunctionProc(ZEVContainer* function, const float* in, float* out) {
  // Given yields a reference to the first float, and taking its address turns it back into an
  // array pointer for Evaluate. The caller's arrays must have room for as many floats as the
  // function has inputs and outputs, as no count is passed.
  return Reported(int32_t{OLMNoType}, [&] {
    return static_cast<int32_t>(ObjectOf<Function>(function).Evaluate(&Given(in), &Given(out)));
  });
}

// ---- Lists ----

ZEVContainer* OLMNewFunctionListProcV2(ZEVContainer* first) {
  // Through Optional a null first is acceptable, so a list can be asked for before there is a
  // function to put in it.
  return Made([&] { return New<FunctionList>(Optional<Function>(first)); });
}
void OLMFunctionListAddFunctionProc(ZEVContainer* list, ZEVContainer* function) {
  AddToList<FunctionList, Function>(list, function);
}
uint32_t OLMFunctionListGetNumFunctionsProc(ZEVContainer* list) {
  return static_cast<uint32_t>(CountOfList<FunctionList>(list));
}
ZEVContainer* OLMFunctionListGetNthFunctionProcV2(ZEVContainer* list, uint32_t index) {
  return NthOfList<FunctionList>(list, index);
}

}  // namespace

std::span<const PublishedInterface> FunctionInterfaces() {
  static const zev::ProcRow function[] = {OLMFunctionInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow list[] = {OLMFunctionListInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow newFunction[] = {OLMNewFunctionInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow newList[] = {OLMNewFunctionListInterface_PROCS(ZEV_PROC_ROW)};
  // Each name has to stay beside the rows of its own macro. All the arrays have the same element
  // type, so a swapped pair would still compile. The tables are static because the returned span
  // refers to them after the call has ended.
  static const PublishedInterface interfaces[] = {{"OLMFunctionInterface", function},
                                                  {"OLMFunctionListInterface", list},
                                                  {"OLMNewFunctionInterface", newFunction},
                                                  {"OLMNewFunctionListInterface", newList}};
  return interfaces;
}

}  // namespace olm
