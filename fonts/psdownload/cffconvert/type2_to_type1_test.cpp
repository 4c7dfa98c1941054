// The bytes of converted charstrings. The download library's tests check what they draw.

#include "type2_to_type1.h"

#include <gtest/gtest.h>

#include "glyph_programs.h"
#include "test_charstrings.h"

namespace kerjet {
namespace {

using platform::ByteView;
using enum Charstring;

// A font of one glyph, with the default width 400 and the nominal width 500.
Bytes FontOf(const std::string& glyph, const std::vector<std::string>& subrs, int languageGroup) {
  // The tables lie at fixed places, so that offsets are known before anything is written. Each
  // must end before the next begins, or the resize calls below would cut it off. The place of the
  // subroutines counts from the Private DICT, as in any CFF font.
  constexpr int kPrivateAt = 40, kSubrsAt = 20, kGlyphsAt = 2000;
  const auto put = [](Bytes& dict, std::initializer_list<int> operands, CffKey key) {
    for (int operand : operands) CffEncodeInt(dict, operand);
    PutOperator(dict, key);
  };
  Bytes top, values, cff = {1, 0, 4, 2};
  put(values, {400}, CffKey::DefaultWidthX);
  put(values, {500}, CffKey::NominalWidthX);
  put(values, {languageGroup}, CffKey::LanguageGroup);
  put(values, {kSubrsAt}, CffKey::Subrs);
  put(top, {kGlyphsAt}, CffKey::CharStrings);
  put(top, {static_cast<int>(values.size()), kPrivateAt}, CffKey::Private);
  const auto writeIndex = [&](const std::vector<Bytes>& elements) {
    IndexBuilder index;
    for (const Bytes& element : elements) index.Add(element);
    index.WriteIndex(cff);
  };
  writeIndex({{'F'}});
  writeIndex({top});
  // The zeros up to the Private DICT also serve as the String and Global Subr INDEX, since an
  // INDEX of count 0 is two zero bytes. The font therefore has no global subroutines.
  cff.resize(kPrivateAt);
  PutBytes(cff, values);
  cff.resize(kPrivateAt + kSubrsAt);
  std::vector<Bytes> codes;
  for (const std::string& subr : subrs) codes.push_back(Assemble(Type2, subr));
  writeIndex(codes);
  cff.resize(kGlyphsAt);
  writeIndex({Assemble(Type2, glyph)});
  return cff;
}

Bytes Converted(const std::string& glyph, const std::vector<std::string>& subrs = {},
                int languageGroup = 0) {
  const Bytes cff = FontOf(glyph, subrs, languageGroup);
  const SourceFont font(ByteView(cff), {});
  // Without a place for hint subroutines, changes of hints stay in the glyph, after a call of
  // subroutine 4.
  ConversionContext context = {font};
  Bytes code;
  ConvertType2Glyph(context, 0, code);
  return code;
}

TEST(Type2ToType1, WidthsNumbersAndHints) {
  // Each pair is a Type 2 program and the Type 1 program expected of it. A width operand of 7
  // shows as 500 + 7 = 507, and a glyph without one gets 400. In the case with arithmetic, 9 2 div
  // gives 4.5, the stored 9 plus 1 gives 10, and exch puts the 10 first, so the move is 10 4.5.
  const std::pair<const char*, const char*> cases[] = {
      {"endchar", "0 400 hsbw endchar"},
      {"", "0 400 hsbw endchar"},
      {"7 9 hmoveto", "0 507 hsbw 9 hmoveto endchar"},
      {"7 9 hmoveto endchar", "0 507 hsbw 9 hmoveto endchar"},
      {"1 2 rlineto 0 0 rmoveto endchar",
       "0 400 hsbw 0 vmoveto 1 2 rlineto closepath 0 vmoveto endchar"},
      {"0.5 -0.33333 rmoveto 0.01 hmoveto endchar",
       "0 400 hsbw 5 10 div -1 3 div rmoveto 1 100 div hmoveto endchar"},
      {"7 9 2 div 3 dup mul 4 put 4 get 1 add exch rmoveto 1 2 3 3 1 roll sub neg rlineto endchar",
       "0 507 hsbw 10 45 10 div rmoveto 3 1 rlineto closepath endchar"},
      {"1 2 3 65 194 endchar", "0 501 hsbw 0 2 3 65 194 seac"},
      {"1 10 20 30 40 hstem 5 6 vstem endchar",
       "0 501 hsbw 10 20 hstem 60 40 hstem 5 6 vstem endchar"},
      {"10 20 30 40 hstemhm 5 6 hintmask #a0 1 hmoveto hintmask #40 endchar",
       "0 400 hsbw 10 20 hstem 5 6 vstem 1 hmoveto 4 callsubr 60 40 hstem endchar"},
      {"0 1 1 1 1 1 1 1 hstem cntrmask #b0 endchar",
       "0 400 hsbw 2 1 hstem 0 1 4 1 6 1 hstem3 endchar"},
      {"0 1 1 1 1 1 1 1 hstem cntrmask #f0 endchar",
       "0 400 hsbw 0 1 hstem 2 1 hstem 4 1 hstem 6 1 hstem endchar"},
      {"5 vmoveto 1 2 3 4 5 6 7 hflex endchar",
       "0 400 hsbw 5 vmoveto 1 callsubr 7 hmoveto 2 callsubr -6 hmoveto 2 callsubr 2 3 rmoveto 2 "
       "callsubr 4 hmoveto 2 callsubr "
       "5 hmoveto 2 callsubr 6 -3 rmoveto 2 callsubr 7 hmoveto 2 callsubr 50 25 5 0 callsubr "
       "closepath endchar"},
  };
  // Both sides are compared as bytes, so the form of each number counts and not just its value.
  for (const auto& [type2, type1] : cases)
    EXPECT_EQ(Converted(type2), Assemble(Type1, type1)) << type2;
}

TEST(Type2ToType1, CounterControlGoesInPiecesFromItsEnd) {
  std::string stems;
  // Each stem starts 5 after the far edge of the one before and is 3 wide, so the edges are 5, 13,
  // 21 and so on.
  for (int i = 0; i < 11; ++i) stems += std::to_string(5 + 8 * i) + " 3 vstem ";
  // The twelve stems need a mask of two bytes. They give 26 values: 1 30 -20 for the horizontal
  // group, then 1 and eleven pairs for the vertical one, whose last pair 5 3 turns into 8 -3. The
  // last 22 values go first, with call 12, and the other 4 with call 13.
  EXPECT_EQ(
      Converted("10 20 hstem " + Repeated("5 3 ", 11) + "cntrmask #ff #f0 endchar", {}, 1),
      Assemble(Type1, "0 400 hsbw " + Repeated("5 3 ", 10) +
                          "8 -3 22 12 callothersubr 1 30 -20 1 4 13 callothersubr 10 20 hstem " +
                          stems + "endchar"));
}

TEST(Type2ToType1, AWholeFontKeepsHintChangesInSubroutines) {
  const Bytes cff =
      FontOf("10 20 30 40 hstemhm hintmask #80 1 hmoveto hintmask #40 endchar", {}, 0);
  const SourceFont font(ByteView(cff), {});
  GlyphPrograms programs(font, {.perGlyph = false});
  // The first mask writes its stem in place. The second calls subroutine 4 with the number 5, the
  // first after the standard subroutines.
  EXPECT_EQ(Copy(programs.Glyph(0)->code),
            Assemble(Type1, "0 400 hsbw 10 20 hstem 1 hmoveto 5 4 callsubr endchar"));
  EXPECT_EQ(Copy(programs.Subrs(0)[4]), Assemble(Type1, "1 3 callothersubr pop callsubr return"));
  EXPECT_EQ(Copy(programs.Subrs(0)[5]), Assemble(Type1, "60 40 hstem return"));
}

TEST(Type2ToType1, DictionariesPassOverWhatReadersOfFontsPassOver) {
  Bytes dict;
  for (int i = 0; i < 20; ++i) CffEncodeInt(dict, i);
  PutOperator(dict, CffKey::XUID);
  constexpr uint8_t kMinusAlone[] = {30, 0xEF}, kThousandth[] = {30, 0xA0, 0x01, 0xFF};
  // Operands 0 and 3, the scales of the matrix, are real numbers. The others have no digits and
  // must be read as 0.
  for (int i = 0; i < 6; ++i) {
    if (i % 3 == 0) {
      PutBytes(dict, kThousandth);
    } else {
      PutBytes(dict, kMinusAlone);
    }
  }
  PutOperator(dict, CffKey::FontMatrix);
  DictValues values;
  values.Parse(ByteView(dict));
  // An entry with too many operands is dropped whole, and reading goes on with the entry after it.
  EXPECT_FALSE(values.Has(CffKey::XUID));
  const auto matrix = values.Texts(CffKey::FontMatrix);
  ASSERT_EQ(matrix.size(), 6u);
  EXPECT_EQ(matrix[0], ".001");
  EXPECT_EQ(matrix[1], "0");
}

TEST(Type2ToType1, OfADamagedGlyphTheWidthIsLeft) {
  // The first glyph fails before any operator has settled its width, which leaves 0. The second
  // has written 507 by then and keeps it, while its outline is dropped.
  for (const auto& [glyph, expected] :
       {std::pair("1 2 3 hflex", "0 0 hsbw endchar"),
        std::pair("7 9 hmoveto 1 2 3 hflex", "0 507 hsbw endchar")}) {
    const Bytes cff = FontOf(glyph, {}, 0);
    const SourceFont font(ByteView(cff), {});
    EXPECT_EQ(Copy(GlyphPrograms(font, {}).Glyph(0)->code), Assemble(Type1, expected));
  }
}

TEST(Type2ToType1, RefusesBadCharstrings) {
  using enum CffConvFault;
  // Subroutine 0 calls itself; from 1 on, each calls the next twenty times.
  std::vector<std::string> subrs = {"-107 callsubr"};
  // With a bias of 107, the operand i - 106 calls subroutine i + 1. The chain ends in the plain
  // return added below, so it is never too deep, but it would take 20 to the 8th calls to finish.
  for (int i = 1; i < 9; ++i)
    subrs.push_back(Repeated(std::to_string(i - 106) + " callsubr ", 20) + "return");
  subrs.push_back("return");
  // The limits are tested one past their end: 97 numbers on a stack of 96, and 129 stems where 128
  // fit. The last case must fail by the number of steps, not by depth.
  const std::pair<std::string, CffConvFault> cases[] = {
      {"1 2 endchar", BadCharstring},
      {"return", BadCharstring},
      {"0 callgsubr", BadCharstring},
      {"1 2 3 hflex", BadCharstring},
      {"callsubr", StackUnderflow},
      {Repeated("1 ", 97), StackOverflow},
      {Repeated("1 1 hstem ", 129), TooManyStems},
      {"1 0 div", BadNumber},
      {"32 get", OutOfRange},
      {"-107 callsubr", NestingTooDeep},
      {"-106 callsubr endchar", BadCharstring},
  };
  for (const auto& [glyph, fault] : cases) {
    try {
      Converted(glyph, subrs);
      // Reached only if the conversion reported no fault.
      ADD_FAILURE() << glyph;
    } catch (const CffConvError& error) {
      EXPECT_EQ(error.fault, fault) << glyph;
    }
  }
}

}  // namespace
}  // namespace kerjet
