// The loop of ColumnPicker, written once for vectors of any width. Each source file that includes it
// brings an instruction set: a type `Isa` with
//
//     kPixels, Words     words in a vector, each a pixel
//     First, Load        a part of a vector, counted in bytes from its start; nothing beyond is read
//     Permute            words of one vector, or of two, by the lowest bits of a place
#pragma once

#include <algorithm>
#include <cstring>

#include "column_picker.h"

namespace olm {

template <typename Isa, int kBytes, int kVectors>
[[gnu::flatten]] void ReadColumns(const ColumnPicks& picks, std::span<const int32_t> rows,
                                  uint8_t* to, size_t rowBytes) {
  using Words = typename Isa::Words;
  constexpr int kPixels = Isa::kPixels, kVectorBytes = 4 * kPixels;
  typename Isa::Part parts[kVectors];  // all of a vector, but for narrow images
  for (int i = 0; i < kVectors; ++i)
    parts[i] =
        Isa::First(std::clamp(picks.grid.width * kBytes - i * kVectorBytes, 0, kVectorBytes));
  const int32_t* const starts = picks.starts;
  const int32_t* const places = picks.places;
  const int last = picks.count - kPixels;

  for (const int32_t row : rows) {
    const uint8_t* const from = picks.grid.Row(row);
    const auto read = [&](int group, int first) {
      Words source[kVectors], place;
      for (int i = 0; i < kVectors; ++i)
        source[i] = Isa::Load(from + starts[group] + i * kVectorBytes, parts[i]);
      std::memcpy(&place, places + group * kPixels, sizeof place);
      const auto pick = [&](Words words) {
        if constexpr (kVectors == 1) return Isa::Permute(source[0], words);
        if constexpr (kVectors == 2) return Isa::Permute(source[0], source[1], words);
        if constexpr (kVectors == 4)
          return (words & (2 * kPixels)) != 0 ? Isa::Permute(source[2], source[3], words)
                                              : Isa::Permute(source[0], source[1], words);
      };
      const Words words = place >> 2;
      Words pixels = pick(words);
      if constexpr (kBytes < 4) {  // a pixel may lie across two words
        const Words shift = (place & 3) << 3;
        pixels = pixels >> shift | pick(words + 1) << 1 << (31 - shift);
      }
      std::memcpy(to + first * 4, &pixels, sizeof pixels);
    };
    int group = 0;
    for (int first = 0; first < last; first += kPixels) read(group++, first);
    read(group, last);
    to += rowBytes;
  }
}

template <typename Isa, int kBytes>
void ReadColumnsOf(const ColumnPicks& picks, std::span<const int32_t> rows, uint8_t* to,
                   size_t rowBytes) {
  switch (picks.vectors) {
    case 1:
      return ReadColumns<Isa, kBytes, 1>(picks, rows, to, rowBytes);
    case 2:
      return ReadColumns<Isa, kBytes, 2>(picks, rows, to, rowBytes);
    default:
      return ReadColumns<Isa, kBytes, 4>(picks, rows, to, rowBytes);
  }
}

}  // namespace olm
