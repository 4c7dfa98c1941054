/*
 * Tests the code tables, glyph names, character boundaries and transcoding. Small helpers turn
 * literals into bytes and pack results into values that can be compared. Tests that may load data
 * use the fixture, which shuts the library down after each of them, so that no map or failed cache
 * reaches the next test. Some write their own data files to control exactly what the library
 * reads.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "byte_trie.h"
#include "character_boundaries.h"
#include "character_properties.h"
#include "code_pages.h"
#include "engine_memory.h"
#include "glyph_names.h"
#include "system_code_page.h"
#include "trans_map_cache.h"
#include "transcoder.h"
#include "unicode_library.h"

namespace kerjet {
namespace {

using namespace codepage;
using namespace std::string_literals;
using Offsets = std::vector<int32_t>;

// The result points into `text`, which must outlive it.
CodeBytes BytesOf(const std::string& text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string Utf16(std::u16string_view units, ByteOrder order = ByteOrder::HighFirst) {
  std::string bytes;
  for (char16_t unit : units) {
    const Code code = Code::TwoBytes(unit);
    const Code ordered = order == ByteOrder::HighFirst ? code : code.Swapped();
    bytes += {static_cast<char>(ordered.First()), static_cast<char>(ordered.Last())};
  }
  return bytes;
}

struct Transcoded {
  std::string text;
  Conversion result;
};

// Opens a transcoder for each call and lets go of it on return, so no cache stays locked between
// calls. `room` is the size of the output in bytes.
Transcoded Transcode(int32_t from, int32_t to, const std::string& text, uint32_t flags = 0,
                     size_t room = 64) {
  Transcoder transcoder;
  const Status status = GetTranscoder(from, to, transcoder);
  // A failed set-up is reported as the status of the conversion, so tests check both kinds of
  // failure in the same way.
  if (status != Status::Ok) return {"", {status}};
  std::vector<uint8_t> output(room);
  const Conversion result = transcoder.Transcode(BytesOf(text), output, flags);
  return {std::string(output.begin(), output.begin() + result.written), result};
}

Offsets Cut(int32_t codePage, const std::string& text, ClusterAnalysis analysis,
            bool firstOnly = false) {
  // Room for 32 offsets is more than the texts here need. The count includes the end of the text,
  // so three characters give four offsets.
  Offsets offsets(32);
  offsets.resize(
      FindCharacterBoundaries(codePage, BytesOf(text), analysis, firstOnly, offsets).count);
  return offsets;
}

class UnicodeLibrary : public testing::Test {
 protected:
  ~UnicodeLibrary() override {
    // The maps go first, then the files. This also resets the data folder for the next test.
    TerminateUnicodeLibrary();
    std::filesystem::remove_all(folder_);
  }

  // Makes the library read from a folder of the test's own, which gets this file.
  void WriteDataFile(const std::string& name, const std::string& text) {
    std::filesystem::create_directories((folder_ / name).parent_path());
    std::ofstream(folder_ / name) << text;
    // This sets the folder but doesn't drop maps already loaded, nor does it reopen a cache that
    // has failed.
    InitUnicodeLibrary(folder_.c_str());
  }

 private:
  // The process number keeps test runs at the same time out of each other's folders.
  std::filesystem::path folder_ =
      std::filesystem::temp_directory_path() / ("unicode_test." + std::to_string(getpid()));
};

TEST(ByteTrie, AOneByteKeyAnswersForLongerKeys) {
  ByteTrie<uint16_t> trie(0xFFFF);
  EXPECT_EQ(trie.Find16(0xD800), 0xFFFF);
  trie.Set(Code::OneByte(0xD8), 602);
  // This changes nothing: the one-byte key 0xD8 already answers for 0xD802, which therefore still
  // gives 602 below. Set16 on the next line does override it for its own key.
  trie.SetIfAbsent(Code::TwoBytes(0xD802), 9);
  trie.Set16(0xD801, 7);
  EXPECT_EQ(trie.Find16(0xD800), 602);
  EXPECT_EQ(trie.Find16(0xD801), 7);
  EXPECT_EQ(trie.Find16(0xD802), 602);

  trie.SetIfAbsent(Code::TwoBytes(0x4142), 5);
  trie.SetIfAbsent(Code::TwoBytes(0x4142), 6);
  // Refused as well, because a longer key begins with 0x41. The one-byte key stays without a
  // value.
  trie.SetIfAbsent(Code::OneByte(0x41), 8);
  EXPECT_EQ(trie.Find16(0x4142), 5);
  EXPECT_EQ(trie.Find(Code::OneByte(0x41)), 0xFFFF);
}

TEST(CodePages, RelateToScriptsAndSubtables) {
  EXPECT_EQ(CodePageToScript(kGBK), KJScriptSimplifiedChinese);
  EXPECT_EQ(CodePageToScript(kWindowsSymbol), KJScriptAny);
  EXPECT_EQ(ScriptToCodePage(KJScriptCyrillic, CodePageKind::Macintosh), kMacCyrillic);
  EXPECT_EQ(GetCodePageKind(kSymbolFont), CodePageKind::None);
  EXPECT_EQ(GetCodePageKind(kTraditionalArabicFontMT), CodePageKind::Windows);
  EXPECT_EQ(CodePageToCmapIds(kBig5).encoding, 4);
  EXPECT_EQ(CodePageToCmapIds(kMacIcelandic).language, 15);
  for (int32_t page : {kShiftJIS, kGBK, kBig5, kKorean, kWindowsSymbol, kMacGreek}) {
    const CmapIds ids = CodePageToCmapIds(page);
    // The way back gets platform and encoding but not the language, so the list holds pages that
    // these two identify.
    EXPECT_EQ(CmapIdsToCodePage(ids.platform, ids.encoding), page);
  }
}

TEST(CodePages, HaveSingleByteTables) {
  // A byte without a character gives 0xE000 plus the byte in this table, but 0xFFFE in
  // Win1252Table.
  EXPECT_EQ((*GetCodePageUnicodeTable(kWestern))[0x81], 0xE081);
  EXPECT_EQ((*GetCodePageUnicodeTable(kWestern))[0x8E], 0x017D);
  EXPECT_EQ(Win1252Table()[0x8D], 0xFFFE);
  EXPECT_EQ(Win1252Table()[0x8E], 0x017D);
  EXPECT_EQ((*GetCodePageUnicodeTable(kMacRoman))[0xF0], 0xE0F0);
  EXPECT_EQ(GetCodePageUnicodeTable(kShiftJIS), nullptr);

  EXPECT_EQ(BidiCodeToUnicode(kHebrew, 0xE0), 0x05D0);
  EXPECT_EQ(BidiCodeToUnicode(kMacFarsi, 0xB0), 0x06F0);
  // 0 means that there is no code: the digits of this page are those from U+06F0, not those from
  // U+0660.
  EXPECT_EQ(UnicodeToBidiCode(kMacFarsi, 0x0660), 0);
  EXPECT_EQ(UnicodeToBidiCode(kArabic, 0xFE91), 0xC8);  // beh at the start of a word
  EXPECT_EQ(UnicodeToBidiCode(kWestern, 'A'), 0);
}

TEST(GlyphNames, GiveUnicodeValues) {
  // The cases with 0 show the limits: hexadecimal digits must be capitals, a suffix after a dot is
  // not accepted, and one style ending is taken off but not two. "zerooldstyle" has a value of its
  // own instead of that of the digit.
  const std::pair<const char*, char16_t> kCases[] = {
      {"A", 0x41},
      {"afii10017", 0x410},
      {"uni20AC", 0x20AC},
      {"uni20ac", 0},
      {"uni20AC.sc", 0},
      {"Delta", 0x2206},
      {"Aoldstyle", 0x41},
      {"Aproportional", 0x41},
      {"Aoldstyleproportional", 0},
      {"f_i", 0},
      {"", 0},
      {"zerooldstyle", 0xF730},
  };
  for (const auto& [name, value] : kCases) EXPECT_EQ(GlyphNameToUnicode(name), value) << name;
  // The second argument counts through the values of a name; 0 comes back when there are no more.
  EXPECT_EQ(GlyphNameToUnicode("Delta", 1), 0x394);
  EXPECT_EQ(GlyphNameToUnicode("Delta", 2), 0);
  EXPECT_EQ(GlyphNameToUnicode("tcommaaccent", 1), 0x21B);
  EXPECT_STREQ(UnicodeToGlyphName(0x394), "Delta");
  EXPECT_STREQ(UnicodeToGlyphName(0xA0), "nobreakspace");
  EXPECT_STREQ(UnicodeToGlyphName(0x410), "afii10017");
  EXPECT_STREQ(UnicodeToGlyphName(' '), "space");
  EXPECT_EQ(UnicodeToGlyphName(0x4E01), nullptr);
}

TEST_F(UnicodeLibrary, FindsClusters) {
  // Offsets are in bytes, two for each unit, and end with the length of the text. A surrogate pair
  // holds together even in the simple analysis, while a lone surrogate doesn't take up the accent
  // after it. U+F860 binds up to three following units, hence 8 bytes and then the "d".
  const struct {
    std::u16string text;
    Offsets full, simple;
  } kCases[] = {
      {u"e\u0301", {0, 4}, {0, 2, 4}},
      {u"\r\n\r", {0, 4, 6}, {0, 2, 4, 6}},
      {u" \u0301", {0, 2, 4}, {0, 2, 4}},
      {u"\U00010000\u0301", {0, 6}, {0, 4, 6}},
      {{0xDC00, 0x301}, {0, 2, 4}, {0, 2, 4}},
      {u"\u1100\u1161\u11A8", {0, 6}, {0, 2, 4, 6}},
      {u"\uAC00\u11A8\u1100", {0, 4, 6}, {0, 2, 4, 6}},
      {u"\uF860abcd", {0, 8, 10}, {0, 8, 10}},
      {u"\uF860ab", {0, 6}, {0, 6}},
      {u"\u3001\uF87Ea", {0, 4, 6}, {0, 4, 6}},
  };
  for (const auto& [text, full, simple] : kCases) {
    SCOPED_TRACE(testing::PrintToString(text));
    EXPECT_EQ(Cut(kUnicode, Utf16(text), ClusterAnalysis::Full), full);
    // The simple analysis runs on swapped text, so that the same cases cover both byte orders.
    const std::string swapped = Utf16(text, ByteOrder::LowFirst);
    EXPECT_EQ(Cut(kUnicodeLowFirst, swapped, ClusterAnalysis::Simple), simple);
    EXPECT_EQ(GetFirstClusterLength(BytesOf(swapped), ByteOrder::LowFirst), simple[1]);
  }
}

TEST_F(UnicodeLibrary, FindsTheCodesOfCodePages) {
  // The last byte is a lead byte with nothing after it and counts as a character of one byte.
  EXPECT_EQ(Cut(kShiftJIS, "a\x82\xA0\x81", ClusterAnalysis::Full), (Offsets{0, 1, 3, 4}));
  EXPECT_EQ(Cut(kWestern, "abc", ClusterAnalysis::Full, true), (Offsets{0, 1}));
  // Two-byte codes leave the fifth byte over, and no boundary is set after it.
  EXPECT_EQ(Cut(kUnicode2, "abcde", ClusterAnalysis::Full), (Offsets{0, 2, 4}));

  int32_t two[2];
  const Boundaries found =
      FindCharacterBoundaries(kWestern, BytesOf("abc"), ClusterAnalysis::Full, false, two);
  EXPECT_EQ(found.status, Status::TooSmall);
  // The count tells how much room is needed, not how much was filled: three characters and the
  // end.
  EXPECT_EQ(found.count, 4u);
}

TEST_F(UnicodeLibrary, PrefersVisibleCharacters) {
  EXPECT_EQ(GetUnicodePreference('-'), 10000);
  EXPECT_EQ(GetUnicodePreference(0xAD), 800);
  EXPECT_EQ(GetUnicodePreference(0x2225), 7701);
  EXPECT_GT(GetUnicodePreference(0x4E00), GetUnicodePreference(0x2F00));
  EXPECT_FALSE(IsVisibleCharacter(0xAD));
  EXPECT_FALSE(IsVisibleCharacter(0x2028));
  EXPECT_TRUE(IsVisibleCharacter(0x301));
}

TEST_F(UnicodeLibrary, Transcodes) {
  // The user-defined codes show the arithmetic. A lead byte has 188 trail bytes, 0x40 to 0xFC
  // without 0x7F. So F0 80 is number 63, U+E03F, and F9 FC is number 9 * 188 + 187 = 1879, U+E757.
  // In the Macintosh Japanese case U+3001 occurs twice: with U+F87E it makes one code, alone
  // another.
  const struct {
    int32_t from, to;
    std::string source, result;
  } kCases[] = {
      {kUnicodeLowFirst, kUnicode, "A\0"s, "\0A"s},
      {kWestern, kUnicodeLowFirst, "\x80", "\xAC\x20"},
      {kWestern, kShiftJIS, "a\xA7", "a\x81\x98"},
      {kShiftJIS, kUnicode, "\xF0\x40\xF0\x80\xF9\xFC", Utf16(u"\uE000\uE03F\uE757")},
      {kUnicode, kShiftJIS, Utf16(u"\uE03F\u00A5"), "\xF0\x80\\"},
      {kMacRoman, kUnicode, "\r\xBD", Utf16(u"\r\u03A9")},
      {kUnicode, kMacRoman, Utf16(u"\u2126"), "\xBD"},
      {kSymbolFont, kUnicode, "D", Utf16(u"\u2206")},
      {kUnicode, kSymbolFont, Utf16(u"\u0394\u2206"), "DD"},
      {kMacJapanese, kUnicode, "\xEB\x41", Utf16(u"\u3001\uF87E")},
      {kUnicode, kMacJapanese, Utf16(u"\u3001\uF87E\u3001"), "\xEB\x41\x81\x41"},
      {kUnicode2LowFirst, kUnicode, "\x40\xE0\x42\x30", Utf16(u"\uE000\u3042")},
      {kUnicode, kUnicode2, Utf16(u"A\uE000"), "\0A\xE0\x40"s},
  };
  for (const auto& [from, to, source, result] : kCases) {
    const Transcoded got = Transcode(from, to, source, kAllowSequences);
    EXPECT_EQ(got.result.status, Status::Ok) << from << " to " << to;
    EXPECT_EQ(got.text, result) << from << " to " << to;
  }
}

// Scripts, mapping files and single-byte tables list the code pages each for themselves.
TEST_F(UnicodeLibrary, HasTheDataOfEveryCodePage) {
  // The loop relies on the code page numbers running without a gap from the first to the last.
  for (int32_t page = kMacRoman; page <= kVietnamese; ++page) {
    const int32_t script = CodePageToScript(page);
    if (page == kMacVietnamese) continue;  // its mapping was never published
    if (const Locked<TransMapCache> map = GetTransMapCache(page)) {
      EXPECT_NO_THROW(map->Use()) << page;
    } else {
      // A page without a mapping file is accepted only if it belongs to no script.
      EXPECT_EQ(script, KJScriptAny) << page;
    }
    if (script != KJScriptAny && IsSingleByteScript(script)) {
      EXPECT_TRUE(GetCodePageUnicodeTable(page)) << page;
    }
  }
}

TEST_F(UnicodeLibrary, ReadsItsMapsAgainOnceTheEnginesMemoryIsGone) {
  for (int start = 0; start < 2; ++start) {
    EXPECT_EQ(Transcode(kWestern, kShiftJIS, "a\xA7").text, "a\x81\x98");
    // The second round must load everything anew instead of using memory that is gone. After the
    // last round, the fixture still shuts the library down in that state.
    TerminateEngineMemory();
  }
}

TEST_F(UnicodeLibrary, ReadsItsMapsOnceDescriptorsAreFree) {
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  // Only the soft limit drops to 0, so no file can be opened; the hard limit stays, as the old
  // value couldn't be restored otherwise.
  const rlimit none = {0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  Transcoder transcoder;
  // Refused rather than NoDecoder: the file exists but can't be opened now. The cache must not be
  // marked invalid, or the transcoding below would fail.
  EXPECT_EQ(GetTranscoder(kWestern, kUnicode, transcoder), Status::Refused);
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_EQ(Transcode(kWestern, kUnicode, "a").text, Utf16(u"a"));
}

TEST_F(UnicodeLibrary, ReportsWhatItCannotTranscode) {
  const std::string text = Utf16(u"\u20AC\u4E00a\u4E00");
  const Transcoded skipping = Transcode(kUnicode, kWestern, text);
  EXPECT_EQ(skipping.text,
            "\x80"
            "a");
  EXPECT_EQ(skipping.result.status, Status::Untranslated);
  // Consumed ends after the last character that was written: the euro, the skipped ideograph and
  // the "a" have two bytes each. The ideograph at the end isn't included.
  EXPECT_EQ(skipping.result.consumed, 6u);
  EXPECT_EQ(Transcode(kUnicode, kWestern, text, kStopAtUnmapped).text, "\x80");

  const Transcoded cramped = Transcode(kUnicode, kShiftJIS, Utf16(u"\u3042a"), 0, 1);
  EXPECT_EQ(cramped.result.status, Status::TooSmall);
  // The first character needs two bytes and the second one. Nothing is written, although the "a"
  // alone would have fitted.
  EXPECT_EQ(cramped.result.needed, 3u);
  EXPECT_EQ(cramped.text, "");

  // 0xF1 leads user-defined codes, but 0x00 is no trail byte.
  EXPECT_EQ(Transcode(kShiftJIS, kUnicode, "\xF1\x00"s).result.status, Status::Untranslated);
  EXPECT_EQ(Transcode(1000, kUnicode, "a").result.status, Status::NoDecoder);
}

TEST_F(UnicodeLibrary, AgreesWithTheSystemOnEveryCodeThatBothKnow) {
  // Character set 0 makes SystemCodePage use the Western page.
  const std::pair<int32_t, int> kPages[] = {{kWestern, 0},
                                            {kShiftJIS, charset::kShiftJIS},
                                            {kGBK, charset::kGB2312},
                                            {kKorean, charset::kHangul},
                                            {kBig5, charset::kBig5}};
  for (const auto& [page, charSet] : kPages) {
    const SystemCodePage system(charSet);
    Transcoder toUnicode, fromUnicode;
    ASSERT_EQ(GetTranscoder(page, kUnicode, toUnicode), Status::Ok);
    ASSERT_EQ(GetTranscoder(kUnicode, page, fromUnicode), Status::Ok);
    int compared = 0, different = 0;
    for (unsigned value = 0; value <= 0xFFFF; ++value) {
      // Values below 0x100 are tried as one-byte codes, the others as two-byte codes.
      const Code code = Code::Shortest(value);
      const Code expected = system.ToUnicode(code);
      const Code unit = toUnicode.TranscodeCharacter(code.Bytes());
      // A code that one side doesn't know is no difference; the sides needn't cover the same
      // codes.
      if (!expected || !unit) continue;
      ++compared;
      different += unit != expected;
      // Big5 has some box-drawing characters twice, and the two prefer different codes.
      if (page == kBig5 && expected.First() == 0x25) continue;
      // The way back is compared with the system's answer, not with `code`, since several codes
      // may share a character and one of them is preferred.
      different +=
          fromUnicode.TranscodeCharacter(unit.Bytes()) != system.FromUnicode(expected.Value());
    }
    // Without a minimum the test would pass if hardly any code had been compared.
    EXPECT_GT(compared, page == kWestern ? 250 : 9000) << page;
    EXPECT_EQ(different, 0) << page;
  }
}

TEST_F(UnicodeLibrary, ReadsLinesOfAnyLengthAndALastLineWithoutEnd) {
  // In turn: a comment of 40000 characters with a CR LF end, a code without a value, a code too
  // long to be one, a sequence written with spaces and without "0x", and a last line with no line
  // end. Code 0x42 must come from the fourth line, not the third, and 0x81 gives nothing.
  WriteDataFile("Mappings/Win/CP1252.TXT", "0x41 0x0041 #" + std::string(40000, 'x') +
                                               "\r\n0x81\n0x12345 0x0042\n42 41 + 30A\n43 20AC");
  EXPECT_EQ(Transcode(kWestern, kUnicode,
                      "AB\x81"
                      "C",
                      kAllowSequences)
                .text,
            Utf16(u"AA\u030A\u20AC"));
}

TEST_F(UnicodeLibrary, UsesDeprecatedMappingsOnRequest) {
  WriteDataFile("Mappings/Mac/JAPANESE.TXT", "0xEB41 0x3001+0xF87E\n");
  WriteDataFile("Mappings/Mac/CORPCHAR.TXT", "0xF8A0 # deprecated, 0x3001+0xF87E # Jpn-0xEB41\n");
  // U+F8A0 lies above the computed user-defined range, which ends at U+E98B for this page, so
  // without the flag it has no code.
  EXPECT_EQ(Transcode(kUnicode, kMacJapanese, Utf16(u"\uF8A0")).text, "");
  EXPECT_EQ(Transcode(kUnicode, kMacJapanese, Utf16(u"\uF8A0"), kAllowDeprecated).text, "\xEB\x41");
}

TEST_F(UnicodeLibrary, WorksWithoutDataFilesAsFarAsItCan) {
  // The file's name means nothing to the library; writing it creates a data folder without any of
  // the files it looks for.
  WriteDataFile("Mappings/Win/other", "");
  // Surrogate pairs are still recognised, but without the character properties the accent is cut
  // off from its letter.
  EXPECT_EQ(Cut(kUnicode, Utf16(u"\U00010000e\u0301"), ClusterAnalysis::Full),
            (Offsets{0, 4, 6, 8}));
  EXPECT_EQ(Transcode(kWestern, kUnicode, "a").result.status, Status::NoDecoder);
  WriteDataFile("Mappings/Win/CP1252.TXT", "0x61 0x0061\n");
  // The new file comes too late, since the failure above has closed the cache for good. As the
  // page is now the target, set-up succeeds and the failure appears in the conversion.
  EXPECT_EQ(Transcode(kUnicode, kWestern, Utf16(u"a")).result.status, Status::Refused);
}

TEST_F(UnicodeLibrary, ReloadsPurgedMaps) {
  EXPECT_EQ(Transcode(kWestern, kUnicode, "a").text, Utf16(u"a"));
  BeginPurgeScan();
  // The helper's transcoder is gone, so the cache is unlocked and its maps can be freed.
  EXPECT_TRUE(PurgeNextCacheBlock());
  EndPurgeScan();
  EXPECT_EQ(Transcode(kWestern, kUnicode, "a").text, Utf16(u"a"));
}

}  // namespace
}  // namespace kerjet
