/*
 * Reads a CFF font, or the DICTs of a supplier, into one form that the writers can use. Values are
 * parsed first, then adjusted, and defaults are applied last, so that until then an absent key
 * shows that the font doesn't state it. A name-keyed font ends with one dictionary that holds its
 * Top and Private values together. A CID-keyed one keeps its top values in `cidValues` and has a
 * dictionary for each entry of its font dictionary array.
 */
#include "source_font.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numeric>

#include "postscript_text.h"

namespace kerjet {
namespace {

// Dictionary numbers are kept as uint8_t, so 255 is the highest that can be told apart.
constexpr size_t kMaxFontDicts = 256;

// The first number of an XUID says how the font was derived from the one that the rest identifies.
constexpr int32_t kDerivedFromXUID = 5;
constexpr int32_t kDerivedFromUniqueID = 6;

double MatrixValue(std::span<const String> texts, size_t i) {
  // A text that can't be read as a number leaves this at 0.
  double value = 0;
  std::from_chars(texts[i].data(), texts[i].data() + texts[i].size(), value);
  return value;
}

// Whether a matrix brings glyph units to an em, rather than only slanting or stretching them.
bool ScalesToEm(std::span<const String> matrix) {
  constexpr double kFewestUnitsPerEm = 100;
  // The first row's length is tested, so that a rotated matrix counts too. 0.001 gives 0.1 and
  // scales to an em; the identity gives 100 and doesn't.
  return std::hypot(MatrixValue(matrix, 0), MatrixValue(matrix, 1)) * kFewestUnitsPerEm <= 1;
}

double UnitsPerEmOf(const SourceFontDict& dict) {
  // A first value of 0.001 gives 1000 units. The dictionary must have its FontMatrix by now, so
  // this is called after ApplyDefaults.
  return 1 / MatrixValue(dict.values.Texts(CffKey::FontMatrix), 0);
}

// The matrix that applies `first`, then `second`.
Vector<String> ConcatMatrixTexts(std::span<const String> first, std::span<const String> second) {
  constexpr auto at = MatrixValue;
  Vector<String> product;
  for (size_t i = 0; i < 6; ++i) {
    // Entries 0 to 3 are the products of rows and columns, 4 and 5 the moved origin. For i = 4
    // this gives first[4] * second[0] + first[5] * second[2] + second[4].
    const size_t row = i / 2 * 2, column = i % 2;
    const double value = at(first, row) * at(second, column) +
                         at(first, row + 1) * at(second, column + 2) + (i >= 4 ? at(second, i) : 0);
    if (!std::isfinite(value)) CffConvFail(CffConvFault::BadNumber);
    product.push_back(FormatReal(value, 9));
  }
  return product;
}

}  // namespace

SourceFont::SourceFont(platform::ByteView cff, const CffConvOptions& options)
    : set(cff), advances(options.advances) {
  constexpr double kSameUnits = 1e-4;
  if (options.fontIndex >= set->names.Count()) CffConvFail(CffConvFault::NoSuchFont);
  const std::string_view ownName = set->names.Text(options.fontIndex);
  name = options.fontName.empty() ? ownName : options.fontName;

  DictValues top;
  top.Parse(set->topDicts[options.fontIndex]);
  cidKeyed = top.Has(CffKey::ROS);
  if (top.Has(CffKey::CharstringType)) charstringType = top.Integer(CffKey::CharstringType);
  if (top.Has(CffKey::MultipleMaster)) {
    design = ReadFontDesign(top.Numbers(CffKey::MultipleMaster), *set);
    // The search goes by the font's own name, as options.fontName may have replaced `name`.
    namedFont = FindNamedMMFont(ownName);
  }
  // This has to happen before `top` is moved into its final place below.
  ApplyXUIDRule(top, options);
  if (options.fontType == 2 && (cidKeyed || set->globalSubrs.Count() != 0))
    CffConvFail(CffConvFault::NotForThisFont);

  if (!top.Has(CffKey::CharStrings)) CffConvFail(CffConvFault::NoCharStrings);
  charStrings = CffIndex(cff, top.Offset(CffKey::CharStrings));
  glyphCount = charStrings.Count();
  if (glyphCount == 0) CffConvFail(CffConvFault::NoCharStrings);
  charset = ReadCffCharset(cff, top.Offset(CffKey::Charset), glyphCount, cidKeyed);

  if (cidKeyed) {
    cidValues = std::move(top);
    ReadFDArray();
    FinishCIDFont(options.unitsPerEm);
  } else {
    dicts.emplace_back().values = std::move(top);
    ReadPrivateDict(dicts[0]);
    dicts[0].values.ApplyDefaults(options.unitsPerEm);
    glyphsByName.reserve(glyphCount);
    for (uint32_t glyph = 0; glyph < glyphCount; ++glyph)
      glyphsByName.emplace(StringForSID(charset[glyph]), glyph);
  }
  for (SourceFontDict& dict : dicts) {
    const double unitsPerEm = UnitsPerEmOf(dict);
    // With a FontMatrix of 0.001 and a table of 2048 units the difference is about 0.51, so the
    // table's advances aren't used. The tolerance lets a rounded 0.000488281 still pass for
    // 1/2048.
    dict.hasUnitsOfTable = std::abs(unitsPerEm / options.unitsPerEm - 1) < kSameUnits;
    const size_t masters = dict.values.BlendMasters();
    // Zero means a dictionary without blended values, which suits any font. Otherwise its operands
    // must be made for as many masters as the font has.
    if (masters != 0 && masters != Masters()) CffConvFail(CffConvFault::WrongMasterCount);
  }
}

// The initialisers run in the order of the members in the struct: `supplier` must stay declared
// before `glyphCount`, and that before `charset`.
SourceFont::SourceFont(const CIDFontSupplier& fontSupplier, const CffConvOptions& options)
    : supplier(&fontSupplier),
      name(options.fontName),
      cidKeyed(true),
      charstringType(1),
      glyphCount(supplier->CIDCount()),
      charset(glyphCount) {
  // Glyph ids are CIDs here, so the charset maps each to itself. `fdSelect` stays empty, because
  // the supplier names the dictionary along with each charstring.
  std::iota(charset.begin(), charset.end(), 0);
  cidValues.Parse(supplier->TopDict());
  for (const CIDFontSupplier::FontDict& supplied : supplier->FontDicts()) {
    SourceFontDict& dict = dicts.emplace_back();
    dict.values.Parse(supplied.fontDict);
    dict.values.Parse(supplied.privateDict);
    dict.suppliedSubrs = supplied.subrs;
  }
  if (!cidValues.Has(CffKey::ROS)) CffConvFail(CffConvFault::NotForThisFont);
  FinishCIDFont(options.unitsPerEm);
}

void SourceFont::ApplyXUIDRule(DictValues& values, const CffConvOptions& options) {
  // An XUID of [1 11 500] becomes [5 11 500] and takes precedence over a UniqueID. Without one, a
  // given ID, or else the font's own UniqueID of 1234, makes [6 1234]. With none of them the font
  // gets no XUID.
  if (const auto xuid = values.Integers(CffKey::XUID); !xuid.empty()) {
    Vector<int32_t> derived(xuid.begin(), xuid.end());
    derived[0] = kDerivedFromXUID;
    values.SetIntegers(CffKey::XUID, derived);
  } else if (options.uniqueIDMode == UniqueIDMode::Given) {
    values.SetIntegers(CffKey::XUID, {kDerivedFromUniqueID, options.uniqueID});
  } else if (values.Has(CffKey::UniqueID)) {
    values.SetIntegers(CffKey::XUID, {kDerivedFromUniqueID, values.Integer(CffKey::UniqueID)});
  }
}

void SourceFont::ReadPrivateDict(SourceFontDict& dict) const {
  // Private has the size as operand 0 and the offset as operand 1. The offset of Subrs counts from
  // the start of the Private DICT: 60 in a DICT at 2000 means 2060.
  const size_t offset = dict.values.Offset(CffKey::Private, 1);
  dict.values.Parse(set->data.Slice(offset, dict.values.Offset(CffKey::Private, 0)));
  if (dict.values.Has(CffKey::Subrs))
    dict.subrs = CffIndex(set->data, offset + dict.values.Offset(CffKey::Subrs));
}

void SourceFont::ReadFDArray() {
  if (!cidValues.Has(CffKey::FDArray)) CffConvFail(CffConvFault::BadFDArray);
  const CffIndex fdArray(set->data, cidValues.Offset(CffKey::FDArray));
  if (fdArray.Count() > kMaxFontDicts) CffConvFail(CffConvFault::BadFDArray);
  dicts.resize(fdArray.Count());
  for (size_t i = 0; i < dicts.size(); ++i) {
    dicts[i].values.Parse(fdArray[i]);
    ReadPrivateDict(dicts[i]);
  }
  fdSelect = cidValues.Has(CffKey::FDSelect)
                 ? ReadCffFDSelect(set->data, cidValues.Offset(CffKey::FDSelect), glyphCount)
                 : Vector<uint8_t>(glyphCount);
  // This also refuses an empty FDArray, as even 0 is then too high, so dicts[0] exists from here
  // on. The maximum needs at least one glyph, which the constructor has made sure of.
  if (std::ranges::max(fdSelect) >= dicts.size()) CffConvFail(CffConvFault::BadFDArray);
}

// The CIDFont is written without a matrix of its own, so its font dictionaries take that up. Some
// fonts state the em's size in both places; as on the screen, it counts once.
void SourceFont::FinishCIDFont(int32_t unitsPerEm) {
  const auto outer = cidValues.Texts(CffKey::FontMatrix);
  for (SourceFontDict& dict : dicts) {
    const auto inner = dict.values.Texts(CffKey::FontMatrix);
    // An outer matrix alone is copied. If inner and outer are both 0.001, the inner one stays,
    // since the product would shrink glyphs to a thousandth. An inner 0.001 with an outer that
    // only slants is multiplied.
    if (!outer.empty() && inner.empty()) {
      dict.values.SetTexts(CffKey::FontMatrix, {outer.begin(), outer.end()});
    } else if (!outer.empty() && !(ScalesToEm(inner) && ScalesToEm(outer))) {
      dict.values.SetTexts(CffKey::FontMatrix, ConcatMatrixTexts(inner, outer));
    }
    dict.values.ApplyDefaults(unitsPerEm);
  }
  cidValues.ApplyDefaults();
  // A printer refuses the CIDs from CIDCount on, and many fonts leave that key to its default.
  const int32_t needed = std::ranges::max(charset) + 1;
  // With a highest CID of 9000, a count of 8720 becomes 9001. A larger count stays, up to
  // kMaxGlyphs.
  cidValues.SetIntegers(CffKey::CIDCount, {std::clamp<int32_t>(cidValues.Integer(CffKey::CIDCount),
                                                               needed, kMaxGlyphs)});
}

double SourceFont::UnitsPerEm() const { return UnitsPerEmOf(dicts[0]); }

std::optional<Fixed> SourceFont::AdvanceInTable(size_t glyph) const {
  // Supplied fonts leave here because they have no `advances`, before DictNumberOf could look into
  // their empty `fdSelect`.
  if (!advances || advances->Empty() || IsMultipleMaster() ||
      !dicts[DictNumberOf(glyph)].hasUnitsOfTable) {
    return std::nullopt;
  }
  return IntToFixed(advances->Advance(glyph));
}

std::string_view SourceFont::StringForSID(uint32_t sid) const {
  return supplier ? supplier->StringForSID(sid) : set->StringForSID(sid);
}

String SourceFont::GlyphName(size_t glyph, std::string_view given) const {
  if (glyph >= glyphCount) CffConvFail(CffConvFault::NoSuchGlyph);
  if (cidKeyed) return FormatText("%d", charset[glyph]);
  const std::string_view chosen = given.empty() ? StringForSID(charset[glyph]) : given;
  // The font's own name counts for the first glyph that bears it. If glyph 7 is a second "A", it
  // becomes "g7", or "g7_" where the font has a "g7" already. A given name isn't compared with the
  // font's names; NoteGlyphKey deals with such a clash.
  if (!IsReservedGlyphName(chosen) && (!given.empty() || GlyphByName(chosen) == glyph))
    return String(chosen);
  String numbered = FormatText("g%d", glyph);
  while (GlyphByName(numbered)) numbered += '_';
  return numbered;
}

std::optional<uint32_t> SourceFont::GlyphByName(std::string_view glyphName) const {
  const auto found = glyphsByName.find(glyphName);
  if (found == glyphsByName.end()) return std::nullopt;
  return found->second;
}

}  // namespace kerjet
