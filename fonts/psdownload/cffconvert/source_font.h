// The font that a CffConverter reads: its dictionaries, glyph tables and default instance.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "cff_converter.h"
#include "cff_font_set.h"
#include "design_program.h"
#include "dict_values.h"
#include "named_mm_fonts.h"

namespace kerjet {

struct SourceFontDict {
  DictValues values;  // of a name-keyed font, the Top DICT's too
  CffIndex subrs;
  const IndexBuilder* suppliedSubrs = nullptr;
  bool hasUnitsOfTable = false;  // its glyphs are measured as those in CffConvOptions::advances
};

struct SourceFont {
  SourceFont(platform::ByteView cff, const CffConvOptions& options);
  SourceFont(const CIDFontSupplier& fontSupplier, const CffConvOptions& options);

  const DictValues& Top() const { return cidKeyed ? cidValues : dicts[0].values; }
  bool IsMultipleMaster() const { return !design.weights.empty(); }
  double UnitsPerEm() const;  // by the first font dictionary
  size_t Masters() const { return std::max<size_t>(design.weights.size(), 1); }
  uint8_t DictNumberOf(size_t glyph) const { return cidKeyed ? fdSelect[glyph] : 0; }

  // The advance that replaces the charstring's width; nothing where that width counts.
  std::optional<Fixed> AdvanceInTable(size_t glyph) const;
  std::string_view StringForSID(uint32_t sid) const;
  String GlyphName(size_t glyph, std::string_view given = {}) const;
  std::optional<uint32_t> GlyphByName(std::string_view glyphName) const;

  std::optional<CffFontSet> set;
  const CIDFontSupplier* supplier = nullptr;

  String name;  // under which it is written
  bool cidKeyed = false;
  int charstringType = 2;
  DictValues cidValues;
  Vector<SourceFontDict> dicts;

  const AdvanceTable* advances = nullptr;
  size_t glyphCount = 0;
  CffIndex charStrings;
  Vector<uint16_t> charset;
  Vector<uint8_t> fdSelect;
  HashMap<std::string_view, uint32_t> glyphsByName;  // the first of each name

  FontDesign design;
  const NamedMMFont* namedFont = nullptr;

 private:
  void ReadPrivateDict(SourceFontDict& dict) const;
  void ReadFDArray();
  void FinishCIDFont(int32_t unitsPerEm);
  void ApplyXUIDRule(DictValues& values, const CffConvOptions& options);
};

}  // namespace kerjet
