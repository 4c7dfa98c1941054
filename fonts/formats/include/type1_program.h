// A Type 1 font program, read as far as the engine needs it to name, encode and measure the font.
// The scaler and the PostScript converters read the charstrings for themselves.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "byte_view.h"
#include "engine_memory.h"
#include "glyph_scaler.h"
#include "mm_handler.h"
#include "ps_entries.h"
#include "type1_tables.h"

namespace kerjet {

// The definitions in the clear-text part of a program, before "eexec". Points into the text.
struct Type1Header {
  explicit Type1Header(std::string_view text);

  PsEntries entries;
  Type1Encoding encoding;
  bool hasEexec = false;
  std::string_view encrypted;  // all that follows "eexec"
};

class Type1Program : public Allocated {
 public:
  // `file` is a PFB file or plain text. Throws DamagedData, also for a font without glyphs.
  explicit Type1Program(platform::ByteView file);
  Type1Program(const Type1Program&) = delete;

  // The program without segment headers, still encrypted.
  std::string_view Text() const { return text_; }
  const Type1Header& Header() const { return header_; }
  const PsEntries& Private() const { return private_; }
  // The names by glyph id. Their order is that of the file, except that ".notdef" comes first,
  // whether the font has it or not.
  std::span<const std::string_view> GlyphNames() const { return glyphNames_; }
  // Null when FreeType draws the file's own charstrings right.
  const CharstringSource* GetMendedCharstrings() const { return mended_.get(); }
  // Null for a font without design axes.
  const MMHandler* GetMMHandler() const { return blend_ ? &*blend_ : nullptr; }

 private:
  void ReadPrivate(PsScanner scanner);
  void PutNotdefFirst();

  String text_;
  Type1Header header_;
  String decrypted_;
  PsEntries private_;
  Vector<std::string_view> glyphNames_, charstrings_;  // the latter encrypted
  Vector<platform::ByteView> subrs_;                   // encrypted, too
  std::unique_ptr<CharstringSource> mended_;
  std::optional<MMHandler> blend_;
};

}  // namespace kerjet
