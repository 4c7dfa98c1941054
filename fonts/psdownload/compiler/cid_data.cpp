/*
 * Reads glyphs and subroutines out of the binary section of a CID-keyed font. The constructor
 * takes the layout from the keywords and checks it; ReadGlyph and ReadFDSubrs then find the start
 * and end of an item in the maps through ReadCIDValue, and ReadCharstring decrypts what lies
 * between. Damaged offsets end in a fatal message, while absent glyphs and subroutines are normal
 * results.
 */
#include "cid_data.h"

#include "font_limits.h"

namespace kerjet {
namespace {

using enum Keyword;

size_t InRange(const KeywordValues& keys, Keyword keyword, int32_t least, int32_t most) {
  const int32_t value = keys.KeywordInteger(keyword);
  // The check is made on the signed value, as a negative one would turn into a huge size_t on
  // return.
  if (value < least || value > most) keys.BadValue(keyword);
  return value;
}

}  // namespace

CIDData::CIDData(const ParsedFont& font, CompilerMessages& messages)
    : font_(font),
      messages_(messages),
      mapOffset_(InRange(font.keys, CIDMapOffset, 0, INT32_MAX)),
      fdBytes_(font.keys.KeywordInteger(FDBytes)),
      gdBytes_(InRange(font.keys, GDBytes, 1, 4)),
      cidCount_(InRange(font.keys, Keyword::CIDCount, 1, kMaxGlyphs)) {
  // The field is unsigned, so this also catches negative values. The limit of one byte lets
  // ReadGlyph return the dictionary number as uint8_t.
  if (fdBytes_ > 1) messages.CompilerFatal("FDBytes out-of-range");
  if (font.fontDicts.empty()) messages.ParseFatal("bad FDCount");
}

uint32_t CIDData::ReadCIDValue(size_t offset, size_t size) const {
  if (!font_.cidData.Has(offset, size)) messages_.CompilerFatal("premature end of input");
  return font_.cidData.Number(offset, size);
}

bool CIDData::ReadCharstring(size_t start, size_t end, size_t dict, Bytes& plain) const {
  // If end lies before start, the difference wraps to a huge number and fails the first test.
  return end - start <= UINT16_MAX && font_.cidData.Has(start, end - start) &&
         DecryptCharstring(font_.cidData.Slice(start, end - start), font_.fontDicts[dict], plain);
}

std::optional<uint8_t> CIDData::ReadGlyph(size_t cid, Bytes& charstring) const {
  if (cid >= cidCount_) return std::nullopt;
  const size_t stride = fdBytes_ + gdBytes_, entry = mapOffset_ + cid * stride;
  const size_t start = ReadCIDValue(entry + fdBytes_, gdBytes_);
  // The next entry's offset is this glyph's end. With the map at 100, FDBytes 1 and GDBytes 3, CID
  // 2 has its entry at 108, its start at 109 and its end at 113.
  const size_t end = ReadCIDValue(entry + stride + fdBytes_, gdBytes_);
  if (start == end) return std::nullopt;
  const uint32_t dict = ReadCIDValue(entry, fdBytes_);
  if (dict >= font_.fontDicts.size())
    messages_.ParseFatal("fdIndex[%d] out-of-range cid#%u", dict, cid);
  if (!ReadCharstring(start, end, dict, charstring))
    messages_.ParseFatal("bad char length cid#%d", cid);
  return dict;
}

IndexBuilder CIDData::ReadFDSubrs(size_t dict, bool allowEmpty) const {
  const KeywordValues& keys = font_.fontDicts[dict];
  IndexBuilder subrs;
  if (keys.KeywordInteger(SubrCount, 0) == 0) return subrs;
  const size_t count = InRange(keys, SubrCount, 1, UINT16_MAX), size = InRange(keys, SDBytes, 1, 4);
  const size_t map = InRange(keys, SubrMapOffset, 0, INT32_MAX);
  size_t start = ReadCIDValue(map, size);
  if (start > font_.cidData.Size()) return subrs;
  Bytes plain;
  for (size_t i = 1; i <= count; ++i) {
    const size_t end = ReadCIDValue(map + i * size, size);
    // An empty subroutine skips ReadCharstring, so without this it would be added with the
    // previous one's bytes.
    plain.clear();
    if (start == end ? !allowEmpty : !ReadCharstring(start, end, dict, plain)) {
      messages_.CompilerFatal("bad subr length fd[%d].subr[%u]", dict, i);
    }
    subrs.Add(plain);
    start = end;
  }
  return subrs;
}

}  // namespace kerjet
