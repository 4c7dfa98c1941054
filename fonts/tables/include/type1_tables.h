// The tables of Type 1 font programs: Encoding, Subrs, CharStrings and FDArray. Printers run a
// program, so fonts write its tables in many ways. Unknown parts of a table are skipped.
//
// The names and charstrings found point into the program. Binary data that ends early throws
// DamagedData.
#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "byte_view.h"
#include "engine_memory.h"
#include "ps_scanner.h"

namespace kerjet {

struct Type1Encoding {
  bool isStandard = false;                  // StandardEncoding
  std::array<std::string_view, 256> names;  // otherwise; empty for unused codes
};

struct Type1Glyph {
  std::string_view name;
  platform::ByteView charstring;  // encrypted
};

// Behind "/Encoding": a name, an array of names, or "256 array ... dup 32 /space put ... def".
// Nothing if no encoding follows the word.
std::optional<Type1Encoding> ReadType1Encoding(PsScanner& scanner);

// Behind "/Subrs": "4 array dup 0 23 RD <23 bytes> NP ...". By number, encrypted; some may be empty.
Vector<platform::ByteView> ReadType1Subrs(PsScanner& scanner);

// Behind "/CharStrings", or "CharStrings" where a dictionary defined before is filled:
// "99 dict dup begin /A 23 RD <23 bytes> ND ... end". In the order of the program; empty if no
// glyphs follow.
Vector<Type1Glyph> ReadType1Glyphs(PsScanner& scanner);

// Behind a "dup": whether a font dictionary of a CID-keyed font's FDArray begins, as in
// "dup 0 14 dict". It ends with a "put".
bool BeginsFontDict(PsScanner scanner);

}  // namespace kerjet
