/*
 * Condenses values and pixels into one 64-bit digest that depends on their order. AddPixels spends
 * a budget of bytes; the first pixels beyond it clear isWhole_, and from then on pixels are
 * ignored, so the digest no longer covers all the content. IsNew keeps its pointers sorted to find
 * repeats by binary search.
 */
#include "content_digest.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <functional>

namespace olm {
namespace {

constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;  // odd, with its bits well mixed

uint64_t Mixed(uint64_t digest, uint64_t value) {
  return std::rotl((digest ^ value) * kFactor, 29);
}

}  // namespace

void ContentDigest::Add(uint64_t value) { value_ = Mixed(value_, value); }

// Hashes into four independent lanes, whose multiplications the processor can overlap.
void ContentDigest::AddPixels(std::span<const std::byte> pixels) {
  isWhole_ &= pixels.size() <= bytesLeft_;
  if (!isWhole_) return;
  bytesLeft_ -= pixels.size();
  std::array<uint64_t, 4> lanes{pixels.size(), 1, 2, 3}, words{};
  for (; pixels.size() >= sizeof words; pixels = pixels.subspan(sizeof words)) {
    std::memcpy(words.data(), pixels.data(), sizeof words);
    for (size_t i = 0; i < lanes.size(); ++i) lanes[i] = Mixed(lanes[i], words[i]);
  }
  // The rest, under 32 bytes, is padded with zeros. The size in the first lane tells it from
  // pixels that really end in zeros.
  words = {};
  std::memcpy(words.data(), pixels.data(), pixels.size());
  for (size_t i = 0; i < lanes.size(); ++i) Add(Mixed(lanes[i], words[i]));
}

bool ContentDigest::IsNew(const void* object) {
  const auto place = std::ranges::lower_bound(seen_, object, std::less());
  if (place != seen_.end() && *place == object) return false;
  seen_.insert(place, object);
  return true;
}

}  // namespace olm
