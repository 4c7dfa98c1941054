// The 'cmap' table of an sfnt font: which subtables it has, and one of them unpacked for look-up.
#pragma once

#include <bitset>
#include <cstdint>
#include <memory>
#include <span>

#include "blank_characters.h"
#include "byte_trie.h"
#include "byte_view.h"
#include "code.h"
#include "code_pages.h"
#include "engine_memory.h"

namespace kerjet {

// The formats from 8 on have codes of 32 bits. The engine reads only format 12 of them, and uses
// its characters up to U+FFFF only if the font has no other Unicode subtable.
constexpr int kFirstLongCmapFormat = 8;
constexpr int kLongUnicodeFormat = 12;

// A record of a font's "availablecmaps".
struct CmapRecord {
  int32_t platform;
  int32_t encoding;
  int32_t format;
  int32_t language;

  CmapIds Ids() const { return {platform, encoding, language}; }
  bool IsLong() const { return format >= kFirstLongCmapFormat; }
  bool IsLongUnicode() const { return format == kLongUnicodeFormat && Ids().IsUnicode(); }
};

// All subtables, except empty ones and those whose header lies outside the table.
Vector<CmapRecord> ReadCmapRecords(platform::ByteView table);

// A glyph, and the bytes of text that stood for it.
struct Decoded {
  uint32_t glyph = 0;
  uint32_t used = 1;
  Blank blank = Blank::None;  // a space only if the font lacks it and another glyph is used instead
};

// Consecutive characters with consecutive glyphs.
struct CharacterGroup {
  char32_t first, last;
  uint32_t glyph;  // of the first
};
// The groups of a subtable of kLongUnicodeFormat from `first` to `last`, ascending and without
// overlaps. The list ends where damage begins.
Vector<CharacterGroup> ReadCharacterGroups(platform::ByteView subtable, char32_t first,
                                           char32_t last);

// A subtable of format 0, 2, 4, 6 or kLongUnicodeFormat. The object doesn't refer to the font's
// bytes.
class CmapSubtable : public Allocated {
 public:
  // A run of codes in format 4 or the long one. Segments ascend and don't overlap.
  struct Segment {
    uint16_t first;
    uint16_t last;
    bool hasGlyphArray;
  };

  // Null for other formats and when the header is damaged. Codes whose glyph lies past the end of
  // `bytes` have none.
  static std::unique_ptr<CmapSubtable> Read(platform::ByteView bytes, CmapIds ids);

  CmapIds Ids() const { return ids_; }
  int Format() const { return format_; }
  std::span<const Segment> Segments() const { return segments_; }

  // 0 when the code has no glyph. One-byte codes are the values below 256.
  uint16_t GlyphOf(uint16_t code) const { return glyphs_.Find16(code); }

  // The first code of a text that isn't empty: one byte in format 0, in format 2 as its first byte
  // says, else two (if the text has them).
  Code Cut(CodeBytes text) const {
    return isLead_[text[0]] ? Code::Head(text) : Code::OneByte(text[0]);
  }
  Decoded CmapLookup(CodeBytes text) const {
    const Code code = Cut(text);
    return {GlyphOf(code.Value()), static_cast<uint32_t>(code.Length())};
  }

 private:
  void ReadFormat0(platform::ByteView bytes);
  void ReadFormat2(platform::ByteView bytes);
  void ReadFormat4(platform::ByteView bytes);
  void ReadFormat6(platform::ByteView bytes);
  void ReadLongUnicode(platform::ByteView bytes);
  void Set(unsigned code, uint16_t glyph) {
    if (glyph) glyphs_.Set16(code, glyph);
  }

  CmapIds ids_;
  int format_ = 0;
  std::bitset<256> isLead_;
  ByteTrie<uint16_t> glyphs_;
  Vector<Segment> segments_;
};

// The bytes of the first subtable that `matches`, from its format on; empty when there is none.
platform::ByteView FindCmapSubtable(platform::ByteView table, bool (*matches)(const CmapRecord&));

// The first readable subtable with these identifiers (CmapIds::kAny matches any), or null.
std::unique_ptr<CmapSubtable> CopyCmapSubtable(platform::ByteView table, CmapIds ids);

}  // namespace kerjet
