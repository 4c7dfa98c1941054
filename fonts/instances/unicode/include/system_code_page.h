// Conversion of single characters by the operating system (iconv), for fonts that are described by
// a Windows character set.
#pragma once

#include <cstdint>

#include "byte_trie.h"
#include "code.h"
#include "system_converter.h"

namespace kerjet {

// Windows character sets, as in a logical font.
namespace charset {
constexpr int kShiftJIS = 128;
constexpr int kHangul = 129;
constexpr int kGB2312 = 134;
constexpr int kBig5 = 136;
constexpr int kHebrew = 177;
constexpr int kArabic = 178;
constexpr int kArabicTraditional = 179;
}  // namespace charset

// The character set of a CJK script; 0 (Western) for any other.
int CharSetOfScript(int32_t script);

class SystemCodePage {
 public:
  // The four CJK character sets have their code pages; any other counts as code page 1252.
  explicit SystemCodePage(int charSet);

  // False when the system lacks the code page; then nothing converts.
  bool IsAvailable() const;

  // The first code of a text that isn't empty.
  Code Cut(CodeBytes text) const;
  // The empty code when there is no counterpart. These two throw std::bad_alloc.
  Code ToUnicode(Code code) const;
  Code FromUnicode(char16_t value) const;

 private:
  int charSet_;
  SystemConverter toUnicode_;
  SystemConverter fromUnicode_;
  // A call of iconv costs several times a glyph's look-up, so what it found is remembered.
  mutable ByteTrie<Code> valueOfCode_;
  mutable ByteTrie<Code> codeOfValue_;
};

}  // namespace kerjet
