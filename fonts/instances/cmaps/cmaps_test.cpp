/*
 * Checks the mapping of character codes in both directions: range trees, the PostScript text
 * written from them and read back, cmap subtables of fonts, and the reverse maps built from these.
 * Subtables and CMap files are mostly spelled out in the tests, as words or text, so that the
 * expected glyphs can be worked out by hand. Tests of the CMaps fixture work on registered CMap
 * objects instead, which are shared state: the order of adding, purging and hiding them matters
 * within a test, and the fixture clears them afterwards.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "cmap_file.h"
#include "cmap_obj.h"
#include "cmap_subtable.h"
#include "cmap_text.h"
#include "revcmap.h"
#include "supplementary_characters.h"
#include "test_cmaps.h"

namespace kerjet {
namespace {

using platform::ByteView;
using testing::HasSubstr;

constexpr CmapIds kUnicodeIds = {CmapIds::kWindows, CmapIds::kUnicodeBMP, 0};

// Answers -1 where the tree has no value, which keeps a missing code apart from one mapped to 0.
int NumberAt(const RangeTree& tree, uint16_t code) {
  const std::optional<RangeValue> value = tree.Lookup(code);
  return value ? static_cast<int>(value->number) : -1;
}

// The bytes are gone on return, so the subtable must hold copies of its glyphs and no view of the
// input. The length word may be 0 in all these tables, as Read does not use it.
std::unique_ptr<CmapSubtable> Subtable(const std::vector<int>& words, CmapIds ids = kUnicodeIds) {
  const std::vector<uint8_t> bytes = BigEndianWords(words);
  return CmapSubtable::Read(ByteView(bytes), ids);
}

// '-' is glyph 5 and so is the soft hyphen; 'A' to 'C' are glyphs 65535, 0 and 1; U+2126 and, in a
// glyph array, U+03A8 and U+03A9 are glyph 9.
const std::vector<int> kFormat4 = {4,          0,
                                   0,          12,
                                   0,          0,
                                   0,  // header
                                   '-',        'C',
                                   0xAD,       0x3A9,
                                   0x2126,     0xFFFF,
                                   0,  // last codes
                                   '-',        'A',
                                   0xAD,       0x3A8,
                                   0x2126,     0xFFFF,  // first codes
                                   5 - '-',    65535 - 'A',
                                   5 - 0xAD,   1,
                                   9 - 0x2126, 1,  // deltas
                                   0,          0,
                                   0,          6,
                                   0,          0,  // offsets
                                   8,          8};

class CMaps : public testing::Test {
 protected:
  // Without this, CMaps would stay registered for the next test. One that expects a CMap to be
  // unavailable until its base is added would then depend on the order of the tests.
  ~CMaps() override {
    FreeCIDEquivalenceMaps();
    DeleteAllCMaps();
  }

  // Always offers two bytes, even if the code turns out to have one; the length in the result
  // tells how many were taken.
  static MappedCode Map(CMapObj* cmap, unsigned code) {
    return cmap->MapCode(Code::TwoBytes(code).Bytes());
  }
};

TEST(RangeTree, NumbersTheRowsOfARectangleInTurn) {
  RangeTree plain;
  RangeTree flat(RangeTree::Numbering::OneValuePerRange);
  plain.AddRange(0x8140, 0x84FC, {100});
  flat.AddRange(0x8140, 0x84FC, {100});
  // A row from 40 to FC has 189 codes, so the fourth row starts at 100 + 3 x 189 = 667 and its
  // second code has 668.
  EXPECT_EQ(NumberAt(plain, 0x8441), 668);
  EXPECT_EQ(NumberAt(flat, 0x8441), 100);
  // Lies between the first and last code as a number, but its low byte is past the end of the
  // rows.
  EXPECT_EQ(NumberAt(plain, 0x82FD), -1);
  EXPECT_EQ(NumberAt(plain, 0x8540), -1);
}

TEST(RangeTree, LaterRangesCutSplitAndReplaceEarlierOnes) {
  std::mt19937 random(1);
  RangeTree tree;
  // A plain array serves as the model: each round overwrites the same codes in it as in the tree.
  std::vector<int> expected(64, -1);
  for (uint32_t round = 0; round < 200; ++round) {
    const unsigned first = random() % 64;
    const unsigned last = std::min<unsigned>(first + random() % 12, 63);
    // Ranges have at most 12 codes, so steps of 100 keep the numbers of different rounds apart and
    // show which range a wrong value came from.
    tree.AddRange(first, last, {100 * round});
    for (unsigned code = first; code <= last; ++code) expected[code] = 100 * round + code - first;
    for (unsigned code = 0; code < 64; ++code) ASSERT_EQ(NumberAt(tree, code), expected[code]);
  }
}

TEST(CMapText, FillsTheCodeSpaceWithOneByteCodes) {
  RangeTree tree;
  String text;
  WriteCodespace(tree, text);
  EXPECT_EQ(text, "1 begincodespacerange\n<00><ff>\nendcodespacerange\n");
  tree.AddRange(0x8140, 0x81FC, {});
  text.clear();
  WriteCodespace(tree, text);
  EXPECT_EQ(text, "3 begincodespacerange\n<00><80>\n<8140><81fc>\n<82><ff>\nendcodespacerange\n");
}

TEST(CMapText, WritesBlocksThatTheReaderTakes) {
  RangeTree tree;
  // Lead bytes 00 to 95 make 150 rows of two codes, more than one block may hold, hence the blocks
  // of 100 and 50 below.
  tree.AddRange(0x0040, 0x9541, {7});
  tree.AddRange(0xA000, 0xA001, {.number = 0x41, .codeLength = 2, .fontNumber = 1});
  tree.AddRange(0xA100, 0xA101, {.glyphName = InternString("bullet"), .fontNumber = 1});
  String text;
  WriteRanges(tree, 2, text);
  EXPECT_THAT(text.c_str(), testing::StartsWith("0 usefont\n100 begincidrange\n<0040><0041> 7\n"));
  EXPECT_THAT(text.c_str(), HasSubstr("endcidrange\n50 begincidrange\n"));
  // Both blocks use font 1, so usefont is written once although the kind of block changes.
  EXPECT_THAT(text.c_str(),
              testing::EndsWith("1 usefont\n1 beginbfrange\n<a000><a001><0041>\nendbfrange\n"
                                "1 beginbfchar\n<a100><a101> /bullet\nendbfchar\n"));

  CMapTrees trees;
  // WriteRanges writes blocks alone. The closing word is added here, and the reader has to sort
  // the codes into the two-byte map without a codespace.
  const String file = text + "endcmap";
  ASSERT_TRUE(LoadCMapFile(ByteView(std::string_view(file)), trees));
  String again;
  WriteRanges(trees.twoByteMap, 2, again);
  EXPECT_EQ(again, text);
}

TEST(CMapFile, PassesOverWhatItCannotUse) {
  // Between usable entries stand a name in a comment, codes of four bytes, wrong hexadecimal
  // digits, an entry without its end and number, and an array with one element too many.
  const std::string_view file = R"(% /CMapName /Wrong def
      begincmap /Base usecmap /CIDSystemInfo << /Registry (R) /Ordering (Japan1) >> def
      /CMapName /Test def /WMode 1 def
      3 begincodespacerange <00><7f> <81308130><fe39fe39> <8140><fefe> endcodespacerange
      4 begincidrange <81308130><81308131> 5 <20><7e> 1 <zz><ff> 2 <8140> endcidrange
      1 begincidchar <8141> 634 endcidchar
      1 beginnotdefrange <00><1f> 3 endnotdefrange
      1 beginbfrange <a1><a2> [/one <32> /three] endbfrange endcmap)";
  const CMapHeader header = ReadCMapHeader(ByteView(file)).value();
  EXPECT_EQ(header.name, "Test");
  EXPECT_EQ(header.ordering, "Japan1");
  EXPECT_EQ(header.useCMap, "Base");
  EXPECT_FALSE(ReadCMapHeader(ByteView(std::string_view("%!PS /CMapName /X def"))));

  CMapTrees trees;
  ASSERT_TRUE(LoadCMapFile(ByteView(file), trees));
  EXPECT_TRUE(trees.vertical);
  // The range starts at 20 with CID 1, so 41 gets 1 + 33 = 34.
  EXPECT_EQ(NumberAt(trees.oneByteMap, 'A'), 34);
  EXPECT_EQ(NumberAt(trees.twoByteMap, 0x8141), 634);
  // The four-byte entry must not be cut down to its first two bytes.
  EXPECT_EQ(NumberAt(trees.twoByteMap, 0x8130), -1);
  // A notdef range gives all its codes the same number, so the last one has 3 and not 3 + 31.
  EXPECT_EQ(NumberAt(trees.oneByteNotdef, 0x1F), 3);
  EXPECT_EQ(trees.oneByteMap.Lookup(0xA1)->glyphName.view(), "one");
  EXPECT_EQ(NumberAt(trees.oneByteMap, 0xA2), 0x32);
  // The third array element has no code in the range and must not spill over to the next one.
  EXPECT_EQ(NumberAt(trees.oneByteMap, 0xA3), -1);
  // Cuts off the final word, the space before it and the last letter of endbfrange.
  EXPECT_FALSE(LoadCMapFile(ByteView(file.substr(0, file.size() - 9)), trees));
}

TEST_F(CMaps, MapCodesThroughTheirChainAlsoAfterAPurge) {
  CMapObj* vertical = AddStandardCMap("90ms-RKSJ-V");
  // The vertical CMap builds on the horizontal one and cannot be found until that is registered
  // too.
  EXPECT_EQ(FindCMapObj("90ms-RKSJ-V"), nullptr);
  CMapObj* horizontal = AddStandardCMap("90ms-RKSJ-H");
  ASSERT_EQ(FindCMapObj("90ms-RKSJ-V"), vertical);
  // The second round repeats the lookups after Purge, which must not change any result.
  for (int round = 0; round < 2; ++round) {
    // This code is redefined by the vertical CMap itself, while the next one comes from the CMap
    // it uses.
    EXPECT_EQ(Map(vertical, 0x8141).CID(), 7887u);
    EXPECT_EQ(Map(vertical, 0x889F).CID(), 1125u);
    // 41 is a complete one-byte code, so the 82 after it is left for the next call.
    EXPECT_EQ(Map(vertical, 0x4182).CID(), 264u);
    EXPECT_EQ(Map(vertical, 0x4182).length, 1u);
    // Inside the code space but without a value: both bytes are still consumed, or the text after
    // them would be read out of step.
    EXPECT_FALSE(Map(vertical, 0x8540).value);
    EXPECT_EQ(Map(vertical, 0x8540).length, 2u);
    EXPECT_TRUE(vertical->IsVertical());
    EXPECT_FALSE(horizontal->IsVertical());
    EXPECT_TRUE(vertical->Purge() && horizontal->Purge());
  }
  // Hidden CMaps are no longer found, and a pointer kept from before still works but maps nothing.
  HideCMaps(nullptr);
  EXPECT_EQ(FindCMapObj("90ms-RKSJ-H"), nullptr);
  EXPECT_FALSE(Map(horizontal, 0x889F).value);
}

TEST_F(CMaps, TakeCodesOfFourBytesWhole) {
  // Each case gives the number of bytes that must be consumed, even where no glyph is found (CID
  // 0). In GBK2K-H the second byte decides: 30 leads to four bytes, 40 to two, and a code cut off
  // after 30 takes one.
  const struct {
    const char *cmap, *text;
    uint32_t length, cid;
  } kCases[] = {
      {"GBK2K-H", "\x81\x30\x84\x36", 4, 22354},
      {"GBK2K-H", "\x81\x30\x84\x32", 4, 0},
      {"GBK2K-H", "\x81\x40\x84\x36", 2, 10072},
      {"GBK2K-H", "\x81\x30", 1, 0},
      {"CNS-EUC-H", "\x8E\xA2\xA1\xA3", 4, 5998},
      // Outside the code space: a plane that the CMap lacks, and halves of surrogate pairs
      {"CNS-EUC-H", "\x8E\xA4\xA1\xD7", 4, 0},
      {"CNS-EUC-H", "\x8E\xA4", 2, 0},
      {"UniGB-UTF16-H", "\xD8\x3D\x4E\x2D", 2, 0},
      {"UniGB-UCS2-H", "\xD8\x3D\xDE\x01", 2, 0}};
  for (const auto& [name, text, length, cid] : kCases) {
    // The text is measured up to its terminator, so a case cannot contain a zero byte.
    const MappedCode mapped =
        AddStandardCMap(name)->MapCode(ByteView(std::string_view(text)).Bytes());
    EXPECT_EQ(mapped.length, length) << name;
    EXPECT_EQ(mapped.CID(), cid) << name;
  }
}

TEST_F(CMaps, ThatUseEachOtherAreUnavailable) {
  const Atom a = InternString("A"), b = InternString("B");
  NewCMapObj(nullptr, nullptr, {a, {}, {}, b});
  NewCMapObj(nullptr, nullptr, {b, {}, {}, a});
  ResolveUseCMaps(nullptr);
  EXPECT_EQ(FindCMapObj(a), nullptr);
  EXPECT_EQ(FindCMapObj(b), nullptr);
  // The third argument still finds the object, which shows that it is registered and only held
  // back.
  EXPECT_NE(FindCMapObj(b, nullptr, true), nullptr);
}

TEST_F(CMaps, AreReversedWithEquivalents) {
  const auto windows = NewRevcmapCMap(*AddStandardCMap("90ms-RKSJ-H"));
  EXPECT_EQ(windows->GetCode(1125).code, Code::TwoBytes(0x889F));
  EXPECT_FALSE(windows->GetCode(5).code);
  // Only when substitutes are allowed does CID 5 get a code, and the result is marked as
  // substituted.
  EXPECT_EQ(windows->GetCode(5, true).code, Code::OneByte('$'));
  EXPECT_TRUE(windows->GetCode(5, true).substituted);
  // Has to come before the next CMap is added and reversed: after that the same query on the same
  // object succeeds, as checked below.
  EXPECT_FALSE(windows->GetCode(7887, true).code);

  const auto mac = NewRevcmapCMap(*AddStandardCMap("83pv-RKSJ-H"));
  EXPECT_EQ(mac->GetCode(762).code, Code::TwoBytes(0x81E0));  // not its twin at 0x8790
  EXPECT_EQ(windows->GetCode(7887, true).code, Code::TwoBytes(0x8141));
  EXPECT_TRUE(windows->GetCode(7887, true).fromEquivalenceMap);
}

TEST(CmapSubtables, Format4AndItsReverse) {
  const auto subtable = Subtable(kFormat4);
  // Deltas wrap at 16 bits, taking 'A' to 'C' through 65535, 0 and 1. For 0x3A9 the offset 6 leads
  // from the fourth offset field to the glyph array, whose second entry 8 plus delta 1 gives 9.
  const std::pair<uint16_t, uint16_t> kGlyphs[] = {{'-', 5},   {'A', 65535}, {'C', 1},   {'D', 0},
                                                   {0x3A9, 9}, {0x2126, 9},  {0xFFFF, 0}};
  for (const auto& [code, glyph] : kGlyphs) EXPECT_EQ(subtable->GlyphOf(code), glyph) << code;

  const auto reverse = NewSfntRevcmap(*subtable, false);
  EXPECT_EQ(reverse->GetCode(5).code, Code::TwoBytes('-'));
  // Being the lowest is not enough: 0x3A8 has glyph 9 too, and loses.
  EXPECT_EQ(reverse->GetCode(9).code, Code::TwoBytes(0x3A9));
  EXPECT_EQ(reverse->GetCode(1).code, Code::TwoBytes('C'));
  EXPECT_FALSE(reverse->GetCode(2).code);
}

TEST(CmapSubtables, TheMostNaturalDuplicateWins) {
  // The Kangxi radical "one" and the ideograph share glyph 3.
  const auto subtable = Subtable(
      {4, 0, 0, 4, 0, 0, 0, 0x2F00, 0x4E00, 0, 0x2F00, 0x4E00, 3 - 0x2F00, 3 - 0x4E00, 0, 0});
  // The subtable is the same in both calls; the flag alone turns the choice from the radical to
  // the ideograph.
  EXPECT_EQ(NewSfntRevcmap(*subtable, false)->GetCode(3).code.Value(), 0x2F00);
  EXPECT_EQ(NewSfntRevcmap(*subtable, true)->GetCode(3).code.Value(), 0x4E00);
}

TEST(CmapSubtables, Formats0And2And6) {
  std::vector<int> words(3 + 128);
  // Two glyphs share a word, and both letters have odd codes, so a 7 in the low byte falls exactly
  // on them.
  words[3 + 'A' / 2] = words[3 + 'a' / 2] = 7;
  EXPECT_EQ(NewSfntRevcmap(*Subtable(words), false)->GetCode(7).code, Code::OneByte('a'));

  const auto trimmed = Subtable({6, 14, 0, 'A', 2, 300, 8}, {CmapIds::kMacintosh, 0, 0});
  EXPECT_EQ(trimmed->GlyphOf('B'), 8);
  // With Macintosh ids the code comes back as one byte, unlike those of the Windows subtable in
  // format 4.
  EXPECT_EQ(NewSfntRevcmap(*trimmed, false)->GetCode(300).code, Code::OneByte('A'));

  words.assign(3 + 256, 0);
  words[0] = 2;
  words[3 + 0x82] = 8;
  // Two subheaders and three glyphs. The first serves 'A' alone and its offset 10 leads to glyph
  // 4. The second, chosen by key 8 for lead 82, covers A0 and A1; its offset 4 leads to the
  // entries 1 and 1, which delta 10 turns into 11.
  words.insert(words.end(), {'A', 1, 0, 10, 0xA0, 2, 10, 4, 4, 1, 1});
  const auto mixed = Subtable(words);
  EXPECT_EQ(mixed->CmapLookup(Code::TwoBytes(0x4182).Bytes()).glyph, 4u);
  EXPECT_EQ(mixed->CmapLookup(Code::TwoBytes(0x4182).Bytes()).used, 1u);
  EXPECT_EQ(mixed->CmapLookup(Code::TwoBytes(0x82A1).Bytes()).glyph, 11u);
  EXPECT_EQ(NewSfntRevcmap(*mixed, false)->GetCode(11).code, Code::TwoBytes(0x82A0));
}

TEST(CmapSubtables, DamagedOnesGiveNothingOrFewerGlyphs) {
  EXPECT_EQ(Subtable({14, 0, 0, 0}), nullptr);
  // Three words less also cut the array of offsets, which rejects the whole subtable; one word
  // less, below, costs only the last glyph.
  EXPECT_EQ(Subtable({kFormat4.begin(), kFormat4.end() - 3}), nullptr);
  const auto cut = Subtable({kFormat4.begin(), kFormat4.end() - 1});
  EXPECT_EQ(cut->GlyphOf(0x3A8), 9);
  EXPECT_EQ(cut->GlyphOf(0x3A9), 0);
}

// A group that begins below, one that overlaps it, glyphs past the last possible one, and a group
// that is cut off.
TEST(CmapSubtables, SupplementaryCharactersWithstandDamage) {
  const auto bytes =
      BigEndianWords({0, 1,      3, 10,    0, 12,     12, 0, 0, 0, 0, 0,  0, 9,  // to the count
                      0, 0xFFFF, 1, 1,     0, 7,      1,  0, 1, 3, 0, 20,        //
                      1, 0x100,  1, 0x101, 0, 0xFFFF, 2,  0, 2, 0, 0, 5,  3});
  SupplementaryCharacters characters{ByteView(bytes)};
  // The first group starts at 0xFFFF with glyph 7, so 0x10000 has 8. The second would give 0x10001
  // glyph 21, but the earlier group counts; 0x10002 gets 20 + 2. At 0x10101 the glyph would be
  // 0x10000, which does not fit.
  const std::pair<uint32_t, int> kGlyphs[] = {{0xFFFF, 0},   {0x10000, 8}, {0x10001, 9},
                                              {0x10002, 22}, {0x10004, 0}, {0x10100, 0xFFFF},
                                              {0x10101, 0},  {0x20000, 5}, {0x30000, 0}};
  for (const auto& [character, glyph] : kGlyphs) {
    EXPECT_EQ(characters.GlyphOf(character), glyph) << character;
    if (glyph) {
      EXPECT_EQ(characters.CharacterOf(glyph), character);
    }
  }
  EXPECT_EQ(characters.CharacterOf(0), 0u);
  EXPECT_EQ(SupplementaryCharacters().GlyphOf(0x10000), 0);
}

TEST(Revcmaps, OfTablesPreferLowPrintableCodes) {
  std::array<uint32_t, 256> glyphs = {};
  glyphs[9] = glyphs[32] = glyphs[160] = 3;
  glyphs[1] = glyphs[2] = 4;
  // Code 9 is lower, but 32 is preferred as printable.
  EXPECT_EQ(NewRevcmapTable(glyphs)->GetCode(3).code, Code::OneByte(32));
  EXPECT_EQ(NewRevcmapTable(glyphs)->GetCode(4).code, Code::OneByte(2));

  const auto mac =
      NewRevcmapUniMap(*GetCodePageUnicodeTable(codepage::kMacRoman), codepage::kMacRoman);
  EXPECT_EQ(mac->GetCode(0x20AC).code, Code::OneByte(0xDB));
  // The euro and the currency sign share one Mac Roman code, so both characters must lead to it.
  EXPECT_EQ(mac->GetCode(0xA4).code, Code::OneByte(0xDB));
}

}  // namespace
}  // namespace kerjet
