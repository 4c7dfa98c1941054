// Collects what a font program holds, without converting anything.
#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "compiler_messages.h"
#include "font_tokenizer.h"
#include "keywords.h"
#include "type1_tables.h"

namespace kerjet {

// The glyph name of each code, empty where there is none.
using EncodingNames = std::array<std::string_view, 256>;

// Points into the program, and into the tokenizer that read it.
struct ParsedFont {
  explicit ParsedFont(CompilerMessages& messages) : keys(messages) {}

  std::string_view name;
  KeywordValues keys;

  std::optional<EncodingNames> encoding;  // none: StandardEncoding
  Vector<platform::ByteView> subrs;       // encrypted; empty where the font defines none
  Vector<Type1Glyph> glyphs;

  // A synthetic font has keys and an encoding of its own, and holds a copy of its base font, to
  // which `encoding`, `subrs` and `glyphs` belong.
  std::optional<std::string_view> baseName;
  std::optional<EncodingNames> syntheticEncoding;

  std::optional<platform::ByteView> packedData;

  bool cidKeyed = false;
  Vector<KeywordValues> fontDicts;
  platform::ByteView cidData;  // what follows StartData, decoded
  bool cidDataIsHex = false;
};

// Reads up to the end of Subrs and CharStrings, or of the StartData section.
ParsedFont ParseFontProgram(FontTokenizer& tokenizer, CompilerMessages& messages);

// Decrypts by the dictionary's lenIV into `plain`. False if the charstring is shorter than that.
bool DecryptCharstring(platform::ByteView charstring, const KeywordValues& keys, Bytes& plain);

}  // namespace kerjet
