// Two plain profiles give one transform of the engine. Where one side is made of transforms, or is
// for proofs, the two sides meet in XYZ.

#include "color_mgr.h"

#include <numeric>

#include "color_converter.h"

namespace olm {
namespace {

// Null as long as no engine was found. ChooseTransform then falls back on formulas, whereas
// RequireColorMgr throws.
constinit ColorMgr* manager = nullptr;

// Makes the transform from a source profile to a profile of the engine.
OLMTEQTransform TransformInto(const ColorProfile& source, const OLMTEQProfile& destination) {
  if (!source.IsOPP())
    return MakeColorTransform(source.GetProfileRef(), destination, source.GetIntent(),
                              source.GetBPCMode());
  // For inks, the destination is first wrapped as a profile with process colours alone, since the
  // mixer takes both sides in that form. Only the mixer's transform data are returned.
  const auto& procs = RequireOPP<_t_OPPTransformInterface>();
  const OPPOwner<OPPProfile> process = NewOPPProfile(OPPProcessOnly, destination);
  const OPPOwner<OPPTransform> mixer = OwnOPP(procs.NewTransform(), procs.DeleteTransform);
  int32_t unchanged = 0;
  CheckEngine(procs.Make(mixer.get(), *source.GetOPPProfile(), process.get(),
                         IntentCode(source.GetIntent()), 0, &unchanged));
  return OLMTEQTransform::Make([&](TEQTransform** out) { return procs.GetData(mixer.get(), out); });
}

// Both halves take the source's intent, so the destination's own isn't asked for here. The
// destination isn't const because GetSimulationTransform keeps what it makes in it.
OLMTEQTransform MakeTransform(const ColorProfile& source, ColorProfile& destination) {
  const int32_t intent = source.GetIntent();
  const bool isProof = bool(destination.GetProfile2Ref());
  if (!source.IsTransform() && !destination.IsTransform() && !isProof)
    return TransformInto(source, destination.GetProfileRef());
  // The first half leads from the source to XYZ and the second from XYZ to the destination, so
  // their order can't be swapped. Proofs are asked about first.
  return ConcatTransforms(
      source.IsTransform() ? source.GetSrcTEQTrans() : TransformInto(source, XYZProfile()),
      isProof ? destination.GetSimulationTransform(intent)
      : destination.IsTransform()
          ? destination.GetTEQTrans(intent)
          : destination.MakeXYZTransform(destination.GetProfileRef(), {}, true, intent));
}

// The spaces of a composite's list after its process space; none if it has no process space.
std::span<const Ref<ColorSpace>> SpotsOf(const ColorSpace& inks) {
  if (!inks.GetCsList() || inks.GetCsList()->Objects().size() < 2) return {};
  const std::span<const Ref<ColorSpace>> spaces = inks.GetCsList()->Objects();
  // The list must begin with a space that is no Separation and go on with Separations only;
  // another order throws. Callers rely on this when they take the front as the process space.
  for (size_t i = 0; i < spaces.size(); ++i)
    if ((spaces[i]->GetFamily() == ColorFamily::Separation) != (i > 0))
      throw OLMInternalException();
  return spaces.subspan(1);
}

// Gives each spot 256 colours of the target, one after the other. For two spots in CMYK, a table
// has 1024 bytes, and tint 10 of the second spot starts at 1024 + 40.
Vector<uint8_t> SpotTables(std::span<const Ref<ColorSpace>> spots, const Ref<ColorSpace>& target) {
  uint8_t tints[256];
  std::iota(std::begin(tints), std::end(tints), 0);
  const size_t tableBytes = std::size(tints) * static_cast<size_t>(target->NumColorComponents());
  Vector<uint8_t> tables(spots.size() * tableBytes);
  for (size_t i = 0; i < spots.size(); ++i)
    ColorConverter(spots[i], target, nullptr)
        .ConvertRow(tints, &tables[i * tableBytes], 256, false);
  // CMYK tables are stored as light: full ink, 255, becomes 0, and blank paper becomes 255.
  if (target->GetFamily() == ColorFamily::CMYK)
    for (uint8_t& ink : tables) ink = static_cast<uint8_t>(255 - ink);
  return tables;
}

}  // namespace

// ---- The cache ----

void XFormCache::SetLimit(uint32_t limit) {
  // The new limit is set in either case, but only a lower one empties the cache. Add can then rely
  // on never having more than one entry too many.
  if (limit < std::exchange(limit_, limit)) Flush();
}

Ref<ColorTransform> XFormCache::Lookup(const Key& key) {
  const auto found = std::ranges::find_if(entries_, [&](const Entry& entry) {
    return entry.key.optimized == key.optimized && entry.key.spotMode == key.spotMode &&
           entry.key.source->SameUse(*key.source) &&
           entry.key.destination->SameUse(*key.destination);
  });
  if (found == entries_.end()) return nullptr;
  // Moves the hit to the front and shifts those before it by one, so A B C becomes C A B after a
  // hit on C. The least recently used entry is thus at the end, where Add drops it.
  std::rotate(entries_.begin(), found, found + 1);
  return entries_.front().transform;
}

void XFormCache::Add(Key key, Ref<ColorTransform> transform) {
  entries_.insert(entries_.begin(), {std::move(key), std::move(transform)});
  // With a limit of 0, the new entry itself is dropped at once. The caller still has its own
  // reference.
  if (entries_.size() > limit_) entries_.pop_back();
}

// ---- The manager ----

void ColorMgr::SetUncalProfile(ColorFamily family, Ref<ColorProfile> profile) {
  // Null is allowed and takes the family's profile away. The check comes before the index is used,
  // and revision_ changes with every accepted call, even if the profile is the same.
  if (family < ColorFamily::Gray || family > ColorFamily::Lab ||
      (profile && profile->GetColorSpaceFamily() != family))
    throw OLMInternalException("an uncalibrated profile must be of its family, one of Gray to Lab");
  uncalibrated_[static_cast<size_t>(family)] = std::move(profile);
  ++revision_;
}

const Ref<ColorProfile>& ColorMgr::GetUncalProfile(ColorFamily family) const {
  // Larger families are clamped to the last slot, so that a reference can be returned for them
  // too.
  return uncalibrated_[std::min(static_cast<size_t>(family), std::size(uncalibrated_) - 1)];
}

Ref<ColorTransform> ColorMgr::GetTransform(const Ref<ColorProfile>& source,
                                           const Ref<ColorProfile>& destination, uint32_t options,
                                           const SpotMode* spotMode) {
  if (!source || !destination) throw OLMInternalException();
  std::span<const Ref<ColorSpace>> spots;
  if (spotMode && source->IsOPP()) spots = SpotsOf(spotMode->inks);
  // Of the options, just the optimising one goes into the key, because the others don't affect
  // what is made here.
  XFormCache::Key key{source, destination, (options & kOptimizeTransforms) != 0, !spots.empty()};
  if (Ref<ColorTransform> cached = cache_.Lookup(key)) return cached;

  // With spots, the transform covers the process colours alone, and the spots get tables instead.
  // Without spots, the source itself is used, and one with a second profile is refused.
  const Ref<ColorProfile>& process =
      spots.empty() ? source : spotMode->inks.GetCsList()->Objects().front()->GetEffectiveProfile();
  if (!process || (spots.empty() && process->GetProfile2Ref())) throw OLMInternalException();
  OLMTEQTransform transform = MakeTransform(*process, *destination);
  if (key.optimized) {
    const TEQOptions none{};
    // The unoptimised transform is the input here, and it is released when the result replaces it.
    transform =
        OLMTEQTransform::Make(RequireTEQInterface().OptimizeTransform, transform.get(), &none);
  }
  // SpotTables makes converters, which may call this method again for the spots' alternate spaces
  // and so change the cache. The new entry is therefore added after that, and no position in the
  // cache is held meanwhile. The inner calls pass no spotMode, which ends the recursion.
  auto made =
      New<ColorTransform>(std::move(transform), spots.size(),
                          spots.empty() ? Vector<uint8_t>() : SpotTables(spots, spotMode->target));
  cache_.Add(std::move(key), made);
  return made;
}

void CreateColorMgr() {
  // Forgets an engine found earlier, so that the request below looks for the current one.
  ForgetTEQInterface();
  try {
    // Called for its failure alone: without an engine, the manager stays null and this function
    // returns quietly.
    RequireTEQInterface();
  } catch (const std::exception&) {
    return;
  }
  manager = new ColorMgr;
}

// The pointer is cleared before the manager is deleted, so GetColorMgr gives null to whatever runs
// during the deletion.
void DestroyColorMgr() { delete std::exchange(manager, nullptr); }

ColorMgr* GetColorMgr() { return manager; }
ColorMgr& RequireColorMgr() {
  return manager ? *manager
                 : throw OLMInternalException(
                       "this needs a colour engine, which the host registers before OLMInitialize");
}

}  // namespace olm
