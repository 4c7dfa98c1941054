// The values that tell which character maps a font has.
//
//   "availablecmaps"   a count, then {platform, encoding, format, language} for each subtable
//   "availableCMaps"   the names of the CMaps of a CID-keyed font's collection, ended by null
//   "codepages"        a count, then {code page, platform, encoding, flags}; platform and encoding
//                      are those of the code page's own subtable, or -1
#include <algorithm>

#include "character_properties.h"
#include "cmap_choice.h"
#include "glyph_names.h"
#include "metric_tables.h"
#include "sfnt.h"

namespace kerjet {
namespace {

using namespace codepage;

// The tables of an sfnt font; empty for any other font.
struct FontTables {
  explicit FontTables(const FontRecord& record) {
    if (record.isSfnt) file = OpenFontData(record);
    if (file) sfnt = Sfnt(platform::ByteView(file->Bytes()), record.offset);
  }

  Ref<FontData> file;
  Sfnt sfnt;
};

Ref<DictVal> MakeAvailableSubtables(KJFontDict& font) {
  const Vector<CmapRecord> records =
      ReadCmapRecords(FontTables(font.fontRecord).sfnt.Table("cmap"_tag));
  if (records.empty()) return nullptr;
  Vector<int32_t> list = {static_cast<int32_t>(records.size())};
  for (const CmapRecord& record : records) {
    list.insert(list.end(), {record.platform, record.encoding, record.format, record.language});
  }
  return MakeRef<IntArrayObj>(std::move(list));
}

Ref<DictVal> MakeAvailableCMaps(KJFontDict& font) {
  if (font.technology() != Technology::CID) return nullptr;
  const Atom ordering = font.GetAtom(key::ordering);
  Vector<Atom> names;
  for (const CMapObj* cmap : AllCMaps()) {
    if (cmap->IsAvailable() && !cmap->IsHidden() && CMapServesOrdering(*cmap, ordering)) {
      names.push_back(cmap->Name());
    }
  }
  // Sorted by name, so that the list doesn't depend on the order of files in a folder.
  std::ranges::sort(names, {}, &Atom::view);
  names.erase(std::unique(names.begin(), names.end()), names.end());
  names.push_back(Atom());
  return MakeRef<AtomArrayObj>(std::move(names));
}

class CodePageList {
 public:
  void Add(int32_t codePage, CmapIds subtable = {}) {
    Add(codePage, subtable, IsSymbolCodePage(codePage) ? kCodePageIsBuiltIn : 0);
  }
  void AddScript(int32_t script) {
    Add(ScriptToCodePage(script, CodePageKind::Windows));
    Add(ScriptToCodePage(script, CodePageKind::Macintosh));
  }

  Ref<DictVal> Finish() { return MakeRef<IntArrayObj>(std::move(items_)); }

 private:
  void Add(int32_t codePage, CmapIds subtable, int32_t flags) {
    if (codePage == kNone) return;
    for (size_t i = 1; i < items_.size(); i += 4) {
      if (items_[i] == codePage) return;
    }
    items_.insert(items_.end(), {codePage, subtable.platform, subtable.encoding, flags});
    ++items_[0];
  }

  Vector<int32_t> items_ = {0};
};

void AddCodePagesOfOs2(uint32_t bits, CodePageList& list) {
  static constexpr std::pair<int, int32_t> kPageOfBit[] = {
      {0, kWestern},    {1, kCentralEuropean}, {2, kCyrillic},  {3, kGreek},
      {4, kTurkish},    {5, kHebrew},          {6, kArabic},    {7, kBaltic},
      {8, kVietnamese}, {16, kThai},           {17, kShiftJIS}, {18, kGBK},
      {19, kKorean},    {20, kBig5},           {29, kMacRoman}, {31, kWindowsSymbol},
  };
  for (const auto& [bit, codePage] : kPageOfBit) {
    if (bits >> bit & 1) list.Add(codePage);
  }
}

// A Type 1 font with an encoding of its own is a text font only if it has Latin letters; the Symbol
// font has Greek ones.
bool IsType1SymbolFont(KJFontDict& font) {
  if (font.technology() != Technology::Type1 || font.script != KJScriptRoman) return false;
  if (font.GetInt(key::usesstandardencoding).value_or(0)) return false;
  const std::unique_ptr<CmapSubtable> unicode = CopyUnicodeSubtable(font);
  if (unicode && (unicode->GlyphOf('a') || unicode->GlyphOf('A'))) return false;
  const Ref<AtomArrayObj> names = font.Get<AtomArrayObj>(key::charstringnames);
  return names && std::ranges::none_of(names->items, [](Atom name) {
           const char16_t value = GlyphNameToUnicode(name.view());
           return value == 'a' || value == 'A';
         });
}

// East Asian fonts often have the characters of Western text without saying so.
bool HasWesternCharacters(KJFontDict& font) {
  constexpr ptrdiff_t kMostOfThem = 180;  // of some 220 in the code page
  const std::unique_ptr<CmapSubtable> unicode = CopyUnicodeSubtable(font);
  const auto has = [&](uint16_t value) { return unicode->GlyphOf(value) != 0; };
  return unicode && std::ranges::count_if(Win1252Table(), has) > kMostOfThem;
}

// The characters of a font, by its Unicode subtable or, without one, by its glyph names.
class Characters {
 public:
  explicit Characters(KJFontDict& font) : unicode_(CopyUnicodeSubtable(font)) {
    if (unicode_ || font.technology() != Technology::Type1) return;
    const Ref<AtomArrayObj> names = font.Get<AtomArrayObj>(key::charstringnames);
    for (size_t i = 0; names && i < names->items.size(); ++i) {
      for (int pass = 0; const char16_t value = GlyphNameToUnicode(names->items[i].view(), pass);
           ++pass)
        named_.insert(value);
    }
  }

