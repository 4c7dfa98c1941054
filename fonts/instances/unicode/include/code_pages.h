// The engine's vocabulary for character sets: scripts, code pages, the identifiers of sfnt cmap
// subtables, and the fixed tables of single-byte code pages.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "code.h"
#include "kerjet.h"

namespace kerjet {

constexpr bool IsCJKScript(int32_t number) {
  return (number >= KJScriptJapanese && number <= KJScriptKorean) ||
         number == KJScriptSimplifiedChinese;
}
// The scripts whose single-byte Macintosh encodings the engine has tables for.
constexpr bool IsSingleByteScript(int32_t number) {
  return number == KJScriptRoman || (number >= KJScriptArabic && number <= KJScriptCyrillic) ||
         number == KJScriptEastEuropeanRoman;
}
// The script of a CID character collection, known by its ordering ("Japan1"); else KJScriptAny.
int32_t ScriptOfOrdering(std::string_view ordering);

// Windows code pages go by their own numbers; all other encodings have negative ones.
namespace codepage {
constexpr int32_t kNone = -1;
// A new page needs rows in kScriptPages, kMappingFiles, make_data.py and character_map_values.cpp.
constexpr int32_t kThai = 874;
constexpr int32_t kShiftJIS = 932;
constexpr int32_t kGBK = 936;
constexpr int32_t kKorean = 949;
constexpr int32_t kBig5 = 950;
constexpr int32_t kCentralEuropean = 1250;
constexpr int32_t kCyrillic = 1251;
constexpr int32_t kWestern = 1252;
constexpr int32_t kGreek = 1253;
constexpr int32_t kTurkish = 1254;
constexpr int32_t kHebrew = 1255;
constexpr int32_t kArabic = 1256;
constexpr int32_t kBaltic = 1257;
constexpr int32_t kVietnamese = 1258;
constexpr int32_t kWindowsSymbol = 99999;

constexpr int32_t kMacRoman = KJCodePageMacRoman;
constexpr int32_t kMacJapanese = KJCodePageMacJapanese;
constexpr int32_t kMacSimplifiedChinese = KJCodePageMacSimplifiedChinese;
constexpr int32_t kMacKorean = KJCodePageMacKorean;
constexpr int32_t kMacTraditionalChinese = KJCodePageMacTraditionalChinese;
constexpr int32_t kMacIcelandic = KJCodePageMacIcelandic;
constexpr int32_t kMacCentralEuropean = KJCodePageMacCentralEuropean;
constexpr int32_t kMacCroatian = KJCodePageMacCroatian;
constexpr int32_t kMacRomanian = KJCodePageMacRomanian;
constexpr int32_t kMacCyrillic = KJCodePageMacCyrillic;
constexpr int32_t kMacUkrainian = KJCodePageMacUkrainian;
constexpr int32_t kMacGreek = KJCodePageMacGreek;
constexpr int32_t kMacTurkish = KJCodePageMacTurkish;
constexpr int32_t kMacHebrew = KJCodePageMacHebrew;
constexpr int32_t kMacArabic = KJCodePageMacArabic;
constexpr int32_t kMacVietnamese = KJCodePageMacVietnamese;
constexpr int32_t kMacThai = KJCodePageMacThai;
constexpr int32_t kMacFarsi = KJCodePageMacFarsi;
constexpr int32_t kMacJapanese83pv = -9982;
constexpr int32_t kMacSymbol = -999;

// Glyph layouts of Arabic symbol fonts from before Unicode; the vendor "MT" has its own two.
constexpr int32_t kSimplifiedArabicFont = -2;
constexpr int32_t kTraditionalArabicFontMT = -3;
constexpr int32_t kSimplifiedArabicFontMT = -4;
constexpr int32_t kSymbolFont = -5;
// UCS-2 in which private-use values stand for the Macintosh CJK characters that Unicode lacks.
constexpr int32_t kUnicode2 = -6;
constexpr int32_t kUnicode2LowFirst = -7;
constexpr int32_t kUnicode = -8;  // UTF-16, high byte first
constexpr int32_t kUnicodeLowFirst = -9;
constexpr int32_t kDingbatsFont = -10;
}  // namespace codepage

// The codes of a symbol font stand for the private-use values from kSymbolArea on.
constexpr char16_t kSymbolArea = 0xF000;
constexpr bool IsSymbolCodePage(int32_t codePage) {
  return codePage == codepage::kWindowsSymbol || codePage == codepage::kMacSymbol;
}

enum class CodePageKind { None = -1, Macintosh = 1, Windows = 2, Unicode = 3 };

CodePageKind GetCodePageKind(int32_t codePage);
// codepage::kNone for a script without a code page of that kind.
int32_t ScriptToCodePage(int32_t script, CodePageKind kind);
int32_t CodePageToScript(int32_t codePage);
// The code page whose codes a CMap maps, for the nine CMaps that stand for one.
std::optional<int32_t> CMapNameToCodePage(std::string_view name);

// The identifiers of a subtable in an sfnt 'cmap' table. On the Macintosh platform the encoding is
// a script.
struct CmapIds {
  static constexpr int32_t kAny = -1;
  enum Platform : int32_t { kUnicodePlatform = 0, kMacintosh = 1, kWindows = 3 };
  enum WindowsEncoding : int32_t {
    kSymbol,
    kUnicodeBMP,
    kShiftJIS,
    kGBK,
    kBig5,
    kWansung,
    kJohab,
    kUnicodeFull = 10,
  };

