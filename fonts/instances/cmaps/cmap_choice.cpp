// The choice of a subtable is a list of tries, and their order decides which glyphs a text gets.
#include "cmap_choice.h"

#include <algorithm>

#include "font_queries.h"
#include "rearranged_codes.h"
#include "sfnt.h"
#include "system_code_page.h"

namespace kerjet {
namespace {

using Names = std::span<const std::string_view>;

constexpr int32_t kAny = CmapIds::kAny;

// ---- Subtables ----

Vector<CmapRecord> AvailableSubtables(KJFontDict& font) {
  // The font's list is flat: item 0 is passed over, and each subtable takes the next four numbers.
  // With nine items, i is 1 and then 5, which gives two records; a group cut short at the end is
  // dropped. A font without the list gets no records, so every later search fails.
  Vector<CmapRecord> records;
  const Ref<IntArrayObj> list = font.Get<IntArrayObj>(key::availablecmaps);
  for (size_t i = 1; list && i + 4 <= list->items.size(); i += 4) {
    records.push_back({list->items[i], list->items[i + 1], list->items[i + 2], list->items[i + 3]});
  }
  return records;
}

// Each try leaves its result in found_, and Chosen wraps what the last try left there. The tries
// are joined with || so that the first hit ends the chain with its record still in place.
class SubtableChooser {
 public:
  explicit SubtableChooser(KJFontDict& font) : font_(font), records_(AvailableSubtables(font)) {}

  std::optional<CmapChoice> Choose(const KJEncoding& encoding) {
    // The character set of an Arabic or Hebrew font overrules the encoding. Hebrew alone tries the
    // Macintosh Roman subtable first; if the Windows try fails as well, the answer is empty and
    // the encoding isn't consulted.
    if (const int charSet = GetBidiCharSet(font_)) {
      return Chosen((charSet == charset::kHebrew && Try({CmapIds::kMacintosh, KJScriptRoman})) ||
                    Try({CmapIds::kWindows}));
    }
    if (encoding.usesCMap && IsCJKScript(font_.script)) {
      // Only this path sets the second field of the choice; the Macintosh subtable below leaves it
      // at its default. If both fail, the choice goes on by the kind of the encoding.
      if (TryWindowsThenUnicode()) return CmapChoice{*found_, true};
      if (Try({CmapIds::kMacintosh, MacScript()})) return Chosen(true);
    }
    switch (encoding.kind) {
      case EncodingKind::Macintosh:
        return Chosen(TryMacintosh() || TryGeneral());
      case EncodingKind::Custom: {
        const CmapSelection& own = encoding.cmap;
        // A subtable that the encoding itself selects is binding: if the font lacks it, no other
        // is tried.
        if (own.IsSet()) return Chosen(Try({own.platform, own.encodingID, own.language}));
        return Chosen(TryWindowsThenUnicode() || TryMacintosh());
      }
      case EncodingKind::Windows:
        return Chosen(TryWindowsThenUnicode() || TryMacintosh());
      default:
        return Chosen(TryGeneral() || TryMacintosh());
    }
  }

 private:
  // The argument is evaluated before the call, so found_ already holds the record when this reads
  // it.
  std::optional<CmapChoice> Chosen(bool found) const {
    return found ? std::optional(CmapChoice{*found_}) : std::nullopt;
  }
  // A failed try empties found_, so an earlier hit doesn't outlive a later miss.
  bool Try(CmapIds ids) { return (found_ = FindCmapRecord(records_, ids)).has_value(); }

  bool TryWindowsThenUnicode() {
    return Try({CmapIds::kWindows}) || Try({CmapIds::kUnicodePlatform});
  }
  // A symbol subtable is the last resort here.
  bool TryGeneral() {
    // The third try repeats the first one because the Unicode try between them has overwritten
    // found_. A Windows symbol record is thus taken only when the Unicode platform has nothing to
    // offer.
    return (Try({CmapIds::kWindows}) && !found_->Ids().IsSymbol()) ||
           Try({CmapIds::kUnicodePlatform}) || Try({CmapIds::kWindows});
  }
  // The DynaFont "Win" fonts have a Macintosh subtable that doesn't work.
  bool TryMacintosh() {
    // Asking for language 0 accepts only a record of exactly that language, so a subtable without
    // a language of its own wins before the wish is widened.
    return !IsDynaFontWinName(font_) &&
           (Try({CmapIds::kMacintosh, MacScript(), 0}) || Try({CmapIds::kMacintosh, MacScript()}));
  }
  // Greek fonts are looked up under the Roman script; for the others the script number serves
  // directly as the Macintosh encoding ID.
  int32_t MacScript() const { return font_.script == KJScriptGreek ? KJScriptRoman : font_.script; }

