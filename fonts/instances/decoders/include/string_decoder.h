// String decoders turn the bytes of one encoding into the glyph ids of one font, a code at a time.
// Making a decoder is costly, so decoders are cached by font, encoding and two flags, until the
// font or the encoding changes or a purge deletes them.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <optional>
#include <span>

#include "cache_block.h"
#include "character_boundaries.h"
#include "cmap_subtable.h"
#include "code.h"
#include "encoding.h"
#include "engine_status.h"
#include "font_dict.h"
#include "kerjet.h"
#include "linked_list.h"

namespace kerjet {

using GlyphTable = std::array<uint32_t, kCodeCount>;

struct DecoderKey {
  KJFontDict* font;
  uint64_t encodingStamp;
  bool vertical;
  bool option;  // a CFF font's Macintosh subtable is preferred to its names or CMaps

  bool operator==(const DecoderKey&) const = default;
};

class StringDecoder : public KJCacheBlock {
 public:
  ~StringDecoder() override;

  // Decodes the first code of a text that isn't empty. At least one byte is used; a code that the
  // font lacks gives glyph 0 or the .notdef glyph. Glyph ids of CID-keyed fonts are CIDs.
  virtual Decoded Decode(CodeBytes text) = 0;

  // When this is not null every code is one byte, and the table has its glyph.
  virtual const GlyphTable* CodeTable() const { return nullptr; }
  // Whether the code stands for an invisible character. Only for decoders with a CodeTable.
  bool HidesByte(uint8_t code) const { return hiddenBytes_[code]; }
  virtual bool UsesCMap() const = 0;

  const DecoderKey& Key() const { return key_; }
  int32_t EncodingCodePage() const { return encodingCodePage_; }
  int32_t FontCodePage() const { return fontCodePage_; }  // of its script, or of its own layout
  uint32_t NotdefGlyph() const { return notdefGlyph_; }

  ListLinks<StringDecoder> listLinks;  // of the list of all decoders

 protected:
  StringDecoder(const DecoderKey& key, const KJEncoding& encoding);

  const DecoderKey key_;
  const int32_t encodingCodePage_;
  int32_t fontCodePage_;
  const uint32_t notdefGlyph_;
  std::bitset<kCodeCount> hiddenBytes_;
};

// A null encoding is the font's default. Throws StatusError: NoDecoder when the font can't show
// text in that encoding, BadFont when a Type 1 font's glyphs can't be read.
Locked<StringDecoder> GetStringDecoder(KJFontDict& font, const KJEncoding* encoding,
                                       bool vertical = false, bool option = false);

// Writes the glyph ids of a text into `entries`, and sets `count` to the number of its codes.
// TooSmall when not all of them fit. Throws as GetStringDecoder.
Status GetGlyphIDs(KJFontDict& font, CodeBytes text, const KJEncoding* encoding, bool vertical,
                   std::span<KJGlyphEntry> entries, size_t& count);

// The byte offsets at which the codes of a text start, then the end of the last. Throws as
// GetStringDecoder.
Boundaries GetCodeBoundaries(KJFontDict& font, CodeBytes text, const KJEncoding& encoding,
                             bool firstOnly, std::span<int32_t> offsets);

// Finds a glyph's 'vert' form, for vertical text. The start-up step of the OpenType layout room
// installs this procedure. Both glyphs are indices, also in CID-keyed fonts. A glyph without such a
// form gives itself, and a font without 'vert' gives nothing. Decoders cache the answers.
using VerticalFormProc = std::optional<uint16_t> (*)(KJFontDict& font, uint16_t glyphIndex);
void SetVerticalFormProc(VerticalFormProc proc);

// The start-up step of decoders and translators, and its undoing.
void StartDecoders();
void DeleteDecodersAndTranslators();

}  // namespace kerjet
