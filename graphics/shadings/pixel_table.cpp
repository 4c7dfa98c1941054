/*
 * Copies ready-made pixels from a table to the page. Set fills such a table, converting colours to
 * the page's format, and the three methods of PixelTable then copy entries without looking at
 * colours again: Lookup by an index for each pixel, PutAcross as a run along every row, PutDown
 * with one entry for each row. Pixels of four bytes may have bits that must survive on the page,
 * given by keptBits; they are masked out of the old pixel and the entry is ORed in, so entries
 * need zeros there. Indexes aren't checked against the table's size.
 */
#include "pixel_table.h"

#include <immintrin.h>

#include <algorithm>
#include <cstring>

#include "pixel_layout.h"
#include "pixel_transfer.h"
#include "wide_vectors.h"

namespace olm {
namespace {

// With a constant `kBytes` a pixel is one move; 0 stands for any size.
template <size_t kBytes>
void CopyPixels(const PixelTable& table, const int32_t* places, int count, uint8_t* pixels) {
  // keptBits isn't looked at here, so Lookup takes this function only for sizes other than four
  // bytes.
  const size_t bytes = kBytes ? kBytes : table.bytes;
#pragma GCC unroll 4
  for (int i = 0; i < count; ++i) {
    std::memcpy(pixels, table.first + static_cast<size_t>(places[i]) * bytes, bytes);
    pixels += bytes;
  }
}

// Four pixels at a time, of which each may lie anywhere.
void CopyWords(const PixelTable& table, const int32_t* places, int count, uint8_t* pixels) {
  using FourWords = uint32_t __attribute__((vector_size(16)));
  const auto word = [&](int i) {
    uint32_t color;
    std::memcpy(&color, table.first + 4 * static_cast<size_t>(places[i]), 4);
    return color;
  };
  int i = 0;
  for (; i <= count - 4; i += 4, pixels += 16) {
    FourWords old;
    std::memcpy(&old, pixels, 16);
    old = (old & table.keptBits) | FourWords{word(i), word(i + 1), word(i + 2), word(i + 3)};
    std::memcpy(pixels, &old, 16);
  }
  for (; i < count; ++i, pixels += 4) {
    uint32_t old;
    std::memcpy(&old, pixels, 4);
    old = (old & table.keptBits) | word(i);
    std::memcpy(pixels, &old, 4);
  }
}

// Neighbouring pixels mostly take entries that lie near one another in the table, too. CopyNear loads
// that piece of it into one or a few vectors and picks all the pixels from there by permutation. It
// returns false where their entries lie farther apart.
int FirstPlace(const int32_t* places, int count) {
  // The lower end of the run is a guess at its least place, and one less lets an inner place lie
  // just below it. Places 10 to 14 give 9. A place that is lower still becomes negative after the
  // subtraction in CopyNear, fails the range check there and costs only speed.
  return std::max(std::min(places[0], places[count - 1]) - 1, 0);
}

struct Words512 {
  static constexpr int kPixels = 16;

  [[gnu::target("avx512f")]] static bool CopyNear(const PixelTable& table, const int32_t* places,
                                                  uint8_t* pixels) {
    const int first = FirstPlace(places, kPixels);
    const __m512i near = _mm512_sub_epi32(_mm512_loadu_si512(places), _mm512_set1_epi32(first));
    // Whole vectors are loaded from here, whatever part of them is used. With a place 64 above
    // `first`, 512 bytes are read though that entry ends at byte 260, so up to 252 bytes behind
    // the last entry must be readable.
    const uint8_t* from = table.first + 4 * static_cast<size_t>(first);
    __m512i colors;
    // The comparison is unsigned, so a place below `first` counts as huge and is turned down as
    // well.
    if (_mm512_cmpge_epu32_mask(near, _mm512_set1_epi32(kPixels)) == 0) {
      colors = _mm512_maskz_permutexvar_epi32(0xFFFF, near, _mm512_loadu_si512(from));
    } else if (_mm512_cmpge_epu32_mask(near, _mm512_set1_epi32(8 * kPixels)) == 0) {
      // Up to 128 entries are four blocks of 32. Bit 5 of a place picks the block within a pair,
      // bit 6 the pair, and Of32 uses the rest: 100 = 64 + 32 + 4 is entry 4 of the block at byte
      // 384.
      const __mmask16 odd = _mm512_test_epi32_mask(near, _mm512_set1_epi32(2 * kPixels));
      colors = _mm512_mask_blend_epi32(odd, Of32(from, near), Of32(from + 128, near));
      const __mmask16 high = _mm512_test_epi32_mask(near, _mm512_set1_epi32(4 * kPixels));
      if (high)
        colors = _mm512_mask_blend_epi32(
            high, colors,
            _mm512_mask_blend_epi32(odd, Of32(from + 256, near), Of32(from + 384, near)));
    } else {
      return false;
    }
    const __m512i kept = _mm512_set1_epi32(static_cast<int>(table.keptBits));
    _mm512_storeu_si512(pixels, (_mm512_loadu_si512(pixels) & kept) | colors);
    return true;
  }

