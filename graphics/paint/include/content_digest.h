// What a recorded drawing shows, as one number: pixels that were kept from an earlier playing serve
// again as long as it stays the same.
#pragma once

#include <cstdint>
#include <span>

#include "olm_memory.h"

namespace olm {

class ContentDigest {
 public:
  // So many bytes of pixels may be read for it.
  explicit ContentDigest(size_t mostBytes) : bytesLeft_(mostBytes) {}

  void Add(uint64_t value);
  // Of memory that a client can write to.
  void AddPixels(std::span<const std::byte> pixels);
  // A part comes from a client's callback or its stream, which may answer otherwise each time.
  void AddAnswers() { hasAnswers_ = true; }
  // A client draws a part itself, perhaps something else each time.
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
  Vector<const void*> seen_;  // in order
};

}  // namespace olm