  bool Empty() const { return !unicode_ && named_.empty(); }
  bool Has(char16_t value) const {
    return unicode_ ? unicode_->GlyphOf(value) != 0 : named_.contains(value);
  }

 private:
  std::unique_ptr<CmapSubtable> unicode_;
  HashSet<char16_t> named_;
};

// Adds the single-byte code pages of which the font has all letters. The 'OS/2' table has no bits
// for most Macintosh code pages, and a Type 1 font has no such table.
void AddPagesOfLetters(KJFontDict& font, bool hasBits, CodePageList& list) {
  const Characters characters(font);
  const UnicodePropertyTable* const properties =
      characters.Empty() ? nullptr : GetUnicodePropertyTable();
  if (!properties) return;
  const auto isLetter = [&](uint16_t value) {
    const CharacterCategory category = properties->GetCharacterCategory(value);
    return category == CharacterCategory::CasedLetter || category == CharacterCategory::OtherLetter;
  };
  const auto isMissing = [&](uint16_t value) {
    return value >= 0x80 && isLetter(value) && !characters.Has(value);
  };
  const auto addRange = [&](int32_t first, int32_t last) {
    for (int32_t codePage = first; codePage <= last; ++codePage) {
      const UnicodeTable* const table = GetCodePageUnicodeTable(codePage);
      if (table && std::ranges::none_of(*table, isMissing)) list.Add(codePage);
    }
  };
  addRange(kMacRoman, kMacFarsi);
  if (!hasBits) addRange(kCentralEuropean, kVietnamese);
}

Ref<DictVal> MakeCodePages(KJFontDict& font) {
  if (Ref<DictVal> shared = ValueOfSameFontFile(font, key::codepages)) return shared;
  const FontTables tables(font.fontRecord);
  CodePageList list;
  bool hasSymbolSubtable = false;
  bool hasUnicodeSubtable = false;
  for (const CmapRecord& record : ReadCmapRecords(tables.sfnt.Table("cmap"_tag))) {
    const CmapIds ids = record.Ids();
    hasSymbolSubtable |= ids.IsSymbol();
    hasUnicodeSubtable |= ids.IsUnicode();
    if (!ids.IsUnicode()) list.Add(CmapIdsToCodePage(ids.platform, ids.encoding), ids);
  }
  const bool isSymbolFont = hasSymbolSubtable && !hasUnicodeSubtable && !GetBidiCharSet(font);
  if (isSymbolFont || IsType1SymbolFont(font)) {
    list.Add(kWindowsSymbol);
    list.Add(kMacSymbol);
    return list.Finish();
  }
  list.AddScript(font.script);
  const std::optional<Os2Table> os2 = Os2Table::Read(tables.sfnt);
  if (os2) {
    AddCodePagesOfOs2(os2->codePages, list);
    if (font.script != KJScriptRoman && HasWesternCharacters(font)) list.Add(kWestern);
  }
  AddPagesOfLetters(font, os2.has_value(), list);
  return list.Finish();
}

}  // namespace

void SetCharacterMapValueMakers() {
  SetValueMaker(key::availablecmaps, MakeAvailableSubtables);
  SetValueMaker(key::availableCMaps, MakeAvailableCMaps);
  SetValueMaker(key::codepages, MakeCodePages);
}

}  // namespace kerjet
