// A part can only lie where its first and its last character are. These are looked for at once, in all
// places of a block; few places are left at which the whole part has to be compared.

#include "text_search.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>

namespace krv {

namespace {

// Whether each byte of a block of text, 8 or 16 bytes, begins the character `c`: the lowest bit stands
// for the first byte.
template <size_t kBytes, class Char>
unsigned FindInBlock(const void* text, Char c) {
  const auto* const place = static_cast<const __m128i*>(text);
  const __m128i block = kBytes == 16 ? _mm_loadu_si128(place) : _mm_loadl_epi64(place);
  constexpr unsigned kWhole = (1u << kBytes) - 1;
  if constexpr (sizeof c == 1) {
    return static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(block, _mm_set1_epi8(c)))) &
           kWhole;
  } else {
    constexpr unsigned kFirstBytes = 0x5555;
    const __m128i wanted = _mm_set1_epi16(static_cast<int16_t>(c));
    return static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi16(block, wanted))) & kWhole &
           kFirstBytes;
  }
}

// `places` are those from `from` on where the part can begin: at least a block of them.
template <size_t kBytes, class Text>
size_t FindInBlocks(Text text, Text part, size_t from, size_t places) {
  constexpr size_t kUnit = sizeof(typename Text::value_type);
  const size_t last = part.size() - 1, end = from + places;
  for (size_t i = from; i < end; i += kBytes / kUnit) {
    i = std::min(i, end - kBytes / kUnit);  // the last block may overlap the one before
    unsigned found =
        FindInBlock<kBytes>(&text[i], part[0]) & FindInBlock<kBytes>(&text[i + last], part[last]);
    for (; found != 0; found &= found - 1) {
      const size_t place = i + static_cast<size_t>(std::countr_zero(found)) / kUnit;
      if (std::memcmp(&text[place], part.data(), part.size() * kUnit) == 0) return place;
    }
  }
  return Text::npos;
}

template <class Text>
size_t Find(Text text, Text part, size_t from) {
  constexpr size_t kUnit = sizeof(typename Text::value_type);
  if (from > text.size() || part.size() > text.size() - from) return Text::npos;
  const size_t places = text.size() - from - part.size() + 1;
  if (part.empty() || places * kUnit < 8) return text.find(part, from);
  return places * kUnit < 16 ? FindInBlocks<8>(text, part, from, places)
                             : FindInBlocks<16>(text, part, from, places);
}

}  // namespace

size_t FindText(std::string_view text, std::string_view part, size_t from) {
  return Find(text, part, from);
}
size_t FindText(std::u16string_view text, std::u16string_view part, size_t from) {
  return Find(text, part, from);
}

size_t GetWideTextSize(const std::byte* text, size_t room) {
  constexpr char16_t kEnd = 0;
  size_t size = 0;
  for (; size + 16 <= room; size += 16) {
    const unsigned found = FindInBlock<16>(text + size, kEnd);
    if (found != 0) return size + static_cast<size_t>(std::countr_zero(found));
  }
  while (size + 2 <= room && std::memcmp(text + size, &kEnd, 2) != 0) size += 2;
  return size;
}

}  // namespace krv