 private:
  // Picks from 32 pixels, by the five lowest bits of their places.
  [[gnu::target("avx512f")]] static __m512i Of32(const uint8_t* from, __m512i places) {
    return _mm512_permutex2var_epi32(_mm512_loadu_si512(from), places,
                                     _mm512_loadu_si512(from + 64));
  }
};

struct Words256 {
  static constexpr int kPixels = 8;

  [[gnu::target("avx2")]] static bool CopyNear(const PixelTable& table, const int32_t* places,
                                               uint8_t* pixels) {
    const int first = FirstPlace(places, kPixels);
    const __m256i near = _mm256_sub_epi32(Load(places), _mm256_set1_epi32(first));
    // Any bit above the lowest three means a place of 8 or more, or a negative one. The
    // permutation would ignore those bits and pick a wrong entry.
    if (!_mm256_testz_si256(near, _mm256_set1_epi32(-kPixels))) return false;
    const __m256i colors =
        _mm256_permutevar8x32_epi32(Load(table.first + 4 * static_cast<size_t>(first)), near);
    const __m256i kept = _mm256_set1_epi32(static_cast<int>(table.keptBits));
    _mm256_storeu_si256(reinterpret_cast<__m256i_u*>(pixels), (Load(pixels) & kept) | colors);
    return true;
  }

