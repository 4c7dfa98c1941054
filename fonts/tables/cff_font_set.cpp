// Numbers are big-endian; the digit after a field is its size.
//
//   header    major 1, minor 1, header size 1, offset size 1
//   INDEX     count 2; unless that is 0: offset size 1, count + 1 offsets (from 1), the data
//   charset   format 0: SID 2 a glyph; 1: ranges of {first 2, more 1}; 2: of {first 2, more 2}
//   encoding  format 0: count 1, code 1 a glyph; 1: count 1, ranges of {first 1, more 1};
//             with bit 7 of the format, then count 1 and supplements of {code 1, SID 2}
//   FDSelect  format 0: FD 1 a glyph; 2: runs of {FD 1, more 2};
//             3: count 2, ranges of {first glyph 2, FD 1}, end glyph 2

#include "cff_font_set.h"

#include <algorithm>
#include <numeric>

#include "standard_strings.h"

namespace kerjet {
namespace {

using platform::ByteView;
using platform::DamagedData;

constexpr uint8_t kEncodingHasSupplements = 0x80;

uint8_t CheckedOffsetSize(uint8_t size) {
  if (size < 1 || size > 4) throw DamagedData();
  return size;
}

}  // namespace

CffIndex::CffIndex(ByteView cff, size_t offset) : count_(cff.U16(offset)), end_(offset + 2) {
  if (count_ == 0) return;
  offsetSize_ = CheckedOffsetSize(cff.U8(offset + 2));
  offsets_ = cff.Array(offset + 3, count_ + 1, offsetSize_);
  const size_t start = offset + 3 + offsets_.Size();
  data_ = cff.Slice(start, Offset(count_));
  end_ = start + data_.Size();
}

// An offset of 0, and a length below 0, wrap to sizes that Slice refuses.
size_t CffIndex::Offset(size_t index) const {
  size_t offset = 0;
  for (size_t i = 0; i < offsetSize_; ++i)
    offset = offset << 8 | offsets_.U8(index * offsetSize_ + i);
  return offset - 1;
}

ByteView CffIndex::operator[](size_t index) const {
  if (index >= count_) throw DamagedData();
  const size_t start = Offset(index);
  return data_.Slice(start, Offset(index + 1) - start);
}

std::string_view CffIndex::Text(size_t index) const { return (*this)[index].Text(); }

CffFontSet::CffFontSet(ByteView cff) : data(cff) {
  if (cff.U8(0) != 1) throw DamagedData();
  CheckedOffsetSize(cff.U8(3));
  names = CffIndex(cff, cff.U8(2));
  topDicts = CffIndex(cff, names.End());
  strings = CffIndex(cff, topDicts.End());
  globalSubrs = CffIndex(cff, strings.End());
}

std::string_view CffFontSet::StringForSID(uint32_t sid) const {
  return sid < kStandardStringCount ? StandardString(sid)
                                    : strings.Text(sid - kStandardStringCount);
}

Vector<uint16_t> ReadCffCharset(ByteView cff, size_t offset, size_t glyphCount, bool cidKeyed) {
  Vector<uint16_t> charset(glyphCount);
  if (glyphCount <= 1) return charset;
  if (offset < kPredefinedCharsetCount) {
    const auto sids = PredefinedCharset(static_cast<uint32_t>(offset));
    if (cidKeyed) {
      std::iota(charset.begin(), charset.end(), 0);
    } else {
      std::copy_n(sids.begin(), std::min(sids.size(), glyphCount - 1), charset.begin() + 1);
    }
    return charset;
  }
  const size_t moreSize = std::min<size_t>(cff.U8(offset++), 2);
  for (size_t glyph = 1; glyph < glyphCount; offset += 2 + moreSize) {
    uint16_t sid = cff.U16(offset);
    const size_t more = moreSize == 0   ? 0
                        : moreSize == 1 ? cff.U8(offset + 2)
                                        : cff.U16(offset + 2);
    const size_t end = std::min(glyph + more + 1, glyphCount);
    while (glyph < end) charset[glyph++] = sid++;
  }
  return charset;
}

std::array<uint16_t, 256> ReadCffEncoding(ByteView cff, size_t offset,
                                          std::span<const uint16_t> charset) {
  std::array<uint16_t, 256> sids{};
  if (offset < kPredefinedEncodingCount) {
    std::ranges::copy(PredefinedEncoding(static_cast<uint32_t>(offset)), sids.begin());
    return sids;
  }
  const uint8_t format = cff.U8(offset++);
  const bool ranges = (format & ~kEncodingHasSupplements) != 0;
  size_t glyph = 1;
  for (int left = cff.U8(offset++); left > 0; --left) {
    const size_t first = cff.U8(offset++);
    const size_t last = first + (ranges ? cff.U8(offset++) : 0);
    for (size_t code = first; code <= last; ++code, ++glyph) {
      if (code < sids.size() && glyph < charset.size()) sids[code] = charset[glyph];
    }
  }
  if (format & kEncodingHasSupplements) {
    for (int left = cff.U8(offset++); left > 0; --left, offset += 3) {
      sids[cff.U8(offset)] = cff.U16(offset + 1);
    }
  }
  return sids;
}

Vector<uint8_t> ReadCffFDSelect(ByteView cff, size_t offset, size_t glyphCount) {
  Vector<uint8_t> fds(glyphCount);
  size_t glyph = 0;
  const auto fillUpTo = [&](size_t end, uint8_t fd) {
    for (end = std::min(end, glyphCount); glyph < end; ++glyph) fds[glyph] = fd;
  };
  switch (cff.U8(offset++)) {
    case 0:
      for (uint8_t& fd : fds) fd = cff.U8(offset++);
      break;
    case 2:
      for (; glyph < glyphCount; offset += 3) {
        fillUpTo(glyph + static_cast<uint16_t>(cff.U16(offset + 1) + 1), cff.U8(offset));
      }
      break;
    case 3:
      fillUpTo(cff.U16(offset + 2), 0);
      for (size_t range = 0, count = cff.U16(offset); range < count; ++range) {
        fillUpTo(cff.U16(offset + 5 + 3 * range), cff.U8(offset + 4 + 3 * range));
      }
      break;
    default:
      throw DamagedData();
  }
  return fds;
}

}  // namespace kerjet
