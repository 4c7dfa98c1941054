/*
 * Runs settings scripts in a restricted Tcl interpreter whose set and get commands act directly on
 * a control table. The constructor registers a pair of commands per control, each carrying a
 * pointer to its entry in bindings_; Evaluate then runs the text, and Tcl calls SetControl or
 * GetControl back with that pointer. Nothing is rolled back: commands that ran before an error
 * keep their effect.
 */
#include "interpreter.h"

#include <tcl.h>

#include <climits>
#include <new>

namespace kvx {
namespace {

// Settings of older releases. Files that hold them must load.
constexpr const char* kRetired[] = {"setCompositeEdges",
                                    "setVerticalSmooth",
                                    "setLeftRight",
                                    "setChangeVerEXPixel",
                                    "setChangeEXPixel",
                                    "setCUKernelRadius",
                                    "setCUKernelHeight",
                                    "setCUConstraint",
                                    "setFlareKernelRadius",
                                    "setFlareKernelHeight",
                                    "setFlareKD1",
                                    "setFlareKD2",
                                    "setFlareMatteDensity",
                                    "setRed_k1",
                                    "setRed_k2",
                                    "setRed_k3",
                                    "setRed_k4"};

// Accepts any arguments and succeeds, since an unknown command would end the evaluation of an old
// file at that point.
int DoNothing(void*, Tcl_Interp*, int, Tcl_Obj* const*) { return TCL_OK; }

}  // namespace

Interpreter::Interpreter(ControlTable& controls) : tcl_(nullptr, Tcl_DeleteInterp) {
  // Tcl's library has to be initialised before the first interpreter is made; the static does this
  // once per process.
  static const bool started = (Tcl_FindExecutable("dummy"), true);
  (void)started;
  tcl_.reset(Tcl_CreateInterp());
  if (!tcl_ || Tcl_MakeSafe(tcl_.get()) != TCL_OK) throw std::bad_alloc();

  for (const char* name : kRetired) {
    Tcl_CreateObjCommand(tcl_.get(), name, DoNothing, nullptr, nullptr);
  }
  bindings_.reserve(AllControls().size());  // the commands point into it
  for (const ControlInfo& info : AllControls()) {
    Binding& binding = bindings_.emplace_back(&controls, &info);
    const std::string key = info.key;
    Tcl_CreateObjCommand(tcl_.get(), ("set" + key).c_str(), SetControl, &binding, nullptr);
    Tcl_CreateObjCommand(tcl_.get(), ("get" + key).c_str(), GetControl, &binding, nullptr);
  }
}

ScriptHost::Result Interpreter::Evaluate(const std::string& script) {
  // Tcl_EvalEx takes the length as an int, and a negative one would make it read up to a null
  // byte.
  if (script.size() > INT_MAX) return {TCL_ERROR, "the script is too long"};
  const int code =
      Tcl_EvalEx(tcl_.get(), script.data(), static_cast<int>(script.size()), TCL_EVAL_GLOBAL);
  return {code, Tcl_GetStringResult(tcl_.get())};
}

int Interpreter::SetControl(void* data, Tcl_Interp* tcl, int count, Tcl_Obj* const* words) {
  const auto& [controls, info] = *static_cast<const Binding*>(data);
  // The count includes the command's own name, so a control of three values needs at least 4
  // words.
  if (count <= info->count) {
    Tcl_WrongNumArgs(tcl, 1, words, info->count == 1 ? "value" : "value value value");
    return TCL_ERROR;
  }
  // All values are parsed before Set, so "10 20 x" fails and leaves the control as it was. For a
  // control of one value the other two stay 0.
  Triple values{};
  for (int i = 0; i < info->count; ++i) {
    if (Tcl_GetIntFromObj(tcl, words[i + 1], &values[i]) != TCL_OK) return TCL_ERROR;
  }
  controls->Set(info->Id(), values);
  return TCL_OK;
}

int Interpreter::GetControl(void* data, Tcl_Interp* tcl, int, Tcl_Obj* const*) {
  const auto& [controls, info] = *static_cast<const Binding*>(data);
  const auto [a, b, c] = controls->Get(info->Id());
  Tcl_SetObjResult(tcl,
                   info->count == 1 ? Tcl_ObjPrintf("%d", a) : Tcl_ObjPrintf("%d %d %d", a, b, c));
  return TCL_OK;
}

}  // namespace kvx
