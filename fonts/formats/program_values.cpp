// The value makers of the keys that need a font's file. A font that has no program, or whose
// program lacks the thing asked for, has no such value.

#include <algorithm>

#include "cmap_choice.h"
#include "code_pages.h"
#include "font_measures.h"
#include "font_program.h"
#include "glyph_name_vectors.h"
#include "kerning.h"
#include "sfnt_names.h"
#include "sfnt_table_reader.h"
#include "standard_strings.h"

namespace kerjet {
namespace {

using Value = Ref<DictVal>;
using Font = KJFontDict&;
using Program = const FontProgram&;

Value Int(int32_t number) { return MakeRef<IntObj>(number); }
Value Name(std::string_view text) { return MakeRef<StringAtomObj>(InternString(text)); }
Value Numbers(std::span<const Fixed> numbers) { return MakeRef<FixedArrayObj>(numbers); }

// Makes the value of a program key. Each such key belongs to one technology, and a font of another
// has no value under it.
template <Technology kTechnology, const Atom& kKey>
Value LoadProgram(Font font) {
  if (font.technology() != kTechnology) return nullptr;
  // Fonts made from the same file share one program, so this must come before the file is opened.
  if (Value shared = ValueOfSameFontFile(font, kKey)) return shared;
  Ref<FontData> data = OpenFontData(font.fontRecord);
  return data ? MakeRef<FontProgram>(std::move(data), font.fontRecord) : nullptr;
}

// Turns a maker that wants a loaded program into one that takes just the font, as kMakers needs.
// The local reference keeps the program alive while kMake runs, and kMake can rely on there being
// one.
template <Value (*kMake)(Font, Program)>
Value FromProgram(Font font) {
  const Ref<FontProgram> program = GetFontProgram(font);
  return program ? kMake(font, *program) : nullptr;
}

// Doesn't load the font, since a search by PANOSE number asks every font.
template <Value (*kMake)(const Os2Table&)>
Value FromOs2(Font font) {
  constexpr size_t kLongestOs2Table = 100;
  const Vector<uint8_t> bytes = ReadSfntTable(font.fontRecord, "OS/2"_tag, kLongestOs2Table);
  const auto table = Os2Table::Read(platform::ByteView(bytes));
  // Without a readable table there is no value, and the makers below needn't check for one.
  return table ? kMake(*table) : nullptr;
}

// ---- What kind of font it is ----

Value GlyphCount(Font, Program program) { return Int(program.GlyphCount()); }
// Glyph 0 is .notdef in all these formats; ByteMap relies on that too.
Value NotdefGlyph(Font, Program) { return Int(0); }
Value UnitsPerEm(Font, Program program) { return Int(program.UnitsPerEm()); }

// PostScript's FontType.
Value FontType(Font font, Program program) {
  // Must come before the look at the program: a CID font answers 9 even if its program is a CFF
  // one, which would otherwise give 2.
  if (font.technology() == Technology::CID) return Int(9);
  return Int(program.Type1() ? 1 : program.Cff() ? 2 : 42);
}

Value HasType13Charstrings(Font, Program program) {
  // Without a CFF program the answer is 0, not a missing value.
  return Int(program.Cff() && program.Cff()->Header().charstringType == 13);
}

Value HasOutlines(Font font) {
  // The font record is asked just for system fonts; the other technologies count as having
  // outlines.
  return Int(font.technology() != Technology::System || font.fontRecord.hasOutlines);
}

// Doesn't load the font, since a menu of styles asks every font.
Value StyleBits(Font font) {
  const Vector<uint8_t> bytes = ReadSfntTable(font.fontRecord, "head"_tag, HeadTable::kSize);
  const auto head = HeadTable::Read(platform::ByteView(bytes));
  // The masks are turned into bools before the sum, so the answer is 0 to 3 whichever bits they
  // are: 3 is bold italic. Without a `head` table the font's own flags decide.
  const bool bold = head ? head->macStyle & HeadTable::kBold : font.IsBold();
  const bool italic = head ? head->macStyle & HeadTable::kItalic : font.IsItalic();
  return Int(2 * bold + italic);
}

// The font's version, as a 16.16 fixed-point number.
Value Version(Font, Program program) {
  // The revision is in 16.16 already and passes unchanged, while the PostScript entries below hold
  // text that has to be converted.
  if (const auto head = HeadTable::Read(program.Tables())) return Int(head->revision);
  const PsToken text = program.Type1() ? program.Type1()->Header().entries["version"]
                       : program.CID() ? program.CID()->Entries()["CIDFontVersion"]
                                       : PsToken();
  // A version entry is usually a string, so its contents are scanned once more to get a number:
  // (1.5) becomes 0x18000. Text that doesn't begin with a number gives no value.
  const auto number = PsScanner(text.text).Next().Number();
  return number ? Int(FloatToFixed(*number)) : nullptr;
}

// A CID font has its character collection in the entries of its own program or in the CFF header.
// If it has neither of these, Registry, Ordering and Supplement are all without a value.
Value Registry(Font font, Program program) {
  if (font.technology() != Technology::CID) return nullptr;
  if (program.CID()) return Name(program.CID()->Entries()["Registry"].Text());
  return program.Cff() ? Name(program.Cff()->Header().registry) : nullptr;
}

Value Ordering(Font font, Program program) {
  if (font.technology() != Technology::CID) return nullptr;
  if (program.CID()) return Name(program.CID()->Entries()["Ordering"].Text());
  return program.Cff() ? Name(program.Cff()->Header().ordering) : nullptr;
}

Value Supplement(Font font, Program program) {
  if (font.technology() != Technology::CID) return nullptr;
  // An entry that is absent or no number counts as supplement 0, so the font still has a value
  // here.
  if (program.CID()) return Int(program.CID()->Entries()["Supplement"].Integer().value_or(0));
  return program.Cff() ? Int(program.Cff()->Header().supplement) : nullptr;
}

Value Vendor(const Os2Table& table) { return Name(table.vendor); }
Value Selection(const Os2Table& table) { return Int(table.selection); }
Value Panose(const Os2Table& table) {
  return MakeRef<ByteArrayObj>(std::span<const uint8_t>(table.panose));
}

// Needs no program. Even a table without usable names gives a value, since MakeMenuNames falls
// back on the names in the font dictionary.
Value MenuNames(Font font) {
  constexpr size_t kLongestNameTable = 1 << 20;
  const Vector<uint8_t> table = ReadSfntTable(font.fontRecord, "name"_tag, kLongestNameTable);
  return MakeRef<ByteArrayObj>(MakeMenuNames(platform::ByteView(table), font));
}

// ---- Glyph names and encodings ----

Atom GlyphName(std::string_view name) { return name.empty() ? atom::kNotdef : InternString(name); }

// The index in the vector is the glyph id, so unnamed glyphs must keep their place, as .notdef.
Value GlyphNames(Font, Program program) {
  Vector<Atom> atoms;
  for (std::string_view name : program.GlyphNames()) atoms.push_back(GlyphName(name));
  if (atoms.empty()) return nullptr;
  // A null atom closes the vector. It is no glyph, which ByteMap has to allow for.
  atoms.emplace_back();
  return MakeRef<AtomArrayObj>(std::move(atoms));
}

// Gives the glyph name of each code as the font file has it. Type 1 files list the names
// themselves, while a CFF font gives string ids that are looked up in its font set.
Value BuiltInEncoding(Font font, Program program) {
  if (font.technology() != Technology::Type1) return nullptr;
  Vector<Atom> names;
  if (const Type1Program* type1 = program.Type1()) {
    const Type1Encoding& encoding = type1->Header().encoding;
    // Uses the ready-made vector in place of a copy of the standard names.
    if (encoding.isStandard) return GlyphNameVector(NameVector::Standard);
    for (std::string_view name : encoding.names) names.push_back(GlyphName(name));
  } else if (const CffFont* cff = program.Cff()) {
    const CffHeader& header = cff->Header();
    for (uint16_t sid : ReadCffEncoding(header.set.data, header.encoding, cff->Charset()))
      names.push_back(GlyphName(header.set.StringForSID(sid)));
    // A CFF font may leave its encoding blank and have the codes in a cmap for symbols instead.
    // That cmap is consulted just when every code is .notdef, so a real encoding isn't
    // overwritten.
    const bool isEmpty = std::ranges::count(names, atom::kNotdef) == std::ssize(names);
    const auto codes = isEmpty ? CopySubtableOfSymbols(font) : nullptr;
    const Vector<std::string_view> glyphs = program.GlyphNames();
    // `codes` is null if the encoding was filled or the font has no such subtable; then the names
    // stay as they are.
    for (size_t code = 0; codes && code < names.size(); ++code) {
      const uint16_t glyph = codes->GlyphOf(code);
      // The cmap can name a glyph beyond the end of the font, and such a code stays .notdef.
      if (glyph < glyphs.size()) names[code] = GlyphName(glyphs[glyph]);
    }
  }
  // A program that is neither Type 1 nor CFF has collected nothing and has no value.
  return names.empty() ? nullptr : MakeRef<AtomArrayObj>(std::move(names));
}

// Text fonts take the platform's encoding; the others keep their own.
Value PlatformEncoding(Font font) {
  if (font.technology() != Technology::Type1) return nullptr;
  // Here the encoding that the file declares is not looked at.
  if (font.Has(kFontStandardEncoding)) return GlyphNameVector(NameVector::Default);
  return font.GetDictVal(key::defaulttype1encoding);
}

// The glyph id of each code of the encoding under `kEncodingKey`.
template <const Atom& kEncodingKey>
Value ByteMap(Font font) {
  const auto encoding = font.Get<AtomArrayObj>(kEncodingKey);
  // The glyph names are asked for only once there is an encoding, as getting them may load the
  // font.
  const auto glyphs = encoding ? font.Get<AtomArrayObj>(key::charstringnames) : nullptr;
  if (!glyphs || encoding->items.size() < kCodeCount) return nullptr;
  HashMap<Atom, int32_t> ids;
  // emplace keeps the first id when a name occurs twice, so the lower glyph wins.
  for (int32_t id = 0; Atom name : glyphs->items) ids.emplace(name, id++);
  // Starts as all zeros, so a code whose name no glyph has ends up at .notdef.
  Vector<int32_t> map(kCodeCount);
  for (size_t code = 0; code < kCodeCount; ++code) {
    const Atom name = encoding->items[code];
    // A null name must be skipped: the glyph names end in a null atom, so it would be found, with
    // an id one past the last glyph.
    if (const auto found = ids.find(name); name && found != ids.end()) map[code] = found->second;
  }
  return MakeRef<IntArrayObj>(std::move(map));
}

// ---- Measures ----

Value FontBBox(Font, Program program) { return Numbers(GetFontBBox(program)); }
Value ItalicAngle(Font, Program program) { return Int(GetItalicAngle(program)); }
Value Underline(Font, Program program) { return Numbers(GetUnderline(program)); }
Value LineMetricsValue(Font, Program program) { return Numbers(GetLineMetrics(program)); }

// Besides making the value, this leaves the vertical origin in the font, where it can be had
// without the box.
Value EmBox(Font font, Program program) {
  const auto box = GetEmBox(program, IsCJKScript(font.script));
  // Set in both cases, so that the lack of a box is recorded too.
  font.cachedVerticalOrigin = box ? (*box)[1] : KJFontDict::kNoVerticalOrigin;
  return box ? Numbers(*box) : nullptr;
}

Value CharacterFaceBox(Font font, Program program) {
  // Computes the em box directly, not through its key, so the cached vertical origin isn't
  // touched. The face box is derived from the em box, and without one there is none.
  const auto emBox = GetEmBox(program, IsCJKScript(font.script));
  const auto box = emBox ? GetCharacterFaceBox(program, *emBox) : std::nullopt;
  return box ? Numbers(*box) : nullptr;
}

Value Baselines(Font font, Program program) {
  return Numbers(GetBaselinePositions(program, IsCJKScript(font.script)));
}

// The underline along the em box: its y in horizontal text, its x in vertical text, and its
// thickness.
Value IdeographicUnderline(Font font, Program program) {
  const auto box = GetEmBox(program, IsCJKScript(font.script));
  if (!box) return nullptr;
  // The underline's own position is dropped and just its thickness, the second number, is used.
  // The position comes from the box: its fourth number in horizontal text, half its third in
  // vertical text.
  return Numbers(std::array{(*box)[3], (*box)[2] / 2, GetUnderline(program)[1]});
}

Value HasProportionalHeights(Font, Program program) {
  return Int(program.VerticalMetrics().IsProportional());
}

Value HasProportionalWidths(Font, Program program) {
  // A missing isFixedPitch counts as proportional, since nothing but the word `true` means fixed.
  if (program.Type1()) return Int(!program.Type1()->Header().entries["isFixedPitch"].Is("true"));
  if (program.CID()) return Int(!program.CID()->Entries()["isFixedPitch"].Is("true"));
  // A CFF font that comes with a table of widths is judged by the widths below; its header is
  // asked only if there are none.
  if (program.Cff() && program.HorizontalMetrics().Empty())
    return Int(!program.Cff()->Header().isFixedPitch);
  return Int(program.HorizontalMetrics().IsProportional());
}

Value IsProportionalCJK(Font font, Program program) {
  // Fonts of other scripts answer 0 rather than having no value, whatever their widths.
  return IsCJKScript(font.script) ? HasProportionalWidths(font, program) : Int(0);
}

// ---- Multiple masters ----

Value Blend(Font font) {
  // A font without axes is turned away before its program would be loaded. The value is the whole
  // program, not the handler, which keeps the handler alive as long as the value is held.
  Ref<FontProgram> program = font.axisCount ? GetFontProgram(font) : nullptr;
  return program && program->GetMMHandler() ? std::move(program) : nullptr;
}

Value DefaultDesignVector(Font font, Program program) {
  if (font.axisCount == 0) return nullptr;
  // The sources are tried in order: a vector stored with the font, the default instance of the
  // blend, then the CFF header. If none applies the design is all zeros.
  DesignVector design{};
  if (font.defaultDesignVector) {
    design = *font.defaultDesignVector;
  } else if (const MMHandler* blend = program.GetMMHandler()) {
    // The default coordinates are normalised, from 0 to 1, and go back through the axis maps: 0.5
    // on [[200 0] [900 1]] is 550.
    blend->ToDesignVector(blend->DefaultCoordinates(), design.data());
  } else if (program.Cff()) {
    std::ranges::transform(program.Cff()->Header().designVector, design.begin(), FloatToFixed);
  }
  // The array has room for the largest number of axes; the value has just those of this font.
  return Numbers(std::span(design).first(font.axisCount));
}

Value DesignAxesLimits(Font, Program program) {
  if (!program.GetMMHandler()) return nullptr;
  Vector<Fixed> limits;
  // Gives two numbers for each axis, its lowest and highest design value, such as 200 900 300 700
  // for two axes. MMHandler::Read lets no map with fewer than two points through, so both ends
  // exist.
  for (const MMHandler::Axis& axis : program.GetMMHandler()->Axes()) {
    limits.push_back(FloatToFixed(axis.map.front().design));
    limits.push_back(FloatToFixed(axis.map.back().design));
  }
  return Numbers(limits);
}

// Each key with the function that makes its value. Wrapping a maker in FromProgram makes a mere
// query load the font, so keys that are asked of many fonts at once, such as the style bits, read
// a single table instead.
constexpr std::pair<Atom, ValueMaker> kMakers[] = {
    {key::kj_type1program, LoadProgram<Technology::Type1, key::kj_type1program>},
    {key::kj_CIDprogram, LoadProgram<Technology::CID, key::kj_CIDprogram>},
    {key::kj_tthead, LoadProgram<Technology::TrueType, key::kj_tthead>},
    {key::kj_sfntkerntable, SFNTKernTable::Make},

    {key::numglyphs, FromProgram<GlyphCount>},
    {key::notdefglyphid, FromProgram<NotdefGlyph>},
    {key::unitsPerEm, FromProgram<UnitsPerEm>},
    {key::fonttype, FromProgram<FontType>},
    {key::type13Font, FromProgram<HasType13Charstrings>},
    {key::hasoutlines, HasOutlines},
    {key::stylebits, StyleBits},
    {key::version, FromProgram<Version>},
    {key::registry, FromProgram<Registry>},
    {key::ordering, FromProgram<Ordering>},
    {key::supplement, FromProgram<Supplement>},
    {key::kj_OS2VendorID, FromOs2<Vendor>},
    {key::kj_OS2fsSelection, FromOs2<Selection>},
    {key::PANOSE, FromOs2<Panose>},
    {key::kj_menunames, MenuNames},

    {key::charstringnames, FromProgram<GlyphNames>},
    {key::defaulttype1encoding, FromProgram<BuiltInEncoding>},
    {key::platformtype1encoding, PlatformEncoding},
    {key::kj_defaulttype1bytemap, ByteMap<key::defaulttype1encoding>},
    {key::kj_platformtype1bytemap, ByteMap<key::platformtype1encoding>},
    {key::kj_currenttype1bytemap, ByteMap<key::kj_currentencodingvector>},

    {key::fontbbox, FromProgram<FontBBox>},
    {key::italicangle, FromProgram<ItalicAngle>},
    {key::underlineposition, FromProgram<Underline>},
    {key::horizontalmetrics, FromProgram<LineMetricsValue>},
    {key::embox, FromProgram<EmBox>},
    {key::icfbox, FromProgram<CharacterFaceBox>},
    {key::kj_baselines, FromProgram<Baselines>},
    {key::ideoUnderline, FromProgram<IdeographicUnderline>},
    {key::haspropvertmetrics, FromProgram<HasProportionalHeights>},
    {key::hasproproman, FromProgram<HasProportionalWidths>},
    {key::cjkhasprophorizmetrics, FromProgram<IsProportionalCJK>},

    {key::kj_MMHandler, Blend},
    {key::defaultdesignvector, FromProgram<DefaultDesignVector>},
    {key::designaxeslimits, FromProgram<DesignAxesLimits>},
};

}  // namespace

// Has to run before a font is asked for one of these keys, since this is what ties them to their
// makers.
void SetProgramValueMakers() {
  for (auto [key, maker] : kMakers) SetValueMaker(key, maker);
}

}  // namespace kerjet
