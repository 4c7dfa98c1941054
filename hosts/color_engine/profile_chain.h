// A conversion through a sequence of profiles: one transform of Little CMS.
#pragma once

#include "icc_profile.h"

namespace color_engine {

class ProfileChain {
 public:
  // Fails when the two profiles can't be joined.
  ProfileChain(IccProfile::Ptr source, IccProfile::Ptr destination, uint32_t intent,
               bool blackPoint);
  // Joins two chains. Fails unless the second starts in the space in which the first ends.
  ProfileChain(const ProfileChain& first, const ProfileChain& second);

  uint32_t SourceSpace() const { return links_.front().profile->Space(); }
  uint32_t DestinationSpace() const { return links_.back().profile->Space(); }

  // Components side by side, in the encodings of ICC profiles. The tables for a size of sample are
  // built by its first use, or by Prepare.
  void Convert(const uint8_t* from, uint8_t* to, size_t pixels) const;
  void Convert(const uint16_t* from, uint16_t* to, size_t pixels) const;
  void Prepare() const { TransformFor(1); }

 private:
  struct Link {
    IccProfile::Ptr profile;
    uint32_t intent;
    bool blackPoint;
  };
  using Transform = TransformStore::Transform;

  Transform NewTransform(uint32_t sampleBytes, uint32_t flags) const;
  // Making a transform takes milliseconds, so a profile of the chain keeps it for later chains of
  // the same profiles.
  Transform StoredTransform(uint32_t sampleBytes, uint32_t flags) const;
  cmsHTRANSFORM TransformFor(uint32_t sampleBytes) const;
  void PutGrays(const uint8_t* from, uint8_t* to, size_t pixels) const;

  std::vector<Link> links_;
  mutable Transform transforms_[2];     // for samples of one byte, and of two
  mutable std::vector<uint8_t> grays_;  // of Lab, by their lightness
};

}  // namespace color_engine
