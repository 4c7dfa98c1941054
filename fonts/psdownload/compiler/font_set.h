// The fonts that a compiler has converted, and the tables that they share.
#pragma once

#include <optional>

#include "cff_numbers.h"
#include "compiler_messages.h"
#include "font_parser.h"
#include "glyph_tables.h"
#include "string_table.h"

namespace kerjet {

// The DICTs lack the entries that hold offsets; the layout adds them.
struct FontSetEntry {
  struct FontDict {
    Bytes fontDict;
    Bytes privateDict;
  };

  String fontName;
  String sourceName;
  Bytes topDict;
  TableRow encoding;
  TableRow charset;
  IndexBuilder charStrings;  // none in a Packed font
  Bytes privateDict;         // of a Packed font, its data
  IndexBuilder localSubrs;

  // Of a CID-keyed font.
  Vector<FontDict> fdArray;
  TableRow fdSelect;

  // Of a synthetic font: all that is written of it if its base is in the set.
  std::optional<String> baseName;
  Bytes syntheticDict;
};

struct FontSet {
  explicit FontSet(CompilerMessages& messages) : strings(messages) {}

  Vector<FontSetEntry> entries;
  CFFStringTable strings;
  GlyphTables tables;
};

// One font while it is converted.
struct FontCompilation {
  const ParsedFont& font;
  const FontSubsetRequest* request;
  FontSetEntry& entry;
  FontSet& set;
  CompilerMessages& messages;
};

void CompileNameKeyedFont(const FontCompilation& job);
void CompileCIDKeyedFont(const FontCompilation& job);

// The entries are sorted, and those that still have a base name refer to it in their Top DICTs.
Bytes WriteFontSetData(const FontSet& set);

}  // namespace kerjet