  int32_t platform = kAny;
  int32_t encoding = kAny;
  int32_t language = kAny;

  constexpr bool IsWindows(int32_t id) const { return platform == kWindows && encoding == id; }
  constexpr bool IsUnicode() const {
    return platform == kUnicodePlatform || IsWindows(kUnicodeBMP) || IsWindows(kUnicodeFull);
  }
  constexpr bool IsSymbol() const { return IsWindows(kSymbol); }
  constexpr bool IsMacintosh() const { return platform == kMacintosh; }
  constexpr bool IsMacintoshCJK() const { return IsMacintosh() && IsCJKScript(encoding); }
  constexpr bool IsWindowsCJK() const {
    return platform == kWindows && encoding >= kShiftJIS && encoding <= kJohab;
  }
};

CmapIds CodePageToCmapIds(int32_t codePage);
int32_t CmapIdsToCodePage(int32_t platform, int32_t encoding);

// The Unicode value of each code of a single-byte code page; undefined codes have 0xE000 + code.
// Null for other code pages.
using UnicodeTable = std::array<uint16_t, 256>;
const UnicodeTable* GetCodePageUnicodeTable(int32_t codePage);

// The table of code page 1252, but undefined codes have 0xFFFE.
const UnicodeTable& Win1252Table();

// Conversion between Unicode and the codes of the Arabic and Hebrew code pages, and of the Symbol
// font. A letter's contextual forms all have the letter's code. 0 when there is no counterpart.
uint16_t BidiCodeToUnicode(int32_t codePage, uint8_t code);
uint8_t UnicodeToBidiCode(int32_t codePage, uint16_t value);

// Shift-JIS, and its user-defined codes from 0xF040, which lie in Unicode from U+E000.
constexpr bool IsShiftJISLead(uint8_t byte) {
  return (byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xFC);
}
constexpr bool IsShiftJISUserCode(unsigned code) {
  const unsigned trail = code & 0xFF;
  return code >= 0xF040 && code <= 0xFCFC && trail >= 0x40 && trail <= 0xFC && trail != 0x7F;
}
// In the encoding Unicode2, user-defined Shift-JIS codes are lower by this: 0xF040 is 0xE040 there.
constexpr unsigned kUserCodeShift = 0x1000;
constexpr bool IsShiftedUserCode(char16_t value) { return value >> 12 == 0xE; }
constexpr unsigned kShiftJISCodesPerRow = 188;
constexpr uint16_t ShiftJISUserCodeToUnicode(unsigned code) {
  const unsigned trail = code & 0xFF;
  return 0xE000 + ((code >> 8) - 0xF0) * kShiftJISCodesPerRow + trail - 0x40 - (trail > 0x7F);
}
constexpr uint16_t UnicodeToShiftJISUserCode(unsigned value) {
  const unsigned row = (value - 0xE000) / kShiftJISCodesPerRow;
  const unsigned column = (value - 0xE000) % kShiftJISCodesPerRow;
  return 0xF040 + (row << 8) + column + (column > 62);
}

}  // namespace kerjet
