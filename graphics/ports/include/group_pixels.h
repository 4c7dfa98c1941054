// A free list: the pixels of ended transparency groups are kept for the next groups of any port. New memory from the
// system causes page faults, which take far longer than painting a group.
#pragma once

#include <array>

#include "image.h"

namespace olm {

class GroupPixels {
 public:
  // Returns a kept buffer of at least `size` bytes, with undefined content, or an empty buffer.
  zev::TZEVSharedBuffer Take(size_t size);
  // Keeps a buffer. Nobody else may use it any more.
  void Keep(const zev::TZEVSharedBuffer& pixels) noexcept;

 private:
  std::array<zev::TZEVSharedBuffer, 4> kept_;  // the latest first
};

}  // namespace olm