 private:
  [[gnu::target("avx2")]] static __m256i Load(const void* from) {
    return _mm256_loadu_si256(static_cast<const __m256i_u*>(from));
  }
};

template <typename Words>
void CopyWordsNear(const PixelTable& table, const int32_t* places, int count, uint8_t* pixels) {
  constexpr int kPixels = Words::kPixels;
  if (count < kPixels) return CopyWords(table, places, count, pixels);
  // The last step moves back to end at the row's end: 20 pixels in eights start at 0, 8 and 12.
  // Painting 12 to 15 again does no harm, since the kept bits come through unchanged and the
  // colour is the same.
  for (int i = 0;; i = std::min(i + kPixels, count - kPixels)) {  // the last may paint some twice
    if (!Words::CopyNear(table, places + i, pixels + 4 * i))
      CopyWords(table, places + i, kPixels, pixels + 4 * i);
    if (i == count - kPixels) return;
  }
}

template <auto kCopyRow>
void CopyRows(PixelTable table, const TableIndexes& indexes, uint8_t* pixels, size_t rowBytes) {
  // `stride` counts places, whereas `rowBytes` counts bytes.
  const auto [first, stride, width, rows] = indexes;
  const int32_t* places = first;
  for (int row = 0; row < rows; ++row, places += stride, pixels += rowBytes)
    kCopyRow(table, places, width, pixels);
}
// Flattening draws the whole chain of calls into a function that has the target. Without it
// CopyNear would remain a call for every 16 pixels, as it can't be inlined into a function that
// lacks its instructions.
[[gnu::target("avx512f"), gnu::flatten]] void CopyRowsIn512Bits(PixelTable table,
                                                                const TableIndexes& indexes,
                                                                uint8_t* pixels, size_t rowBytes) {
  CopyRows<CopyWordsNear<Words512>>(table, indexes, pixels, rowBytes);
}
[[gnu::target("avx2"), gnu::flatten]] void CopyRowsIn256Bits(PixelTable table,
                                                             const TableIndexes& indexes,
                                                             uint8_t* pixels, size_t rowBytes) {
  CopyRows<CopyWordsNear<Words256>>(table, indexes, pixels, rowBytes);
}

// Writes the same words into every row, or with kOneEach one repeated word into each.
template <bool kOneEach>
void PutWords(const uint8_t* from, uint32_t keptBits, const PixelBlock& to) {
  const auto [first, rowBytes, width, rows] = to;
  uint8_t* pixels = first;
  for (int row = 0; row < rows; ++row, pixels += rowBytes) {
    for (int i = 0; i < width; ++i) {
      uint32_t color, old;
      std::memcpy(&color, from + (kOneEach ? row : i) * sizeof color, sizeof color);
      std::memcpy(&old, pixels + i * sizeof old, sizeof old);
      color |= old & keptBits;
      std::memcpy(pixels + i * sizeof color, &color, sizeof color);
    }
  }
}

}  // namespace

void PixelTable::PutAcross(int start, const PixelBlock& to) const {
  const uint8_t* from = first + static_cast<size_t>(start) * bytes;
  // PutWords moves four bytes at a time, so keptBits may be set only for pixels of that size.
  if (keptBits) return InWideVectors<PutWords<false>>(from, keptBits, to);
  for (int row = 0; row < to.rows; ++row)
    std::memcpy(to.first + row * to.rowBytes, from, static_cast<size_t>(to.width) * bytes);
}

void PixelTable::PutDown(int start, const PixelBlock& to) const {
  // The loop below writes a pixel before it looks at the width, which would land outside an empty
  // block.
  if (to.width <= 0) return;
  const uint8_t* from = first + static_cast<size_t>(start) * bytes;
  if (bytes == sizeof(uint32_t)) return InWideVectors<PutWords<true>>(from, keptBits, to);
  const size_t size = static_cast<size_t>(to.width) * bytes;
  uint8_t* pixels = to.first;
  for (int row = 0; row < to.rows; ++row, pixels += to.rowBytes, from += bytes) {
    std::memcpy(pixels, from, bytes);
    // What is painted already serves as the source, so it doubles each time and never overlaps its
    // target. Seven pixels of 5 bytes take copies of 5, 10 and 15 bytes after the first pixel.
    for (size_t done = bytes; done < size; done *= 2)
      std::memcpy(pixels + done, pixels, std::min(done, size - done));
  }
}

void PixelTable::Lookup(const TableIndexes& indexes, uint8_t* pixels, size_t rowBytes) const {
  // The order must match the values of vectorWidth, which is the index: plain words first, then
  // 256 and 512 bits.
  static constexpr decltype(&CopyRowsIn256Bits) kCopyWords[] = {
      CopyRows<CopyWords>, CopyRowsIn256Bits, CopyRowsIn512Bits};
  const auto copy = bytes == 4   ? kCopyWords[static_cast<size_t>(vectorWidth)]
                    : bytes == 1 ? CopyRows<CopyPixels<1>>
                    : bytes == 2 ? CopyRows<CopyPixels<2>>
                    : bytes == 5 ? CopyRows<CopyPixels<5>>
                                 : CopyRows<CopyPixels<0>>;
  copy(*this, indexes, pixels, rowBytes);
}

bool PagePixels::Set(const PixelFormat& page, const PixelFormat& own, const uint8_t* pixels,
                     int count) {
  constexpr size_t kAlignment = 64;  // of rows that are copied again and again
  const PixelLayout layout = PixelLayout::Of(page);
  // Entries replace pixels without blending, so colours with alpha are refused. The table stays as
  // it was in that case.
  if (own.hasAlpha || layout.bytes * 8 != own.bitsPerPixel) return false;
  const auto bytes = static_cast<size_t>(layout.bytes);
  // Besides the entries there is slack for vector loads that run past the last one, and room to
  // move the start up to the alignment.
  memory_.assign(static_cast<size_t>(count) * bytes + PixelTable::kSlack + kAlignment, 0);
  uint8_t* first = memory_.data();
  // The negated address modulo 64 is the distance to the next multiple: 48 for an address 16 past
  // one, 0 for one that is aligned.
  first += -reinterpret_cast<uintptr_t>(first) % kAlignment;
  // A spare byte at index 3 gives 0xFF000000. The table points into memory_, so it holds only
  // until the next call.
  table_ = {first, bytes, layout.spare < 0 ? 0 : 0xFFu << 8 * layout.spare};
  const Rect16 bounds = ToRect16({0, 0, count, 1});
  const Run all = RectRun(bounds);
  // The table is already replaced at this point, so it's of use only if the transfer succeeds.
  return TransferPixels({page, bounds, first, 0}, {own, bounds, const_cast<uint8_t*>(pixels), 0},
                        all, bounds, 0, 0, 255);
}

}  // namespace olm
