// Cuts text into characters: codes of a code page, or clusters of UTF-16 units.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "code.h"
#include "engine_status.h"

namespace kerjet {

enum class ClusterAnalysis {
  Simple,  // joins surrogate pairs, and characters that corporate hints tie together
  Full,    // also combining marks, CR LF and Hangul jamo
};

struct Boundaries {
  Status status = Status::Ok;  // TooSmall when `count` exceeds the room
  size_t count = 0;
};

// Writes the byte offsets at which characters start, then the end of the last, as far as `offsets`
// has room. `endOf(offset)` gives the end of the character that starts there.
template <typename EndOf>
Boundaries CollectBoundaries(size_t length, bool firstOnly, std::span<int32_t> offsets,
                             EndOf endOf) {
  Boundaries found;
  const auto record = [&](size_t offset) {
    if (found.count < offsets.size()) offsets[found.count] = static_cast<int32_t>(offset);
    ++found.count;
  };
  record(0);
  for (size_t offset = 0; offset < length;) {
    offset = endOf(offset);
    record(offset);
    if (firstOnly) break;
  }
  if (found.count > offsets.size()) found.status = Status::TooSmall;
  return found;
}

// Finds the character boundaries in the text of a code page, with results like those of
// CollectBoundaries. The full analysis of UTF-16 ignores `firstOnly`.
Boundaries FindCharacterBoundaries(int32_t codePage, CodeBytes text, ClusterAnalysis analysis,
                                   bool firstOnly, std::span<int32_t> offsets);

// The tag at the end of a cluster that asks for the vertical form of its first character.
constexpr char16_t kVerticalFormTag = 0xF87E;

// Surrogates and the corporate-use block: the only units that the simple analysis joins to others.
constexpr bool MayJoinCluster(char16_t unit) {
  return (unit & 0xF800) == 0xD800 || unit >> 8 == 0xF8;
}

// The bytes of the first cluster of UTF-16 text, by the simple analysis. A text of less than three
// bytes is one cluster.
size_t GetFirstClusterLength(CodeBytes text, ByteOrder order);

}  // namespace kerjet
