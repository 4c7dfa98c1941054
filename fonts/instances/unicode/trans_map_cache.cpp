// Mapping files have one mapping a line, in hexadecimal; '#' begins a comment.
//
//   code page       0x85AB  0xF862+0x0058+0x0049    the code, then its Unicode values; a code of
//                                                   three or four digits has two bytes
//   symbol layout   0394  44                        the Unicode value, then the code
//   CORPCHAR.TXT    0xF8A0  # deprecated, use 0x3001+0xF87E # Jpn-0xEB41
#include "trans_map_cache.h"

#include <algorithm>
#include <array>
#include <utility>

#include "code_pages.h"
#include "file_parser.h"
#include "unicode_library.h"

namespace kerjet {
namespace {

using namespace codepage;
using enum DataFolderKind;

constexpr int kPurgeWeight = 10;

constexpr char16_t kYenSign = 0x00A5;
constexpr char16_t kOmega = 0x03A9;
constexpr char16_t kOhmSign = 0x2126;

struct MappingFile {
  int32_t codePage;
  DataFile file;
};

// A page's position in this table is also its position in `caches`.
constexpr MappingFile kMappingFiles[] = {
    {kMacRoman, {Mac, "ROMAN.TXT"}},
    {kMacJapanese, {Mac, "JAPANESE.TXT"}},
    {kMacSimplifiedChinese, {Mac, "CHINSIMP.TXT"}},
    {kMacKorean, {Mac, "KOREAN.TXT"}},
    {kMacTraditionalChinese, {Mac, "CHINTRAD.TXT"}},
    {kMacIcelandic, {Mac, "ICELAND.TXT"}},
    {kMacCentralEuropean, {Mac, "CENTEURO.TXT"}},
    {kMacCroatian, {Mac, "CROATIAN.TXT"}},
    {kMacRomanian, {Mac, "ROMANIAN.TXT"}},
    {kMacCyrillic, {Mac, "CYRILLIC.TXT"}},
    {kMacUkrainian, {Mac, "UKRAINE.TXT"}},
    {kMacGreek, {Mac, "GREEK.TXT"}},
    {kMacTurkish, {Mac, "TURKISH.TXT"}},
    {kMacHebrew, {Mac, "HEBREW.TXT"}},
    {kMacArabic, {Mac, "ARABIC.TXT"}},
    {kMacThai, {Mac, "THAI.TXT"}},
    {kMacFarsi, {Mac, "FARSI.TXT"}},
    {kMacJapanese83pv, {Quennel, "Japanese83pv.txt"}},
    {kMacSymbol, {Mac, "SYMBOL.TXT"}},
    {kDingbatsFont, {Quennel, "zdingbat.txt"}},
    {kSymbolFont, {Quennel, "symbol.txt"}},
    {kThai, {Win, "CP874.TXT"}},
    {kShiftJIS, {Win, "CP932.TXT"}},
    {kGBK, {Win, "CP936.TXT"}},
    {kKorean, {Win, "CP949.TXT"}},
    {kBig5, {Win, "CP950.TXT"}},
    {kCentralEuropean, {Win, "CP1250.TXT"}},
    {kCyrillic, {Win, "CP1251.TXT"}},
    {kWestern, {Win, "CP1252.TXT"}},
    {kGreek, {Win, "CP1253.TXT"}},
    {kTurkish, {Win, "CP1254.TXT"}},
    {kHebrew, {Win, "CP1255.TXT"}},
    {kArabic, {Win, "CP1256.TXT"}},
    {kBaltic, {Win, "CP1257.TXT"}},
    {kVietnamese, {Win, "CP1258.TXT"}},
};

// One cache for each mapping file, and the last for Unicode2.
constinit EngineLocal<std::array<std::unique_ptr<TransMapCache>, std::size(kMappingFiles) + 1>>
    caches;
// While this is null, Unicode2 gets no additional mappings.
Unicode2Filler fillUnicode2 = nullptr;

// Gives the size of the table for a page that isn't listed. In `caches` that is the place of
// Unicode2, so a caller has to tell Unicode2 from an unknown page.
size_t IndexOf(int32_t codePage) {
  return std::ranges::find(kMappingFiles, codePage, &MappingFile::codePage) - kMappingFiles;
}

// The length is kept by first byte alone. Should two codes with the same first byte differ in
// length, the one added last decides.
void AddMapping(TransMap& map, Units units, Code code) {
  map.Add(units, code);
  map.SetCodeLength(code.First(), code.Length());
}

// The span points at the parameter, which is enough because Add stores a single unit by value.
void AddMapping(TransMap& map, char16_t unit, Code code) { AddMapping(map, {&unit, 1}, code); }

void ReadCodePageFile(FileParser& file, TransMap& map) {
  TransMap::UnitBuffer units;
  while (const Code code = file.NextCodeLine()) {
    size_t count = 0;
    while (const Code unit = file.ReadHex()) {
      units[count++] = unit.Value();
      // The test for a full buffer comes before the next value is read. A sequence of more than
      // 128 units is cut to its first 128.
      if (count == units.size() || !file.SkipSeparator('+')) break;
    }
    // A line with a code but no value adds nothing, so that code stays unmapped.
    if (count > 0) AddMapping(map, {units.data(), count}, code);
  }
}

void ReadSymbolLayoutFile(FileParser& file, TransMap& map) {
  // In a symbol font these Greek letters are signs first.
  static constexpr CodePair kSignOfLetter[] = {
      {0x0394, 0x2206}, {0x03BC, 0x00B5}, {kOmega, kOhmSign}};
  while (const Code unit = file.NextCodeLine()) {
    const Code code = file.ReadHex();
    if (code.Length() != 1) continue;
    // The sign goes in before the letter, as the first mapping of a code stays. With the line
    // "0394 44", code 0x44 turns into U+2206, while both U+2206 and U+0394 turn into 0x44.
    if (const char16_t sign = Replacement(kSignOfLetter, unit.Value())) AddMapping(map, sign, code);
    AddMapping(map, unit.Value(), code);
  }
}

// Takes the lines that name a code after `marker`. The data stands behind a '#' in the middle of
// the line, so the parser may treat '#' as a comment at the start of a line only.
void ReadDeprecatedMappings(std::string_view marker, TransMap& map) {
  FileParser file(kCorporateCharactersFile, FileParser::Comments::AtLineStart);
  if (!file.IsOpen()) {
    throw KJUException("failed to parse Apple corpchar file for deprecated mapping");
  }
  while (const Code unit = file.NextCodeLine()) {
    // Each search goes on from where the last one ended. In "0xF8A0  # deprecated, use
    // 0x3001+0xF87E # Jpn-0xEB41" the marker "Jpn-" leaves the parser at 0xEB41, and U+F8A0 is
    // mapped to that code. The marker "F87E # Jpn-" also demands that the sequence ends in F87E.
    if (!file.FindText("# deprecated,") || !file.FindText("+0x") || !file.FindText(marker))
      continue;
    if (const Code code = file.ReadHex()) AddMapping(map, unit.Value(), code);
  }
}

// For code pages in which the code of omega doubles as the ohm sign.
void AddOhmSign(TransMap& map) {
  constexpr Code kOmegaCode = Code::OneByte(0xBD);
  TransMap::UnitBuffer buffer;
  const Units units = map.ToUnicode(kOmegaCode, false, buffer);
  // The code already has omega, which stays its Unicode value. Only the way back is new: U+2126
  // now gives 0xBD as well.
  if (!units.empty() && units[0] == kOmega) AddMapping(map, kOhmSign, kOmegaCode);
}

void LoadCodePage(int32_t codePage, TransMapCache::Maps& maps) {
  TransMap& map = maps.primary;
  const bool isMacJapanese = codePage == kMacJapanese || codePage == kMacJapanese83pv;
  // These assignments replace the whole map, so they must come before the first mapping is added.
  if (codePage == kShiftJIS) map = TransMap::SJISGaiji(0xF9FC);
  if (isMacJapanese) map = TransMap::SJISGaiji(0xFCFC);

  // Only the Windows files list the control codes.
  if (codePage < 0) {
    // They are added ahead of the file, so a line of the file can't change their Unicode values.
    for (char16_t control = 0; control < 0x20; ++control) {
      AddMapping(map, control, Code::OneByte(control));
    }
    AddMapping(map, 0x7F, Code::OneByte(0x7F));
  }

  // The index is in range because GetTransMapCache makes no cache for an unlisted page other than
  // Unicode2, and Use doesn't send Unicode2 here.
  FileParser file(kMappingFiles[IndexOf(codePage)].file, FileParser::Comments::Anywhere);
  if (!file.IsOpen()) throw KJUException("failed to parse transmap file");
  if (codePage == kSymbolFont || codePage == kDingbatsFont) {
    ReadSymbolLayoutFile(file, map);
  } else {
    ReadCodePageFile(file, map);
  }

  // Added after the file, so that a backslash listed there remains the value of 0x5C and the yen
  // sign gains only the way from Unicode.
  if (codePage == kShiftJIS) AddMapping(map, kYenSign, Code::OneByte('\\'));
  // This reads what the file gave for 0xBD, so it has to follow the parsing.
  if (codePage < 0 && CodePageToScript(codePage) == KJScriptRoman) AddOhmSign(map);
  if (isMacJapanese) {
    ReadDeprecatedMappings(codePage == kMacJapanese ? "Jpn-" : "F87E # Jpn-", maps.deprecated);
  }
}

}  // namespace

void SetUnicode2Filler(Unicode2Filler filler) { fillUnicode2 = filler; }

TransMapCache::TransMapCache(int32_t codePage)
    : KJCacheBlock(OnPurge::Keep, kPurgeWeight), codePage_(codePage) {}

// The maps are built apart and moved into `maps_` when complete. Running out of memory thus leaves
// the cache empty but valid, and the next call tries again, whereas a KJUException closes it for
// good.
const TransMapCache::Maps& TransMapCache::Use() {
  if (!valid_) {
    throw KJUException(codePage_ == kUnicode2 ? "transmapUni2 is invalid" : "transmap is invalid");
  }
  if (!maps_) {
    auto maps = std::make_unique<Maps>();
    try {
      if (codePage_ != kUnicode2) {
        LoadCodePage(codePage_, *maps);
      } else {
        maps->primary = TransMap::Unicode2();
        if (fillUnicode2) fillUnicode2(maps->primary, maps->deprecated);
      }
    } catch (const KJUException&) {
      valid_ = false;
      throw;
    }
    maps_ = std::move(maps);
  }
  Touch();
  return *maps_;
}

// True when there were maps to free. `valid_` is untouched, so a cache whose file was missing
// stays closed.
bool TransMapCache::Purge() { return std::exchange(maps_, nullptr) != nullptr; }

Locked<TransMapCache> GetTransMapCache(int32_t codePage) {
  const size_t index = IndexOf(codePage);
  if (index == std::size(kMappingFiles) && codePage != kUnicode2) return {};
  std::unique_ptr<TransMapCache>& cache = (*caches)[index];
  // This reads no file yet; a missing one shows at the first Use.
  if (!cache) cache = MakeUnlocked<TransMapCache>(codePage);
  return Locked<TransMapCache>(cache.get());
}

// Caches that were marked invalid go too, so their files get another try afterwards.
void DeleteTransMapCaches() { caches.Reset(); }

}  // namespace kerjet
