// A hash of what a recorded drawing shows. Cached pixels of an earlier playback stay valid as long
// as the hash is the same.
#pragma once

#include <cstdint>
#include <span>

#include "olm_memory.h"

namespace olm {

class ContentDigest {
 public:
  // Reads at most `mostBytes` of pixels.
  explicit ContentDigest(size_t mostBytes) : bytesLeft_(mostBytes) {}

  void Add(uint64_t value);
  // Adds pixels in memory that a client can write to.
  void AddPixels(std::span<const std::byte> pixels);
  // Notes that a part comes from a client's callback or stream, which may give other data each
  // time.
  void AddAnswers() { hasAnswers_ = true; }
  // Notes that a client's own code draws a part, perhaps differently each time.
  void AddArtwork() { hasAnswers_ = hasArtwork_ = true; }
  // False when the object has been added already.
  bool IsNew(const void* object);

  uint64_t Value() const { return value_; }
  bool HasAnswers() const { return hasAnswers_; }
  bool HasArtwork() const { return hasArtwork_; }
  bool IsWhole() const { return isWhole_; }  // false when there were more pixels than may be read

 private:
  uint64_t value_ = 0;
  size_t bytesLeft_;
  bool hasAnswers_ = false, hasArtwork_ = false, isWhole_ = true;
  Vector<const void*> seen_;  // sorted
};

}  // namespace olm