  KJFontDict& font_;
  Vector<CmapRecord> records_;
  std::optional<CmapRecord> found_;
};

// ---- CMaps ----

struct DefaultCMaps {
  int32_t codePage;
  // Names stand in order of preference. Places left over are empty, and the first empty one marks
  // the end of the list.
  std::string_view horizontal[5];
  std::string_view vertical[5];
};

// Where the vertical lists name 83pv-RKSJ-H, they repeat the horizontal name, so a CMap found
// through them isn't sure to be vertical.
constexpr DefaultCMaps kDefaultCMaps[] = {
    {codepage::kShiftJIS,
     {"90msp-RKSJ-H", "90ms-RKSJ-H", "90msp-RKSJ-H", "90pv-RKSJ-H", "83pv-RKSJ-H"},
     {"90msp-RKSJ-V", "90ms-RKSJ-V", "90msp-RKSJ-V", "90pv-RKSJ-V", "83pv-RKSJ-H"}},
    {codepage::kBig5, {"ETen-B5-H", "B5pc-H"}, {"ETen-B5-V", "B5pc-V"}},
    {codepage::kGBK, {"GBK-EUC-H", "GBpc-EUC-H"}, {"GBK-EUC-V", "GBpc-EUC-V"}},
    {codepage::kKorean, {"KSCms-UHC-H", "KSCpc-EUC-H"}, {"KSCms-UHC-V", "KSCpc-EUC-V"}},
    {codepage::kMacJapanese,
     {"90pv-RKSJ-H", "83pv-RKSJ-H", "90ms-RKSJ-H", "90msp-RKSJ-H"},
     {"90pv-RKSJ-V", "83pv-RKSJ-H", "90ms-RKSJ-V", "90msp-RKSJ-V"}},
    {codepage::kMacJapanese83pv,
     {"83pv-RKSJ-H", "90ms-RKSJ-H", "90msp-RKSJ-H"},
     {"83pv-RKSJ-H", "90ms-RKSJ-V", "90msp-RKSJ-V"}},
    {codepage::kMacTraditionalChinese, {"B5pc-H", "ETen-B5-H"}, {"B5pc-V", "ETen-B5-V"}},
    {codepage::kMacSimplifiedChinese, {"GBpc-EUC-H", "GBK-EUC-H"}, {"GBpc-EUC-V", "GBK-EUC-V"}},
    {codepage::kMacKorean, {"KSCpc-EUC-H", "KSCms-UHC-H"}, {"KSCpc-EUC-V", "KSCms-UHC-V"}},
};

// Only CID-keyed CFF fonts have the proportional Latin glyphs that the first Japanese CMap uses.
Names NamesOfCodePage(int32_t codePage, bool vertical, bool hasProportionalLatin) {
  // A code page without a row gets an empty list, which callers can loop over like any other. The
  // names returned point into the constant table and stay valid.
  const auto* row = std::ranges::find(kDefaultCMaps, codePage, &DefaultCMaps::codePage);
  if (row == std::end(kDefaultCMaps)) return {};
  const Names names = vertical ? row->vertical : row->horizontal;
  // The first Shift-JIS name stands again in third place. Without proportional Latin the list
  // therefore starts at 90ms-RKSJ, and 90msp-RKSJ is still reached, but after it.
  const bool skipFirst = codePage == codepage::kShiftJIS && !hasProportionalLatin;
  // A row that uses all five places has no empty name; the search then stops at the end of the
  // array, which is the right end of the list too.
  return {names.begin() + skipFirst, std::ranges::find(names, std::string_view())};
}

bool HasProportionalLatin(const KJFontDict& font) {
  // A rearranged font is judged by its first component, and a null component counts as having no
  // such glyphs. Without components the font is judged by itself and fails the CID test.
  const bool isRearranged =
      font.technology() == Technology::Rearranged && !font.componentFonts.empty();
  const KJFontDict* first = isRearranged ? font.componentFonts[0] : &font;
  return first && first->technology() == Technology::CID && first->fontRecord.isCFF;
}

bool ServesFont(const CMapObj* cmap, KJFontDict& font) {
  // CIDs have a meaning only within a character collection, so a CID font accepts just the CMaps
  // of its own ordering or an identity CMap. Other technologies accept whatever CMap was found.
  return cmap && (font.technology() != Technology::CID ||
                  CMapServesOrdering(*cmap, font.GetAtom(key::ordering)));
}

template <typename Accept>
CMapObj* FirstCMap(const KJFontContext* context, Names names, Accept accept) {
  // The order of the names is the order of preference. `accept` is called only for a CMap that
  // exists, so it needs no null test.
  for (std::string_view name : names) {
    CMapObj* cmap = FindCMapObj(name, context);
    if (cmap && accept(cmap)) return cmap;
  }
  return nullptr;
}

template <typename Accept>
CMapObj* FirstListedCMap(KJFontDict& font, Accept accept) {
  const Ref<AtomArrayObj> listed = font.Get<AtomArrayObj>(key::availableCMaps);
  if (!listed) return nullptr;
  // Here the font's own list sets the order. Listed names for which no CMap is found are passed
  // over.
  for (Atom name : listed->items) {
    CMapObj* cmap = FindCMapObj(name, font.context);
    if (cmap && accept(cmap)) return cmap;
  }
  return nullptr;
}

CMapObj* VerticalTwinOf(Atom name, const KJFontContext* context) {
  // "90ms-RKSJ-H" leads to "90ms-RKSJ-V", and "H" to "V". A name with another ending has no twin,
  // which includes names that are already vertical; the caller then falls back on the name itself.
  if (name.view() != "H" && !name.view().ends_with("-H")) return nullptr;
  String twin(name.view());
  twin.back() = 'V';
  return FindCMapObj(std::string_view(twin), context);
}

CMapObj* UnicodeCMapOfScript(int32_t script, UnicodeCMapForm form) {
  const bool vertical = form == UnicodeCMapForm::Vertical;
  switch (script) {
    case KJScriptJapanese:
      // Only Japanese has a separate CMap for reversing, and if that is missing the plain
      // horizontal one takes its place. For the other scripts, ForReversing gives the same CMap as
      // the horizontal form.
      if (form == UnicodeCMapForm::ForReversing) {
        if (CMapObj* cmap = FindCMapObj("UniJISB-UCS2-H")) return cmap;
      }
      return FindCMapObj(vertical ? "UniJIS-UCS2-V" : "UniJIS-UCS2-H");
    case KJScriptTraditionalChinese:
      return FindCMapObj(vertical ? "UniCNS-UCS2-V" : "UniCNS-UCS2-H");
    case KJScriptKorean:
      return FindCMapObj(vertical ? "UniKS-UCS2-V" : "UniKS-UCS2-H");
    case KJScriptSimplifiedChinese:
      return FindCMapObj(vertical ? "UniGB-UCS2-V" : "UniGB-UCS2-H");
    default:
      return nullptr;
  }
}

// ---- Code pages ----

bool NamesItsGlyphs(const KJEncoding& encoding, const KJFontDict& font) {
  // An encoding that neither lists names nor keeps the built-in ones can't select glyphs by name,
  // whatever the font.
  if (encoding.glyphNames.empty() && !encoding.keepsBuiltIn) return false;
  return font.technology() == Technology::Type1 ||
         (font.technology() == Technology::TrueType && encoding.matchesTrueTypeNames);
}

int32_t NominalCodePage(const KJEncoding& encoding, const KJFontDict* font, int32_t script) {
  // A code page set in the encoding wins over all that could be derived from its kind.
  if (encoding.codePage != kNoCodePage) return encoding.codePage;
  switch (encoding.kind) {
    case EncodingKind::Custom:
      // This test comes before the CMap name: codes that select glyphs by name belong to no code
      // page. Without a font it can't be made and is skipped.
      if (font && NamesItsGlyphs(encoding, *font)) return codepage::kNone;
      if (encoding.usesCMap && encoding.cmapName) {
        // A CMap whose name isn't known to belong to a code page gives kNone, not the default of
        // the script.
        return CMapNameToCodePage(encoding.cmapName.view()).value_or(codepage::kNone);
      }
      break;
    case EncodingKind::Macintosh:
      return ScriptToCodePage(script, CodePageKind::Macintosh);
    case EncodingKind::Windows:
      break;
    case EncodingKind::UCS2BigEndian:
      return codepage::kUnicode2;
    case EncodingKind::UCS2LittleEndian:
      return codepage::kUnicode2LowFirst;
    case EncodingKind::UTF16BigEndian:
      return codepage::kUnicode;
    case EncodingKind::UTF16LittleEndian:
      return codepage::kUnicodeLowFirst;
  }
  // Windows encodings arrive here, and so do custom ones that have neither names for this font nor
  // a CMap.
  return ScriptToCodePage(script, CodePageKind::Windows);
}

}  // namespace

bool IsPredefinedEncoding(const KJEncoding& encoding, int32_t number) {
  // The stamps are compared, not the contents.
  return encoding.stamp == GetPredefinedEncoding(number)->stamp;
}

bool IsIdentityEncoding(const KJEncoding& encoding) {
  // The name alone isn't enough: an encoding that carries an identity name but doesn't use a CMap
  // answers false.
  return encoding.usesCMap &&
         (encoding.cmapName == atom::kIdentityH || encoding.cmapName == atom::kIdentityV);
}

int32_t GetEncodingCodePage(const KJEncoding& encoding, KJFontDict* font, int32_t script) {
  // When there is a font, its script replaces the `script` argument, which counts only without
  // one.
  const int32_t codePage = NominalCodePage(encoding, font, font ? font->script : script);
  // The various symbol code pages are merged into one value here, before any question about the
  // font.
  if (IsSymbolCodePage(codePage)) {
    return codepage::kSymbolFont;
  }
  if (!font) return codePage;
  // A font that lacks the 83pv code page counts as having no flags, so it keeps kMacJapanese. Only
  // the platform flag turns the answer into the 83pv variant.
  if (codePage == codepage::kMacJapanese &&
      (HasCodePage(*font, codepage::kMacJapanese83pv).value_or(0) & kCodePageIsPlatform)) {
    return codepage::kMacJapanese83pv;
  }
  // The family is asked only for a Roman font that doesn't claim the Western code page. If it is
  // neither a symbol nor a dingbats family, the nominal code page stands.
  if ((codePage == codepage::kWestern || codePage == codepage::kMacRoman) &&
      font->script == KJScriptRoman && !HasCodePage(*font, codepage::kWestern)) {
    if (IsSymbolFamily(*font)) return codepage::kSymbolFont;
    if (IsDingbatsFamily(*font)) return codepage::kDingbatsFont;
  }
  return codePage;
}

int GetBidiCharSet(KJFontDict& font) {
  if (font.script != KJScriptArabic && font.script != KJScriptHebrew) return 0;
  // The shift binds tighter than the mask, so this takes the second-lowest byte: 0xB100 gives
  // 0xB1. A missing entry gives 0.
  const int charSet = font.GetInt(key::kj_OS2fsSelection).value_or(0) >> 8 & 0xFF;
  // The test accepts the whole run of values from kHebrew to kArabicTraditional. Callers use 0 as
  // false, so anything outside the run must become 0.
  return charSet >= charset::kHebrew && charSet <= charset::kArabicTraditional ? charSet : 0;
}

// A record in exactly the wanted language is returned at once; otherwise the best acceptable
// record seen on the way is the answer. The wish may leave encoding and language open, but not the
// platform.
std::optional<CmapRecord> FindCmapRecord(std::span<const CmapRecord> records, CmapIds wanted) {
  // Fonts often have a small subtable of a legacy code page beside the one that holds everything.
  const auto rank = [](CmapIds ids) { return ids.IsUnicode() ? 2 : ids.IsSymbol() ? 1 : 0; };
  // One short Unicode record on any platform is enough to make this false, even if it isn't on the
  // wanted platform.
  const bool needsLong = std::ranges::none_of(records, [](const CmapRecord& record) {
    return !record.IsLong() && record.Ids().IsUnicode();
  });
  std::optional<CmapRecord> fallback;
  for (const CmapRecord& record : records) {
    // Long records are passed over, except that a long Unicode record is let in when the font has
    // no short Unicode one.
    if (record.IsLong() && !(needsLong && record.IsLongUnicode())) continue;
    if (record.platform != wanted.platform) continue;
    if (wanted.encoding != kAny && record.encoding != wanted.encoding) continue;
    if (record.language == wanted.language) return record;
    // When a particular language is wanted, a record with language 0 may stand in for it, but only
    // if the wish names the encoding too.
    const bool isUsable =
        wanted.language == kAny || (record.language == 0 && wanted.encoding != kAny);
    // With an open encoding, a symbol record (1) gives way to a later Unicode one (2), and a
    // legacy record (0) after that changes nothing. Among equals the last one wins, because of the
    // >=.
    if (isUsable && (!fallback || rank(record.Ids()) >= rank(fallback->Ids()))) fallback = record;
  }
  return fallback;
}

std::optional<CmapChoice> ChooseCmapSubtable(KJFontDict& font, const KJEncoding& encoding) {
  return SubtableChooser(font).Choose(encoding);
}

namespace {

// Calls `read` with the font's 'cmap' table. Answers an empty result for a font that is no sfnt, or
// can't be opened.
template <typename Read>
auto ReadCmapTable(KJFontDict& font, Read read) -> decltype(read(platform::ByteView())) {
  // The reference is held until `read` has returned, so the font data stays open while the table
  // is being read.
  const Ref<FontData> file = font.fontRecord.isSfnt ? OpenFontData(font.fontRecord) : nullptr;
  if (!file) return {};
  const Sfnt sfnt(platform::ByteView(file->Bytes()), font.fontRecord.offset);
  return read(sfnt.Table("cmap"_tag));
}

}  // namespace

std::unique_ptr<CmapSubtable> CopyCmapSubtable(KJFontDict& font, CmapIds ids) {
  // The call inside the lambda goes to the overload that takes the bytes of a table, not back to
  // this function.
  return ReadCmapTable(font,
                       [&](platform::ByteView table) { return CopyCmapSubtable(table, ids); });
}

SupplementaryCharacters SupplementaryCharactersOf(KJFontDict& font) {
  return ReadCmapTable(font,
                       [](platform::ByteView table) { return SupplementaryCharacters(table); });
}

namespace {

std::unique_ptr<CmapSubtable> CopySubtableCalledUnicode(KJFontDict& font) {
  const Vector<CmapRecord> records = AvailableSubtables(font);
  // The Windows BMP subtable comes first, then whatever the Unicode platform has, and the full
  // Windows repertoire last.
  std::optional<CmapRecord> record =
      FindCmapRecord(records, {CmapIds::kWindows, CmapIds::kUnicodeBMP});
  if (!record) record = FindCmapRecord(records, {CmapIds::kUnicodePlatform});
  if (!record) record = FindCmapRecord(records, {CmapIds::kWindows, CmapIds::kUnicodeFull});
  // The copy is made with the IDs of the record found, not the wanted ones, since the wish for the
  // Unicode platform leaves the encoding open.
  return record ? CopyCmapSubtable(font, record->Ids()) : nullptr;
}

// The Unicode subtable of some OpenType symbol fonts has the codes of the Type 1 fonts from which
// they were converted: there "a" is an alpha, or a star.
bool HasSymbolsAsLetters(KJFontDict& font, const CmapSubtable& subtable) {
  // Without a glyph for "a" there is nothing to judge by, and the subtable counts as an ordinary
  // one.
  if (font.technology() != Technology::Type1 || !subtable.GlyphOf('a')) return false;
  if (IsDingbatsFamily(font)) return true;
  const Ref<AtomArrayObj> names = font.Get<AtomArrayObj>(key::charstringnames);
  const uint16_t glyph = subtable.GlyphOf('a');
  // The glyph number indexes the list of charstring names, so it must be checked against the
  // length. A font without that list counts as having real letters.
  return names && glyph < names->items.size() && names->items[glyph].view() == "alpha";
}

}  // namespace

std::unique_ptr<CmapSubtable> CopyUnicodeSubtable(KJFontDict& font) {
  // This and CopySubtableOfSymbols split the same subtable between them: if the font has one,
  // exactly one of the two returns it. A change to the test in one must be made in the other.
  std::unique_ptr<CmapSubtable> subtable = CopySubtableCalledUnicode(font);
  return subtable && HasSymbolsAsLetters(font, *subtable) ? nullptr : std::move(subtable);
}

std::unique_ptr<CmapSubtable> CopySubtableOfSymbols(KJFontDict& font) {
  std::unique_ptr<CmapSubtable> subtable = CopySubtableCalledUnicode(font);
  return subtable && HasSymbolsAsLetters(font, *subtable) ? std::move(subtable) : nullptr;
}

std::unique_ptr<CmapSubtable> CopyCodePageSubtable(KJFontDict& font, int32_t codePage) {
  // Single-byte Windows code pages have no subtable of their own.
  const CmapIds ids = CodePageToCmapIds(codePage);
  // An open encoding would match some other subtable of the platform, so it means that there is
  // none for this code page.
  return ids.encoding == kAny ? nullptr : CopyCmapSubtable(font, ids);
}

std::unique_ptr<CmapSubtable> CopyMacintoshCJKSubtable(KJFontDict& font) {
  // For Japanese CFF fonts the CMaps give better results.
  const bool isJapaneseCFF = font.fontRecord.isCFF && font.script == KJScriptJapanese;
  if (!IsCJKScript(font.script) || isJapaneseCFF || IsDynaFontWinName(font)) return nullptr;
  return CopyCmapSubtable(font, {CmapIds::kMacintosh, font.script});
}

uint8_t FindSymbolArea(const CmapSubtable& subtable) {
  // The code of "a" is looked up as 0xF061, 0xF161, 0xF261 and last 0x0061; the first that has a
  // glyph decides the high byte. If none has, the answer is 0xF0.
  for (uint8_t high : {0xF0, 0xF1, 0xF2, 0x00}) {
    if (subtable.GlyphOf(high << 8 | 'a')) return high;
  }
  return 0xF0;
}

Names DefaultCMapNames(KJFontDict& font, bool vertical) {
  return NamesOfCodePage(ScriptToCodePage(font.script, CodePageKind::Windows), vertical,
                         HasProportionalLatin(font));
}

bool IsCMapAvailableForFont(KJFontDict& font, const CMapObj* cmap) {
  if (!cmap) return false;
  const Ref<AtomArrayObj> listed = font.Get<AtomArrayObj>(key::availableCMaps);
  // No list at all means that the font sets no limits, whereas an empty list admits no CMap.
  return !listed || std::ranges::count(listed->items, cmap->Name());
}

CMapObj* FindCMapByName(KJFontDict& font, Atom name, bool vertical, bool anyTechnology) {
  const bool isRearranged = font.technology() == Technology::Rearranged;
  // Fonts without CIDs get no CMap unless the caller lifts this limit, as GetCMapForEncoding does.
  if (!anyTechnology && !isRearranged && font.technology() != Technology::CID) return nullptr;
  // A rearranged font can supply the missing name from the first encoding of its program. If that
  // has none either, the search goes on without a name.
  if (!name && isRearranged) {
    const Ref<RearrangedCodes> program = font.Get<RearrangedCodes>(key::kj_rearrangedprogram);
    if (program && program->FirstEncoding()) name = program->FirstEncoding()->cmapName;
  }
  if (!name) {
    CMapObj* cmap = FirstCMap(font.context, DefaultCMapNames(font, vertical),
                              [&](CMapObj* candidate) { return ServesFont(candidate, font); });
    // The last resort is the first listed CMap that exists, without a test of its ordering or its
    // direction.
    return cmap ? cmap : FirstListedCMap(font, [](CMapObj*) { return true; });
  }
  // The vertical twin is tried first. If it is missing or the font doesn't list it, the named CMap
  // itself is taken, so a request for vertical text can end with a horizontal CMap.
  for (CMapObj* cmap :
       {vertical ? VerticalTwinOf(name, font.context) : nullptr, FindCMapObj(name, font.context)}) {
    if (IsCMapAvailableForFont(font, cmap)) return cmap;
  }
  return nullptr;
}

CMapObj* FindCMapForCodePage(KJFontDict& font, int32_t codePage, bool vertical, bool strict) {
  CMapObj* cmap =
      FirstCMap(font.context, NamesOfCodePage(codePage, vertical, HasProportionalLatin(font)),
                [&](CMapObj* candidate) { return IsCMapAvailableForFont(font, candidate); });
  // A strict caller gets null rather than a CMap of another code page. The others get the first
  // listed CMap of the right direction, whatever its code page.
  if (cmap || strict) return cmap;
  return FirstListedCMap(font, [&](CMapObj* listed) { return listed->IsVertical() == vertical; });
}

CMapObj* GetCMapForEncoding(KJFontDict& font, const KJEncoding& encoding, int32_t codePage,
                            bool vertical) {
  // The sources are asked by rank: name, code page, Unicode, the font's own. The first that
  // applies gives the final answer, so a named CMap that isn't found yields null and not a
  // substitute.
  if (encoding.cmapName) return FindCMapByName(font, encoding.cmapName, vertical, true);
  if (codePage != codepage::kNone) return FindCMapForCodePage(font, codePage, vertical, false);
  if (IsUnicodeText(encoding)) {
    return FindUnicodeCMap(font,
                           vertical ? UnicodeCMapForm::Vertical : UnicodeCMapForm::Horizontal);
  }
  return FindOwnCMap(font, vertical);
}

bool HasCIDs(const KJFontDict& font) {
  return font.technology() == Technology::CID || font.technology() == Technology::Rearranged;
}

bool IsCMapText(const KJEncoding& encoding, const KJFontDict& font) {
  // A font with CIDs needs only the name; for other fonts the encoding must also say that it uses
  // the CMap.
  return encoding.cmapName && (encoding.usesCMap || HasCIDs(font));
}

CMapObj* FindCMapOfText(KJFontDict& font, const KJEncoding& encoding, bool vertical) {
  int32_t codePage = GetEncodingCodePage(encoding, &font);
  // The usual Windows code page of the script is treated as no code page at all, so that such text
  // goes on to the Unicode or the font's own CMap below.
  if (codePage == ScriptToCodePage(font.script, CodePageKind::Windows)) codePage = codepage::kNone;
  if (!encoding.cmapName && codePage != codepage::kNone) {
    // Any other code page is strict, since a CMap for different codes would misread the text.
    return FindCMapForCodePage(font, codePage, vertical, /*strict=*/true);
  }
  CMapObj* cmap = GetCMapForEncoding(font, encoding, codePage, vertical);
  // An identity CMap takes codes as CIDs and says nothing about characters, so it counts only if
  // the encoding asks for it by name.
  return cmap && cmap->IsIdentity() && !encoding.cmapName ? nullptr : cmap;
}

CMapObj* FindDefaultCMap(int32_t codePage) {
  // Without a font there is no proof of proportional Latin, so Shift-JIS gives 90ms-RKSJ-H before
  // 90msp-RKSJ-H.
  return FirstCMap(nullptr, NamesOfCodePage(codePage, false, false), [](CMapObj*) { return true; });
}

CMapObj* FindUnicodeCMap(KJFontDict& font, UnicodeCMapForm form) {
  CMapObj* cmap = UnicodeCMapOfScript(font.script, form);
  // The null test lies in ServesFont, so a script without a Unicode CMap gives null here as well.
  return ServesFont(cmap, font) ? cmap : nullptr;
}

CMapObj* FindUTF16CMap(KJFontDict& font) {
  static constexpr std::pair<int32_t, std::string_view> kNames[] = {
      {KJScriptJapanese, "UniJIS-UTF16-H"},
      {KJScriptTraditionalChinese, "UniCNS-UTF16-H"},
      {KJScriptKorean, "UniKS-UTF16-H"},
      {KJScriptSimplifiedChinese, "UniGB-UTF16-H"}};
  for (const auto& [script, name] : kNames) {
    if (script != font.script) continue;
    CMapObj* cmap = FindCMapObj(name);
    // Each script stands once in the table, so its first match settles the answer, even when that
    // is null.
    return ServesFont(cmap, font) ? cmap : nullptr;
  }
  return nullptr;
}

CMapObj* FindUnicodeCMapOfCollection(const CMapObj& cmap) {
  const std::string_view ordering = cmap.Ordering().view();
  // This collection is recognised by its ordering or by the CMap's name, before the ordering is
  // turned into a script.
  if (ordering == "Japan2" || cmap.Name().view().starts_with("Hojo-")) {
    return FindCMapObj("UniHojo-UCS2-H");
  }
  return UnicodeCMapOfScript(ScriptOfOrdering(ordering), UnicodeCMapForm::ForReversing);
}

Code CharacterOfCID(Atom ordering, uint16_t cid) {
  String name("Adobe-");
  name.append(ordering.view()).append("-UCS2");
  // For the ordering Japan1 the name is "Adobe-Japan1-UCS2". That CMap runs from CIDs to
  // characters, so the CID is looked up as if it were a two-byte code.
  CMapObj* list = FindCMapObj(std::string_view(name));
  const auto value = list ? list->MapTwoByte(cid) : std::nullopt;
  // Only a two-byte value is a single UCS-2 character. A missing CMap, an unmapped CID or a longer
  // value gives the empty code.
  return value && value->codeLength == 2 ? Code::TwoBytes(value->number) : Code();
}

}  // namespace kerjet
