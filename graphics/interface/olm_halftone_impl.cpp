// Halftones and lists of them.

#include "halftone.h"
#include "interfaces.h"
#include "proc_conventions.h"

namespace olm {
namespace {

// The atom is built from a real string even if the client passes a null name.
zev::ZEVStringAtomRef AtomOf(const char* name) { return zev::ZEVStringAtomRef(name ? name : ""); }
// An atom without text goes out as null, so clients test the pointer and not the first character.
// Otherwise the pointer is the atom's own text, which the caller must not free.
const char* TextOf(const zev::ZEVStringAtomRef& name) {
  return *name.Text() ? name.Text() : nullptr;
}

// ---- Making ----

ZEVContainer* OLMNewHalftoneType1Proc(float frequency, float angle, ZEVContainer* spot,
                                      int32_t accurate, ZEVContainer* transfer, const char* name) {
  return Made([&] {
    // Designated initializers have to follow the order in which HalftoneParameters declares its
    // members, and members not named here keep their defaults. A null transfer or spot function is
    // acceptable. Any nonzero accurate is stored as true, so a client that passes 5 reads back 1.
    return New<Halftone>(HalftoneParameters{.type = HalftoneType::Screen,
                                            .name = AtomOf(name),
                                            .transfer = Optional<Function>(transfer),
                                            .frequency = frequency,
                                            .angle = angle,
                                            .spot = Optional<Function>(spot),
                                            .accurate = accurate != 0});
  });
}

ZEVContainer* OLMNewHalftoneType5Proc(ZEVContainer* defaultHalftone, ZEVContainer* list,
                                      const char* name) {
  return Made([&] {
    // A null list is replaced by a new empty one, so code that reads colorants from a halftone
    // made here finds a list in every case. The default halftone has no such replacement and may
    // stay null.
    return New<Halftone>(
        HalftoneParameters{.type = HalftoneType::PerColorant,
                           .name = AtomOf(name),
                           .defaultHalftone = Optional<Halftone>(defaultHalftone),
                           .colorants = list ? Required<HalftoneList>(list) : New<HalftoneList>()});
  });
}

// The three threshold types differ in their type and in how many sizes they have, so they share
// this maker. Types with a single pair of sizes pass 0 for width2 and height2.
ZEVContainer* NewThresholds(HalftoneType type, uint32_t width, uint32_t height, uint32_t width2,
                            uint32_t height2, ZEVContainer* thresholds, ZEVContainer* transfer,
                            const char* name) {
  using Stream = zev::CZEVPositionableStream;
  return Made([&] {
    // If the client has no thresholds, a new memory stream takes their place, so the member holds
    // a stream either way.
    return New<Halftone>(HalftoneParameters{
        .type = type,
        .name = AtomOf(name),
        .transfer = Optional<Function>(transfer),
        .thresholds = thresholds ? Stream(thresholds) : Stream::NewMemoryStream(),
        .width = width,
        .height = height,
        .width2 = width2,
        .height2 = height2});
  });
}
ZEVContainer* OLMNewHalftoneType6Proc(uint32_t width, uint32_t height, ZEVContainer* thresholds,
                                      ZEVContainer* transfer, const char* name) {
  return NewThresholds(HalftoneType::Thresholds, width, height, 0, 0, thresholds, transfer, name);
}
ZEVContainer* OLMNewHalftoneType10Proc(uint32_t xSquare, uint32_t ySquare, ZEVContainer* thresholds,
                                       ZEVContainer* transfer, const char* name) {
  // The two square sizes travel in the width and height members.
  // OLMHalftoneGetParametersType10Proc reads them back from there, so the two procs must change
  // together.
  return NewThresholds(HalftoneType::AngledThresholds, xSquare, ySquare, 0, 0, thresholds, transfer,
                       name);
}
ZEVContainer* OLMNewHalftoneType16Proc(uint32_t width, uint32_t height, uint32_t width2,
                                       uint32_t height2, ZEVContainer* thresholds,
                                       ZEVContainer* transfer, const char* name) {
  return NewThresholds(HalftoneType::WideThresholds, width, height, width2, height2, thresholds,
                       transfer, name);
}

// ---- Asking ----

int32_t OLMHalftoneGetTypeProc(ZEVContainer* halftone) {
  // This works for a halftone of any type, so a client can ask here first and then call the
  // parameter query that fits the answer.
  return Reported(int32_t{OLMNoType}, [&] {
    return static_cast<int32_t>(ObjectOf<Halftone>(halftone).Parameters().type);
  });
}

// Parameters that belong to another type must not be read as if they were meaningful, so the type
// is compared before anything is handed out. Asking for the type 1 parameters of a PerColorant
// halftone throws, for example. Callers must be inside Reported, as the two getters and
// GetThresholds are, to keep the exception from reaching the client.
const HalftoneParameters& ParametersOf(ZEVContainer* halftone, HalftoneType type) {
  const HalftoneParameters& parameters = ObjectOf<Halftone>(halftone).Parameters();
  if (parameters.type != type) throw OLMInternalException("the halftone is of another type");
  return parameters;
}

void OLMHalftoneGetParametersType1Proc(ZEVContainer* halftone, float* frequency, float* angle,
                                       ZEVContainer** spot, int32_t* accurate,
                                       ZEVContainer** transfer, const char** name) {
  Reported([&] {
    // The check comes before the first Put, so on a mismatch all six outputs stay as the caller
    // left them.
    const HalftoneParameters& h = ParametersOf(halftone, HalftoneType::Screen);
    Put(frequency, h.frequency);
    Put(angle, h.angle);
    Put(spot, HandleOf(h.spot));
    Put(accurate, h.accurate);
    Put(transfer, HandleOf(h.transfer));
    Put(name, TextOf(h.name));
  });
}

void OLMHalftoneGetParametersType5Proc(ZEVContainer* halftone, ZEVContainer** defaultHalftone,
                                       ZEVContainer** list, const char** name) {
  Reported([&] {
    // Here too a halftone of another type leaves the outputs alone, list included.
    const HalftoneParameters& h = ParametersOf(halftone, HalftoneType::PerColorant);
    Put(defaultHalftone, HandleOf(h.defaultHalftone));
    Put(list, HandleOf(h.colorants));
    Put(name, TextOf(h.name));
  });
}

// This is the counterpart of NewThresholds: one reader for the three threshold types, with the
// expected type given by the caller.
void GetThresholds(ZEVContainer* halftone, HalftoneType type, uint32_t* width, uint32_t* height,
                   uint32_t* width2, uint32_t* height2, ZEVContainer** thresholds,
                   ZEVContainer** transfer, const char** name) {
  // The pointers are cleared before the type is checked, so after a failure the caller finds null
  // in them. The sizes are not cleared and then keep their old values, which makes a null
  // thresholds the thing to test.
  Put(thresholds, nullptr);
  Put(transfer, nullptr);
  Put(name, nullptr);
  Reported([&] {
    const HalftoneParameters& h = ParametersOf(halftone, type);
    Put(width, h.width);
    Put(height, h.height);
    // Types 6 and 10 pass nullptr for these two outputs, so Put has to go on accepting a null
    // destination.
    Put(width2, h.width2);
    Put(height2, h.height2);
    Put(thresholds, h.thresholds.get());
    Put(transfer, HandleOf(h.transfer));
    Put(name, TextOf(h.name));
  });
}
void OLMHalftoneGetParametersType6Proc(ZEVContainer* halftone, uint32_t* width, uint32_t* height,
                                       ZEVContainer** thresholds, ZEVContainer** transfer,
                                       const char** name) {
  // The expected type is what keeps a type 10 or type 16 halftone from being read here, as they
  // use the same members.
  GetThresholds(halftone, HalftoneType::Thresholds, width, height, nullptr, nullptr, thresholds,
                transfer, name);
}
void OLMHalftoneGetParametersType10Proc(ZEVContainer* halftone, uint32_t* xSquare,
                                        uint32_t* ySquare, ZEVContainer** thresholds,
                                        ZEVContainer** transfer, const char** name) {
  GetThresholds(halftone, HalftoneType::AngledThresholds, xSquare, ySquare, nullptr, nullptr,
                thresholds, transfer, name);
}
void OLMHalftoneGetParametersType16Proc(ZEVContainer* halftone, uint32_t* width, uint32_t* height,
                                        uint32_t* width2, uint32_t* height2,
                                        ZEVContainer** thresholds, ZEVContainer** transfer,
                                        const char** name) {
  GetThresholds(halftone, HalftoneType::WideThresholds, width, height, width2, height2, thresholds,
                transfer, name);
}

// ---- Lists ----

ZEVContainer* OLMNewHalftoneListProc(ZEVContainer* first, const char* colorant) {
  return Made([&] {
    // Without a first halftone the list starts out empty and the colorant is ignored, since a name
    // has no meaning without its halftone.
    auto list = New<HalftoneList>();
    if (first) list->Add({Required<Halftone>(first), AtomOf(colorant)});
    return list;
  });
}
void OLMHalftoneListAddHalftoneProc(ZEVContainer* list, ZEVContainer* halftone,
                                    const char* colorant) {
  Reported([&] {
    // An entry pairs a halftone with the colorant it is for, which is why these lists do not use
    // the shared AddToList. Nothing here looks for an entry with the same colorant, so a repeated
    // name is simply passed to Add again.
    ObjectOf<HalftoneList>(list).Add({Required<Halftone>(halftone), AtomOf(colorant)});
  });
}
uint32_t OLMHalftoneListGetNumHalftonesProc(ZEVContainer* list) {
  return static_cast<uint32_t>(CountOfList<HalftoneList>(list));
}
ZEVContainer* OLMHalftoneListGetNthHalftoneProc(ZEVContainer* list, uint32_t index) {
  return Ask<HalftoneList>(list, [&](HalftoneList& l) {
    // Indexes count from 0, and one past the end gives null: a list of two answers for 0 and 1,
    // while 2 gives null.
    return index < l.Objects().size() ? HandleOf(l.Objects()[index].halftone) : nullptr;
  });
}
const char* OLMHalftoneListGetNthColorantProc(ZEVContainer* list, uint32_t index) {
  return Ask<HalftoneList>(list, [&](HalftoneList& l) {
    // Null can mean two things here: the index is past the end, or the entry's colorant has no
    // text. A caller that must tell them apart compares the index with the number of halftones.
    return index < l.Objects().size() ? TextOf(l.Objects()[index].colorant) : nullptr;
  });
}

}  // namespace

std::span<const PublishedInterface> HalftoneInterfaces() {
  static const zev::ProcRow halftone[] = {OLMHalftoneInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow list[] = {OLMHalftoneListInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow newHalftone[] = {OLMNewHalftoneInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow newList[] = {OLMNewHalftoneListInterface_PROCS(ZEV_PROC_ROW)};
  // The names are matched to their rows by hand, and the arrays all have one type, so the compiler
  // would not notice a swapped pair.
  static const PublishedInterface interfaces[] = {{"OLMHalftoneInterface", halftone},
                                                  {"OLMHalftoneListInterface", list},
                                                  {"OLMNewHalftoneInterface", newHalftone},
                                                  {"OLMNewHalftoneListInterface", newList}};
  return interfaces;
}

}  // namespace olm
