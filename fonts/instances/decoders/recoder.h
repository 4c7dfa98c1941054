// Converts the codes of one encoding into those of another, character by character and
// independently of fonts. Code pages are converted by the mapping files, other CMaps by the
// system's converter if it has their character set, else by their collection's Unicode CMap.
#pragma once

#include <memory>

#include "cmap_obj.h"
#include "code_pages.h"
#include "encoding.h"
#include "font_dict.h"
#include "system_converter.h"
#include "transcoder.h"
#include "translator.h"
#include "uni_translator.h"

namespace kerjet {

// The character set of a text: a code page, or else a CMap. Empty for text whose codes are glyph
// names, CIDs or the codes of a subtable.
struct CharacterSet {
  static CharacterSet Of(const KJEncoding& encoding, KJFontDict& font);
  static CharacterSet OfCMap(CMapObj* cmap);

  explicit operator bool() const { return codePage != codepage::kNone || cmap; }
  bool operator==(const CharacterSet&) const = default;

  int32_t codePage = codepage::kNone;
  CMapObj* cmap = nullptr;
};

class Recoder {
 public:
  Recoder() = default;  // knows no code
  Recoder(const CharacterSet& from, const CharacterSet& to);

  explicit operator bool() const { return isSame_ || transcoder_ || cmapToUnicode_; }

  // Converts one code, which may become a sequence. Empty when there is no counterpart.
  CodeRun Recode(CodeBytes code) const;
  // The private-use value that stands for the code in fonts from before Unicode had its character. Empty
  // for most codes.
  CodeRun PrivateValueOf(CodeBytes code) const;

 private:
  Code PublicCharacterOf(CodeBytes code, const CodeRun& recoded) const;
  CodeRun ToSurrogates(CodeBytes code) const;
  CodeRun ToTargetCMap(CodeBytes character) const;

  bool isSame_ = false;
  // Between two code pages, or between one of them and UTF-16 on the way to or from a CMap.
  Transcoder transcoder_;
  UniTranslatorPtr cmapToUnicode_;
  UniTranslatorPtr laterCharacters_;  // for codes that map to private-use values
  SystemConverter systemToUnicode_;   // from the character set that the source CMap serves
  std::unique_ptr<FontlessTranslator> unicodeToCMap_;
  CMapObj* target_ = nullptr;
  SystemConverter unicodeToSystem_;  // to the character set that the target CMap serves
};

}  // namespace kerjet
