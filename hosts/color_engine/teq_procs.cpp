// "TEQInterface2": profiles and transforms.

#include <algorithm>

#include "engine_objects.h"

namespace color_engine {
namespace {

// Serves profiles and transforms alike; the proc type bound below chooses Object. A null handle
// gives a failure.
template <typename Object>
TEQStatus Reference(Object* object) {
  return StatusOf([&] { ++Require(object)->references; });
}
// Deletes the object with its last reference, after which the handle must not be used.
template <typename Object>
TEQStatus UnReference(Object* object) {
  return StatusOf([&] {
    if (--Require(object)->references == 0) delete object;
  });
}
constexpr ::TEQ_ReferenceProfileProc2& TEQ_ReferenceProfileProc2 = Reference;
constexpr ::TEQ_UnReferenceProfileProc2& TEQ_UnReferenceProfileProc2 = UnReference;
constexpr ::TEQ_ReferenceTransformProc2& TEQ_ReferenceTransformProc2 = Reference;
constexpr ::TEQ_UnReferenceTransformProc2& TEQ_UnReferenceTransformProc2 = UnReference;

// ---- Profiles ----

TEQStatus TEQ_ProfileFromCodeProc2(TEQProfile** profile, uint32_t code) {
  if (code != TEQCodeXYZ) return kFailure;
  return StatusOf([&] { *profile = new TEQProfile{IccProfile::XYZ()}; });
}

TEQStatus TEQ_MakeRAMProfileProc2(TEQProfile** profile, const void* data) {
  return StatusOf([&] {
    const auto* bytes = static_cast<const uint8_t*>(Require(data));
    size_t size = 0;
    // An ICC profile starts with its own size, the highest byte first: 0, 0, 2, 12 means 524. The
    // caller must supply at least as many bytes as that, since the size isn't passed separately.
    for (const uint8_t byte : std::span(bytes, 4)) size = size << 8 | byte;
    const std::span<const uint8_t> given(bytes, size);
    // Equal data must give the same handle: profiles with the same handle count as equal, and
    // colours keep their numbers between them.
    const auto equal = std::ranges::find_if(TEQProfile::all, [&](const TEQProfile* other) {
      return std::ranges::equal(other->icc->Bytes(), given);
    });
    *profile = equal != TEQProfile::all.end() ? *equal : nullptr;
    // A handle given out again counts one more reference, so each successful call has to be
    // matched by one release.
    if (*profile)
      ++(*profile)->references;
    else
      *profile = new TEQProfile(IccProfile::FromBytes(given));
  });
}

// The type of the record chooses the overload of Calibrated, and Unused swallows further
// arguments. Unlike TEQ_MakeRAMProfileProc2, this makes a new handle without looking for an equal
// one.
template <typename Record, typename... Unused>
TEQStatus MakeCal(TEQProfile** profile, const Record* cal, Unused...) {
  return StatusOf([&] { *profile = new TEQProfile{IccProfile::Calibrated(*Require(cal))}; });
}
constexpr ::TEQ_MakeCalGrayProc2& TEQ_MakeCalGrayProc2 = MakeCal;
constexpr ::TEQ_MakeCalRGBProc2& TEQ_MakeCalRGBProc2 = MakeCal;
constexpr ::TEQ_MakeCalCMYKProc2& TEQ_MakeCalCMYKProc2 = MakeCal;
constexpr ::TEQ_MakeCalLabProc2& TEQ_MakeCalLabProc2 = MakeCal;

TEQStatus TEQ_ProfileSizeProc2(TEQProfile* profile, uint32_t* size) {
  return StatusOf([&] { *size = static_cast<uint32_t>(Require(profile)->icc->Bytes().size()); });
}
// `data` must have room for the number of bytes that TEQ_ProfileSizeProc2 reports.
TEQStatus TEQ_ProfileDataProc2(TEQProfile* profile, void* data) {
  return StatusOf(
      [&] { std::ranges::copy(Require(profile)->icc->Bytes(), static_cast<uint8_t*>(data)); });
}
TEQStatus TEQ_ProfileColorSpaceProc2(TEQProfile* profile, uint32_t* space) {
  return StatusOf([&] { *space = Require(profile)->icc->Space(); });
}

// ---- Transforms ----

TEQStatus TEQ_MakeColorTransformProc2(TEQTransform** transform, TEQProfile* source,
                                      TEQProfile* destination, int32_t intent,
                                      const TEQOptions* options) {
  // Reads a single key and value, whatever the count. Without options, or with another key, there
  // is no black-point compensation.
  const bool blackPoint =
      options && options->count && options->key == TEQOptionBlackPoint && options->value;
  // The mixer is null because only transforms made from OPP profiles have spot inks. Profiles that
  // can't be joined fail here, not at the first use.
  return StatusOf([&] {
    *transform =
        new TEQTransform{nullptr, ProfileChain(Require(source)->icc, Require(destination)->icc,
                                               static_cast<uint32_t>(intent), blackPoint)};
  });
}

TEQStatus TEQ_TransformColorSpacesProc2(TEQTransform* transform, uint32_t* source,
                                        uint32_t* destination) {
  return StatusOf([&] {
    *source = Require(transform)->SourceSpace();
    *destination = transform->DestinationSpace();
  });
}

TEQStatus TEQ_ConcatTransformsProc2(TEQTransform** both, TEQTransform* first,
                                    TEQTransform* second) {
  // Keeps the first's mixer and joins what follows it. If the first is a mixer alone, the second's
  // chain is simply put after it; if it has a chain, as any without a mixer does, the two chains
  // become one.
  return StatusOf([&] {
    // No transform ends in inks, so the second has no mixer.
    Require(Require(first)->DestinationSpace() == Require(second)->SourceSpace());
    *both = new TEQTransform{
        first->mixer, first->chain ? ProfileChain(*first->chain, *second->chain) : *second->chain};
  });
}

// Returns the same transform with one more reference, so the caller releases both handles.
TEQStatus TEQ_OptimizeTransformProc2(TEQTransform** faster, TEQTransform* transform,
                                     const TEQOptions*) {
  return StatusOf([&] {
    // Builds the tables for bytes ahead of the first use. Behind a mixer the chain converts 16-bit
    // samples, for which these tables would be of no use.
    if (!Require(transform)->mixer) transform->chain->Prepare();
    ++transform->references;
    *faster = transform;
  });
}

TEQStatus TEQ_ApplyGeneralProc2(TEQTransform* transform, const TEQBuffer* source,
                                const TEQBuffer* destination, uint32_t rows, uint32_t pixels,
                                uint32_t) {
  return StatusOf(
      [&] { Require(transform)->Apply(*Require(source), *Require(destination), rows, pixels); });
}

}  // namespace

OfferedInterface ProfileAndTransformProcs() {
// Lists a proc under its name but points it to Uncalled, so it needs no function of its own here.
#define UNCALLED_ROW(method, proc) {#method, #proc, reinterpret_cast<ZEVProc>(Uncalled)},
  return {"TEQInterface2",
          {TEQInterface2_CALLED_PROCS(ENGINE_ROW) TEQInterface2_UNCALLED_PROCS(UNCALLED_ROW)}};
}

}  // namespace color_engine
