// All numbers are big-endian and of 16 bits unless said otherwise.
//
//   table      version, count, then for each subtable: platform, encoding, offset (32 bits)
//   subtable   format, length, language, then
//     0        256 glyphs of 8 bits
//     2        256 offsets of subheaders by first byte (0: a one-byte code), the subheaders
//              {first, count, delta, offset from this field to its glyphs}, glyphs
//     4        2 x segments, 3 search hints, last codes, padding, first codes, deltas,
//              offsets from that field to the segment's glyphs (0: glyph = code + delta), glyphs
//     6        first code, count, glyphs
//
// Format 12 has numbers of 32 bits but for the first two:
//
//   12, 0, length, language, count, then for each group: first character, last character, first glyph
//
// The length field is not believed: in format 4 it overflows in large fonts.
#include "cmap_subtable.h"

#include <algorithm>

namespace kerjet {
namespace {

using platform::ByteView;

constexpr size_t kSubtableHeaderSize = 6;

// Whether a subtable has no glyphs, as the Macintosh subtable of some fonts. Only formats 0 and 6,
// which such subtables have, are examined.
bool IsEmpty(ByteView bytes) {
  const int format = bytes.U16(0);
  const bool hasCount = format == 6 && bytes.Has(kSubtableHeaderSize, 4);
  if (format != 0 && !hasCount) return false;
  const size_t start = kSubtableHeaderSize + (hasCount ? 4 : 0);
  const size_t size = hasCount ? 2 * size_t{bytes.U16(kSubtableHeaderSize + 2)} : 256;
  return bytes.Has(start, size) && std::ranges::all_of(bytes.Slice(start, size).Bytes(),
                                                       [](uint8_t byte) { return byte == 0; });
}

// Calls `visit(record, bytes)` until it answers true. Empty subtables are left out.
template <typename Visit>
void ForEachSubtable(ByteView table, Visit visit) {
  constexpr size_t kRecordSize = 8;
  constexpr size_t kLongLanguageOffset = 8;
  constexpr int kVariationFormat = 14;  // has no language

  const size_t count = table.Has(2, 2) ? table.U16(2) : 0;
  for (size_t at = 4, i = 0; i < count && table.Has(at, kRecordSize); ++i, at += kRecordSize) {
    const uint32_t offset = table.U32(at + 4);
    if (!table.Has(offset, kSubtableHeaderSize)) continue;
    const ByteView bytes = table.From(offset);
    if (IsEmpty(bytes)) continue;
    CmapRecord record = {table.U16(at), table.U16(at + 2), bytes.U16(0), bytes.U16(4)};
    if (record.format >= kFirstLongCmapFormat) {
      const bool hasLanguage =
          record.format != kVariationFormat && bytes.Has(kLongLanguageOffset, 4);
      record.language = hasLanguage ? bytes.I32(kLongLanguageOffset) : 0;
    }
    if (visit(record, bytes)) return;
  }
}

uint16_t ArrayGlyph(ByteView bytes, size_t offset, uint16_t delta) {
  const uint16_t entry = bytes.Has(offset, 2) ? bytes.U16(offset) : 0;
  return entry ? entry + delta : 0;
}

}  // namespace

Vector<CmapRecord> ReadCmapRecords(ByteView table) {
  Vector<CmapRecord> records;
  ForEachSubtable(table, [&](const CmapRecord& record, ByteView) {
    records.push_back(record);
    return false;
  });
  return records;
}

ByteView FindCmapSubtable(ByteView table, bool (*matches)(const CmapRecord&)) {
  ByteView found;
  ForEachSubtable(table, [&](const CmapRecord& record, ByteView bytes) {
    if (!matches(record)) return false;
    found = bytes;
    return true;
  });
  return found;
}

std::unique_ptr<CmapSubtable> CopyCmapSubtable(ByteView table, CmapIds ids) {
  const auto matches = [](int32_t wanted, int32_t id) {
    return wanted == CmapIds::kAny || wanted == id;
  };
  std::unique_ptr<CmapSubtable> found;
  ForEachSubtable(table, [&](const CmapRecord& record, ByteView bytes) {
    if ((!record.IsLong() || record.IsLongUnicode()) && matches(ids.platform, record.platform) &&
        matches(ids.encoding, record.encoding) && matches(ids.language, record.language)) {
      found = CmapSubtable::Read(bytes, record.Ids());
    }
    return found != nullptr;
  });
  return found;
}

std::unique_ptr<CmapSubtable> CmapSubtable::Read(ByteView bytes, CmapIds ids) try {
  auto subtable = std::make_unique<CmapSubtable>();
  subtable->ids_ = ids;
  switch (subtable->format_ = bytes.U16(0)) {
    case 0:
      subtable->ReadFormat0(bytes);
      return subtable;
    case 2:
      subtable->ReadFormat2(bytes);
      return subtable;
    case 4:
      subtable->ReadFormat4(bytes);
      return subtable;
    case 6:
      subtable->ReadFormat6(bytes);
      return subtable;
    case kLongUnicodeFormat:
      subtable->ReadLongUnicode(bytes);
      return subtable;
    default:
      return nullptr;
  }
} catch (const platform::DamagedData&) {
  return nullptr;
}

void CmapSubtable::ReadFormat0(ByteView bytes) {
  const ByteView glyphs = bytes.Slice(kSubtableHeaderSize, 256);
  for (unsigned code = 0; code < 256; ++code) Set(code, glyphs.U8(code));
}

void CmapSubtable::ReadFormat2(ByteView bytes) {
  constexpr size_t kSubheaderSize = 8;
  constexpr size_t kFirstSubheader = kSubtableHeaderSize + 2 * 256;

  const ByteView keys = bytes.Array(kSubtableHeaderSize, 256, 2);
  for (unsigned high = 0; high < 256; ++high) {
    const size_t index = keys.U16(2 * high) / kSubheaderSize;
    const size_t at = kFirstSubheader + index * kSubheaderSize;
    isLead_[high] = index != 0;
    if (!bytes.Has(at, kSubheaderSize)) continue;
    const unsigned first = bytes.U16(at);
    const unsigned end = std::min(first + bytes.U16(at + 2), 256u);
    const auto glyphOf = [&](unsigned byte) {
      return ArrayGlyph(bytes, at + 6 + bytes.U16(at + 6) + 2 * (byte - first), bytes.U16(at + 4));
    };
    if (index != 0) {
      for (unsigned low = first; low < end; ++low) Set(high << 8 | low, glyphOf(low));
    } else if (high >= first && high < end) {
      Set(high, glyphOf(high));
    }
  }
}

void CmapSubtable::ReadFormat4(ByteView bytes) {
  constexpr size_t kLastCodes = 14;
  constexpr unsigned kTerminator = 0xFFFF;

  isLead_.set();
  const size_t arraySize = bytes.U16(kSubtableHeaderSize) & ~1u;
  const size_t firstCodes = kLastCodes + arraySize + 2;
  const size_t deltas = firstCodes + arraySize;
  const size_t offsets = deltas + arraySize;
  if (!bytes.Has(offsets, arraySize)) throw platform::DamagedData();

  // Where segments overlap, the earlier one counts, so that no code is visited twice.
  unsigned nextCode = 0;
  for (size_t at = 0; at < arraySize; at += 2) {
    const unsigned start = bytes.U16(firstCodes + at);
    const unsigned first = std::max(start, nextCode);
    const unsigned last = std::min<unsigned>(bytes.U16(kLastCodes + at), kTerminator - 1);
    if (first > last) continue;
    nextCode = last + 1;
    const uint16_t delta = bytes.U16(deltas + at);
    const uint16_t offset = bytes.U16(offsets + at);
    segments_.push_back({static_cast<uint16_t>(first), static_cast<uint16_t>(last), offset != 0});
    for (unsigned code = first; code <= last; ++code) {
      Set(code, offset ? ArrayGlyph(bytes, offsets + at + offset + 2 * (code - start), delta)
                       : static_cast<uint16_t>(code + delta));
    }
  }
}

void CmapSubtable::ReadFormat6(ByteView bytes) {
  constexpr size_t kGlyphs = kSubtableHeaderSize + 4;

  isLead_.set();
  const unsigned first = bytes.U16(kSubtableHeaderSize);
  const unsigned count = std::min<unsigned>(bytes.U16(kSubtableHeaderSize + 2), 0x10000 - first);
  for (unsigned i = 0; i < count; ++i) Set(first + i, ArrayGlyph(bytes, kGlyphs + 2 * i, 0));
}

void CmapSubtable::ReadLongUnicode(ByteView bytes) {
  isLead_.set();
  for (const auto& [first, last, glyph] : ReadCharacterGroups(bytes, 0, 0xFFFE)) {
    segments_.push_back({static_cast<uint16_t>(first), static_cast<uint16_t>(last), false});
    for (char32_t code = first; code <= last; ++code) {
      const uint32_t index = glyph + (code - first);
      if (index <= UINT16_MAX) Set(code, static_cast<uint16_t>(index));
    }
  }
}

Vector<CharacterGroup> ReadCharacterGroups(ByteView subtable, char32_t first, char32_t last) {
  constexpr size_t kCount = 12, kGroups = 16, kGroupSize = 12;
  Vector<CharacterGroup> groups;
  const size_t count = subtable.Has(kCount, 4) ? subtable.U32(kCount) : 0;
  for (size_t i = 0, at = kGroups; i < count && subtable.Has(at, kGroupSize);
       ++i, at += kGroupSize) {
    const char32_t start = subtable.U32(at), from = std::max(start, first);
    const char32_t to = std::min<char32_t>(subtable.U32(at + 4), last);
    if (from > to) continue;
    groups.push_back({from, to, subtable.U32(at + 8) + (from - start)});
    first = to + 1;
  }
  return groups;
}

}  // namespace kerjet
