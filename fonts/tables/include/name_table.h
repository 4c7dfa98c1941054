// The 'name' table: a font's names, each for a platform and a language.
#pragma once

#include <cstdint>

#include "byte_view.h"
#include "engine_memory.h"

namespace kerjet {

enum class NameId : uint16_t {
  Family = 1,
  Style = 2,
  Full = 4,
  PostScript = 6,
  PreferredFamily = 16,
  PreferredStyle = 17,
};

struct NameEntry {
  enum Platform : uint16_t { kUnicode = 0, kMacintosh = 1, kWindows = 3 };

  uint16_t platform;
  uint16_t encoding;
  uint16_t language;
  NameId id;
  platform::ByteView bytes;

  // False for Macintosh names, and for Windows names in the code page of a CJK encoding.
  bool IsUtf16() const;
  bool IsEnglish() const;
};

// The entries that lie inside the table, and aren't empty. A damaged table has fewer, or none.
Vector<NameEntry> ReadNameTable(platform::ByteView table);

}  // namespace kerjet
