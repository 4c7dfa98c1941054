/*
 * Recycles up to four pixel buffers: Take hands one out and empties its slot, Keep puts the newest
 * in front and drops the last.
 */
#include "group_pixels.h"

#include <algorithm>

namespace olm {

zev::TZEVSharedBuffer GroupPixels::Take(size_t size) {
  constexpr size_t kMostExcess = 4;  // so that small groups leave the large buffers alone
  for (zev::TZEVSharedBuffer& buffer : kept_)
    if (buffer.size() >= size && buffer.size() / kMostExcess <= size) return std::move(buffer);
  return {};
}

void GroupPixels::Keep(const zev::TZEVSharedBuffer& pixels) noexcept {
  constexpr size_t kLeastBytes = 0x10000, kMostBytes = 0x8000000;
  if (pixels.size() < kLeastBytes || pixels.size() > kMostBytes) return;
  std::rotate(kept_.begin(), kept_.end() - 1, kept_.end());
  kept_.front() = pixels;
  size_t bytes = 0;
  // A dropped buffer still counts in the sum, so older ones go too; the newest stays.
  for (zev::TZEVSharedBuffer& buffer : kept_)
    if ((bytes += buffer.size()) > kMostBytes) buffer = {};
}

}  // namespace olm
