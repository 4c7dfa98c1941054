// The colour manager: makes the transforms between profiles, keeps the latest, and knows the
// profiles that stand in for uncalibrated colour. It exists only when the host has a colour engine.
#pragma once

#include <algorithm>

#include "color_space.h"
#include "color_transform.h"

namespace olm {

// When the stand-in profiles are used. The numbers are those that clients see.
enum class UncalPolicy : int32_t {
  ForSpacesWithout,
  UnlessBothHave,  // on both sides of a conversion, unless both have a profile of their own
  Always,
};

// Options of a port that concern colour management.
inline constexpr uint32_t kKeepNumbersWithinFamily = 0x100;  // no transform from RGB to RGB, say
inline constexpr uint32_t kOptimizeTransforms = 0x200;

// The most recently used transforms.
class XFormCache {
 public:
  struct Key {
    Ref<ColorProfile> source, destination;
    bool optimized, spotMode;
  };

  uint32_t Limit() const { return limit_; }
  uint32_t Count() const { return static_cast<uint32_t>(entries_.size()); }
  void SetLimit(uint32_t limit);  // lowering it drops all entries
  void Flush() { entries_.clear(); }

  Ref<ColorTransform> Lookup(const Key& key);  // null when it isn't there
  void Add(Key key, Ref<ColorTransform> transform);

 private:
  struct Entry {
    Key key;
    Ref<ColorTransform> transform;
  };

  uint32_t limit_ = 3;
  Vector<Entry> entries_;  // the latest first
};

class ColorMgr : public Allocated {
 public:
  // Sets the stand-in profile of one of the families Gray to Lab; null removes it.
  // OLMInternalException for other families, and for a profile of another family.
  void SetUncalProfile(ColorFamily family, Ref<ColorProfile> profile);
  const Ref<ColorProfile>& GetUncalProfile(ColorFamily family) const;
  UncalPolicy SetUncalProfilePolicy(UncalPolicy policy) {
    ++revision_;
    return std::exchange(policy_, policy);
  }
  UncalPolicy GetUncalProfilePolicy() const { return policy_; }
  void NotePageProfile() { ++revision_; }          // a page has got another profile
  uint32_t Revision() const { return revision_; }  // counts the changes of profiles and policy

  XFormCache& Cache() { return cache_; }
  void FlushXFormCache() { cache_.Flush(); }

  // For mixing spot inks here and not in the engine, which is faster and less exact: `inks` is the
  // composite space whose profile is the source, `target` the space of the destination.
  struct SpotMode {
    const ColorSpace& inks;
    Ref<ColorSpace> target;
  };
  // `options` are a port's. OLMInternalException for profiles that can't serve on their side.
  Ref<ColorTransform> GetTransform(const Ref<ColorProfile>& source,
                                   const Ref<ColorProfile>& destination, uint32_t options,
                                   const SpotMode* spotMode = nullptr);

 private:
  XFormCache cache_;
  Ref<ColorProfile> uncalibrated_[4];
  UncalPolicy policy_ = UncalPolicy::ForSpacesWithout;
  uint32_t revision_ = 0;
};

// Makes the manager if there is an engine; if not, the binder has told the host so.
void CreateColorMgr();
void DestroyColorMgr();
ColorMgr* GetColorMgr();      // null without an engine
ColorMgr& RequireColorMgr();  // OLMInternalException without one
// Colours that were converted under another revision may convert differently now.
inline uint32_t ColorRevision() { return GetColorMgr() ? GetColorMgr()->Revision() : 0; }

}  // namespace olm
