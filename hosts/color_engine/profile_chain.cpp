#include "profile_chain.h"

#include <algorithm>

namespace color_engine {

ProfileChain::ProfileChain(IccProfile::Ptr source, IccProfile::Ptr destination, uint32_t intent,
                           bool blackPoint)
    : links_{{std::move(source), intent, blackPoint},
             {std::move(destination), intent, blackPoint}} {
  StoredTransform(2,
                  cmsFLAGS_NOOPTIMIZE);  // has no tables, and finds what is wrong with the profiles
}

ProfileChain::ProfileChain(const ProfileChain& first, const ProfileChain& second)
    : links_(first.links_) {
  Require(first.DestinationSpace() == second.SourceSpace());
  links_.insert(links_.end(), second.links_.begin(), second.links_.end());
}

ProfileChain::Transform ProfileChain::NewTransform(uint32_t sampleBytes, uint32_t flags) const {
  std::vector<cmsHPROFILE> profiles;
  std::vector<cmsBool> blackPoints;
  std::vector<cmsUInt32Number> intents;
  for (const Link& link : links_) {
    profiles.push_back(link.profile->Handle());
    blackPoints.push_back(link.blackPoint);
    intents.push_back(link.intent);
  }
  std::vector<cmsFloat64Number> fullyAdapted(links_.size(), 1);
  const auto format = [&](cmsHPROFILE profile) {
    return cmsFormatterForColorspaceOfProfile(profile, sampleBytes, FALSE);
  };
  return {Require(cmsCreateExtendedTransform(
              nullptr, static_cast<cmsUInt32Number>(profiles.size()), profiles.data(),
              blackPoints.data(), intents.data(), fullyAdapted.data(), nullptr, 0,
              format(profiles.front()), format(profiles.back()), flags)),
          cmsDeleteTransform};
}

ProfileChain::Transform ProfileChain::StoredTransform(uint32_t sampleBytes, uint32_t flags) const {
  TransformStore::Key key = {sampleBytes, flags};
  for (const Link& link : links_)
    key.insert(key.end(), {link.profile->Serial(), link.intent, link.blackPoint});
  // A profile of XYZ is made for one use, so the profile at the other end keeps the transform.
  const Link& keeper = SourceSpace() == TEQSpaceXYZ ? links_.back() : links_.front();
  return keeper.profile->Transforms().Get(std::move(key),
                                          [&] { return NewTransform(sampleBytes, flags); });
}

cmsHTRANSFORM ProfileChain::TransformFor(uint32_t sampleBytes) const {
  Transform& transform = transforms_[sampleBytes - 1];
  // A grid over linear light would be too coarse in the dark.
  const uint32_t flags = SourceSpace() == TEQSpaceXYZ ? cmsFLAGS_NOOPTIMIZE : 0;
  if (!transform) transform = StoredTransform(sampleBytes, flags);
  return transform.get();
}

void ProfileChain::Convert(const uint8_t* from, uint8_t* to, size_t pixels) const {
  cmsDoTransform(TransformFor(1), from, to, static_cast<cmsUInt32Number>(pixels));
  if (SourceSpace() == TEQSpaceLab) PutGrays(from, to, pixels);
}

// Converts the grays of Lab exactly. They lie between the points of a transform's grid, so that
// white would come out tinted. A conversion without a grid takes twenty times as long, so it is
// used for these grays only, and once for each.
void ProfileChain::PutGrays(const uint8_t* from, uint8_t* to, size_t pixels) const {
  constexpr uint8_t kNoHue = 128;
  const size_t components = ComponentsOf(DestinationSpace());
  if (grays_.empty()) {
    std::vector<uint8_t> labs;
    for (int lightness = 0; lightness < 256; ++lightness)
      labs.insert(labs.end(), {static_cast<uint8_t>(lightness), kNoHue, kNoHue});
    grays_.resize(256 * components);
    cmsDoTransform(StoredTransform(1, cmsFLAGS_NOOPTIMIZE).get(), labs.data(), grays_.data(), 256);
  }
  for (size_t i = 0; i < pixels; ++i, from += 3, to += components)
    if (from[1] == kNoHue && from[2] == kNoHue)
      std::copy_n(&grays_[from[0] * components], components, to);
}
void ProfileChain::Convert(const uint16_t* from, uint16_t* to, size_t pixels) const {
  cmsDoTransform(TransformFor(2), from, to, static_cast<cmsUInt32Number>(pixels));
}

}  // namespace color_engine
