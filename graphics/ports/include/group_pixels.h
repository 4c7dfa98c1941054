// The pixels of ended transparency groups, which are kept for the next ones of any port: memory that
// comes new from the system takes far longer to be touched first than a group takes to be painted.
#pragma once

#include <array>

#include "image.h"

namespace olm {

class GroupPixels {
 public:
  // A buffer of at least so many bytes, whatever they hold; an empty one when none is kept.
  zev::TZEVSharedBuffer Take(size_t size);
  // One that nobody else uses.
  void Keep(const zev::TZEVSharedBuffer& pixels) noexcept;

 private:
  std::array<zev::TZEVSharedBuffer, 4> kept_;  // the latest first
};

}  // namespace olm
