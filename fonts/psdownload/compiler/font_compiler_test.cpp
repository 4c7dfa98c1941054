// The bytes and messages of the compiler. The download library's tests check what its fonts draw.

#include "font_compiler.h"

#include <gmock/gmock.h>

#include <numeric>

#include "cff_font_set.h"
#include "font_tokenizer.h"
#include "glyph_tables.h"
#include "special_mm_fonts.h"
#include "test_charstrings.h"
#include "type1_cipher.h"

namespace kerjet {
namespace {

using platform::ByteView;
using testing::ElementsAre;
using enum Charstring;

// Gives the charstring as a Type 1 program holds it: length, RD, one space, raw bytes. The length
// is taken after assembly, so "return" counts as 1.
std::string Counted(const std::string& charstring) {
  const Bytes code = Assemble(Type1, charstring);
  return std::to_string(code.size()) + " RD " + std::string(code.begin(), code.end());
}

// Without encryption. The glyphs are .notdef, then g1, g2 and so on.
std::string Program(const std::string& keys,
                    const std::vector<std::string>& glyphs = {"0 0 hsbw endchar"}) {
  // With a lenIV of -1 charstrings are stored plain. Subroutine 0 replaces hints by calling the
  // subroutine whose number it is given; 1 holds a stem, 3 nothing, and 2 calls itself without
  // end.
  std::string text = "/FontName /F def /lenIV -1 def " + keys + " /Subrs 4 array dup 0 " +
                     Counted("1 3 callothersubr pop callsubr return") + " NP dup 1 " +
                     Counted("60 40 hstem return") + " NP dup 3 " + Counted("return") +
                     " NP dup 2 " + Counted("2 callsubr") +
                     " noaccess put /CharStrings 9 dict dup begin ";
  for (size_t i = 0; i < glyphs.size(); ++i)
    text += (i ? "/g" + std::to_string(i) : "/.notdef") + " " + Counted(glyphs[i]) + " ND ";
  return text + "end";
}

// Compiles one program per call and keeps the CFF bytes and message texts for the checks. The
// views it hands out point into cff_, so they last only until the next successful Compile.
class Compiler : public testing::Test {
 protected:
  bool Compile(const std::string& program, std::string_view fileName = {}) {
    messages_.clear();
    try {
      FontCompiler compiler(
          {[&](MessageLevel, std::string_view text) { messages_.emplace_back(text); }});
      compiler.FontCompilerAddFont(ByteView(program), nullptr, fileName);
      cff_ = compiler.FontCompilerWriteFontSet().cff;
      return true;
    } catch (const FontCompilerError&) {
      return false;
    }
  }

  ByteView Cff() const { return ByteView(cff_); }

  // The operands of a key of the Top or Private DICT.
  std::vector<double> Entry(CffKey key) const {
    // An empty result means that neither DICT has the key, which is how tests see that a default
    // was left out.
    std::vector<double> values = Find(CffFontSet(Cff()).topDicts[0], key);
    return values.empty() ? Find(PrivateDict(), key) : values;
  }
  ByteView PrivateDict() const {
    // Private has two operands, first the size, then the offset from the start of the data. The
    // font must have this entry.
    const std::vector<double> place = Find(CffFontSet(Cff()).topDicts[0], CffKey::Private);
    return Cff().Slice(static_cast<size_t>(place[1]), static_cast<size_t>(place[0]));
  }
  CffIndex Glyphs() const { return {Cff(), static_cast<size_t>(Entry(CffKey::CharStrings)[0])}; }

  std::vector<std::string> messages_;

 private:
  static std::vector<double> Find(ByteView dict, CffKey key) {
    std::vector<double> values;
    for (CffDictReader entry(dict); entry.Next();) {
      for (size_t i = 0; entry.Key() == key && i < entry.Operands().size(); ++i)
        values.push_back(entry.Operand(i).value);
    }
    return values;
  }

  Bytes cff_;
};

TEST_F(Compiler, WritesTheShortestCharstringsAndWarnsOfWhatItMends) {
  struct Case {
    std::string type1, type2;
    std::vector<std::string> warnings = {};
  };
  // The side bearing of 10 goes into the first move, so 1 hmoveto turns into 11. Vertical stems
  // shift alike: 5 -4 vstem spans 11 to 15 and is written as 11 4. The width of 500 doesn't show,
  // since a lone glyph's width becomes the default.
  const std::string start = "0 20 hstem 1 hmoveto ";
  // Type 2 stems are given as gaps from the previous edge: 0 20 and 60 40 become 0 20 40 40. Mask
  // bits follow the stems from the top bit down, so #80 turns on the first and #40 the second. In
  // the counter case #b0 is 1011: the 50 5 stem, which no counter group names, stays out.
  const Case cases[] = {
      {"5 -4 vstem 0 -21 hstem endchar",
       "0 -21 hstem 11 4 vstem endchar",
       {"negative non-edge stem width (fixed) <.notdef>"}},
      {"0 20 hstem 1 hmoveto 1 0 callsubr 5 hlineto 1 0 callsubr 5 vlineto endchar",
       "0 20 40 40 hstemhm hintmask #80 11 hmoveto hintmask #40 5 5 hlineto endchar",
       {"repeat hint substitution (discarded) <.notdef>"}},
      // The first replacement may switch all hints off.
      {start + "3 0 callsubr 5 hlineto endchar",
       "0 20 hstemhm 11 hmoveto hintmask #00 5 hlineto endchar"},
      {"dotsection 1 hmoveto 2 hlineto dotsection closepath endchar",
       "11 hmoveto 2 hlineto dotsection endchar",
       {"unhinted <.notdef>"}},
      {"0 1 4 1 8 1 vstem3 endchar", "10 1 3 1 3 1 cntrmask #e0 endchar"},
      {"1 0 20 100 -20 1 29 -30 8 13 callothersubr 0 20 hstem 50 5 hstem 100 20 hstem 0 30 vstem "
       "endchar",
       "0 20 30 5 45 20 hstem 10 30 cntrmask #b0 endchar"},
      {start + "1 2 rlineto 3 4 rlineto 1 2 3 4 5 6 rrcurveto 7 hlineto 8 vlineto 1 2 3 4 "
               "hvcurveto 0 1 2 3 4 5 rrcurveto endchar",
       "0 20 hstem 11 hmoveto 1 2 3 4 1 2 3 4 5 6 rlinecurve 7 8 hlineto 1 2 3 4 1 2 3 4 5 "
       "hvcurveto endchar"},
      {start + Repeated("1 2 rlineto ", 25) + "endchar",
       "0 20 hstem 11 hmoveto " + Repeated("1 2 ", 24) + "rlineto 1 2 rlineto endchar"},
      {"1 hlineto closepath 2 hmoveto 3 hmoveto endchar",
       "10 hmoveto 1 hlineto endchar",
       {"unhinted <.notdef>", "no move after closepath (inserted) <.notdef>",
        "moveto precedes closepath (discarded) <.notdef>",
        "moveto sequence (collapsed) <.notdef>"}},
  };
  // The run of 25 lines breaks after 24 because those fill the 48 operands a Type 2 stack holds.
  // In the joined curves, the extra last operand, 5, lets the final one end at a slant.
  for (const Case& c : cases) {
    ASSERT_TRUE(Compile(Program("", {"10 500 hsbw " + c.type1}))) << c.type1;
    EXPECT_EQ(Copy(Glyphs()[0]), Assemble(Type2, c.type2)) << c.type1;
    EXPECT_EQ(messages_, c.warnings);
  }
}

TEST_F(Compiler, ChoosesWidths) {
  ASSERT_TRUE(Compile(Program("", {"0 -1 hsbw endchar", "0 -1 hsbw endchar"})));
  EXPECT_THAT(Entry(CffKey::DefaultWidthX), ElementsAre(-1));
  EXPECT_EQ(Glyphs()[1].Size(), 1u);

  std::vector<std::string> glyphs;
  // Widths 0, 250 and 500 come ten times each. With 250 as the default, a nominal width of 107
  // stores 0 as -107, the lowest number that fits one byte; 500 becomes 393 and takes two.
  for (int i = 0; i < 30; ++i)
    glyphs.push_back("0 " + std::to_string(i % 3 * 250) + " hsbw endchar");
  ASSERT_TRUE(Compile(Program("", glyphs)));
  EXPECT_THAT(Entry(CffKey::DefaultWidthX), ElementsAre(250));
  EXPECT_THAT(Entry(CffKey::NominalWidthX), ElementsAre(107));

  // 1001 2 div is 500.5. With a fractional width in the font, widths are written without
  // subtracting a nominal one: glyph 1, whose 250 was left out before, now carries it.
  glyphs.push_back("0 1001 2 div hsbw endchar");
  ASSERT_TRUE(Compile(Program("", glyphs)));
  EXPECT_THAT(messages_, ElementsAre("font has fractional width(s)"));
  EXPECT_EQ(Copy(Glyphs()[1]), Assemble(Type2, "250 endchar"));
  EXPECT_EQ(Copy(Glyphs()[30]), Assemble(Type2, "500.5 endchar"));
}

TEST_F(Compiler, KeepsEveryGlyphOfARepeatedName) {
  std::string program = Program("", {"0 0 hsbw endchar", "0 1 hsbw endchar", "0 2 hsbw endchar"});
  program.replace(program.find("/g1"), 3, "/g2");
  ASSERT_TRUE(Compile(program));
  const CffFontSet set(Cff());
  EXPECT_EQ(set.strings.Text(0), "g2");
  EXPECT_EQ(set.strings.Text(1), "g2_");
  EXPECT_EQ(Copy(Glyphs()[1]), Assemble(Type2, "1 endchar"));
  EXPECT_EQ(Copy(Glyphs()[2]), Assemble(Type2, "2 endchar"));
}

// The screen shows the other glyphs of such fonts, so they can be printed too.
TEST_F(Compiler, AMissingNotdefOrDamagedGlyphHasNoOutline) {
  // g1 lacks hsbw, g2 runs into the subroutine that calls itself, and g3 uses an unsupported
  // operator. g4 loses only the vertical width of 1 that sbw gives it. The added .notdef takes
  // index 0, which moves g4 to 5.
  const std::string start = "0 0 hsbw 7 hmoveto ";
  std::string program =
      Program("", {"0 0 hsbw endchar", "endchar", start + "2 callsubr", start + "8 compose endchar",
                   "0 0 0 1 sbw 7 hmoveto 3 hlineto endchar"});
  program.replace(program.find("/.notdef"), 8, "/A");
  ASSERT_TRUE(Compile(program));
  EXPECT_THAT(messages_, ElementsAre("bad charstring <.notdef>", "bad charstring <g1>",
                                     "bad charstring <g2>", "unsupported operator [compose]",
                                     "bad charstring <g3>", "unhinted <g4>"));
  ASSERT_EQ(Glyphs().Count(), 6u);
  EXPECT_EQ(Copy(Glyphs()[0]), Assemble(Type2, "endchar"));
  EXPECT_EQ(Copy(Glyphs()[5]), Assemble(Type2, "7 hmoveto 3 hlineto endchar"));

  // A malformed hint is dropped alone.
  ASSERT_TRUE(Compile(Program("", {"0 0 hsbw 9 hstem 5 0 20 vstem 2 8 13 callothersubr 7 hmoveto "
                                   "3 hlineto endchar"})));
  // 9 hstem has one operand too few, and callothersubr announces 8 arguments where there is one.
  // vstem has one too many and uses the last two.
  EXPECT_EQ(Copy(Glyphs()[0]), Assemble(Type2, "0 20 vstem 7 hmoveto 3 hlineto endchar"));
}

TEST_F(Compiler, ConvertsKeysAndLeavesOutDefaults) {
  ASSERT_TRUE(Compile(
      Program(
          "/ItalicAngle -12.5 /UnderlinePosition -100.0 /isFixedPitch true /BlueValues [-15 0 700 "
          "715] /OtherBlues [] "
          "/FamilyBlues [1 2] /FamilyBlues [3 4] /RndStemUp false /LanguageGroup 0 /UniqueID 16#FF "
          "/Erode{8.5 dup 3 -1 roll 0.1 mul exch 0.5 sub mul cvi sub dup mul 71 0 dtransform}"),
      "f.pfa"));
  // BlueValues are stored as differences: -15 0 700 715 becomes -15 15 700 15. FamilyBlues keeps
  // its first definition. LanguageGroup 1 comes from RndStemUp false, since the font's own 0 is
  // the default. StdVW is taken from the 71 in Erode.
  const std::pair<CffKey, std::vector<double>> entries[] = {
      {CffKey::ItalicAngle, {-12.5}}, {CffKey::UnderlinePosition, {}},
      {CffKey::IsFixedPitch, {1}},    {CffKey::BlueValues, {-15, 15, 700, 15}},
      {CffKey::FamilyBlues, {1, 1}},  {CffKey::LanguageGroup, {1}},
      {CffKey::UniqueID, {}},         {CffKey::StdVW, {71}}};
  for (const auto& [key, values] : entries) EXPECT_EQ(Entry(key), values) << static_cast<int>(key);
  EXPECT_THAT(messages_, ElementsAre("--- f.pfa", "duplicate /FamilyBlues (ignored)",
                                     "empty /OtherBlues array (ignored)"));
}

// Printers run the programs, and so take what none of the usual fonts does.
TEST_F(Compiler, ReadsProgramsHoweverTheyAreWritten) {
  const std::string subrs = "/Subrs 1 array dup 0 " + Counted("7 hmoveto 9 hlineto return"),
                    glyph = "begin /A " + Counted("0 0 hsbw 0 callsubr endchar") + " ND end ",
                    start = "/FontName /F def /lenIV -1 def ";
  // The encodings are a literal array, one filled by copying an interval, and one with a code of
  // 300, beyond the 256 allowed. The last program also has its subroutines after the glyph that
  // calls them.
  const std::string programs[] = {
      start + "/Encoding [/A] def " + subrs + " readonly put def /CharStrings 1 dict dup " + glyph,
      start + "/Encoding 2 array dup 0/A put dup dup 0 1 getinterval 1 exch putinterval def " +
          subrs + " NP /CharStrings 1 dict def Private begin CharStrings " + glyph,
      "/FontInfo 1 dict dup begin /FontName /F def /isFixedPitch 0 def /version 1.0 def end def " +
          start +
          "/Encoding 256 array dup 0 /A put dup 300 /B put readonly def "
          "/CharStrings 1 dict dup " +
          glyph + subrs + " noaccess put ND closefile",
  };
  for (const std::string& program : programs) {
    ASSERT_TRUE(Compile(program)) << program;
    EXPECT_EQ(Copy(Glyphs()[1]), Assemble(Type2, "7 hmoveto 9 hlineto endchar")) << program;
    const size_t encoding = static_cast<size_t>(Entry(CffKey::Encoding).at(0));
    // 34 is the SID of A in the standard strings; code 0 must lead to it.
    EXPECT_EQ(ReadCffEncoding(Cff(), encoding, Vector<uint16_t>{0, 34})[0], 34) << program;
  }
  // A program without subroutines, and one with none to speak of.
  EXPECT_TRUE(Compile(start + "/CharStrings 1 dict dup begin /A " + Counted("0 0 hsbw endchar") +
                      " ND end end closefile"));
  EXPECT_TRUE(Compile(start + "/Subrs [] def /CharStrings 1 dict dup begin /A " +
                      Counted("0 0 hsbw endchar") + " ND end"));
}

TEST_F(Compiler, ConvertsMultipleMasterKeys) {
  ASSERT_TRUE(
      Compile(Program("/WeightVector [0.25 0.75] /BlendDesignPositions [[0][1]] /BlendDesignMap "
                      "[[[200 0][550 0.5][900 1]]] /StdHW [[50 80]]")));
  // 550 lies halfway between 200 and 900 and maps to 0.5, so a straight line gives the same
  // without it.
  EXPECT_THAT(messages_, ElementsAre("useless axis map[550 0.5] (discarded)"));
  // 725 is the design position the weights select: 200 + 0.75 * 700. The font's own strings start
  // at SID 391, so 392 is string 1, the charstring checked below.
  EXPECT_THAT(Entry(CffKey::MultipleMaster), ElementsAre(2, 725, 32, 391, 392));
  // 139 + n is the one-byte form of n. The first master's 50 is followed by the second's
  // difference, 80 - 50 = 30; the closing 10 is StdHW.
  EXPECT_EQ(Copy(PrivateDict()), (Bytes{31, 139 + 50, 139 + 30, 139 + 1, 16, 14, 10}));
  EXPECT_EQ(Copy(CffFontSet(Cff()).strings[1]),
            Assemble(Type2, "1 1 1 load 1 1 get sub 0 put 0 0 0 2 store endchar"));

  EXPECT_TRUE(FindSpecialMMFont("ABCDEF+BrantleMM_215_600"));
  EXPECT_FALSE(FindSpecialMMFont("BrantleMMX"));
}

TEST_F(Compiler, APackedFontHasItsDataInPlaceOfGlyphs) {
  ASSERT_TRUE(Compile(
      Program("/Encoding 256 array dup 7 /space put dup 9 /A put def /Packed 5 RD hello ND")));
  EXPECT_EQ(PrivateDict().Text(), "hello");
  const ByteView top = CffFontSet(Cff()).topDicts[0];
  // 0xF7 0xCF decodes to 0xCF + 108 = 315, which is also the glyph count of the charset read
  // below.
  EXPECT_TRUE(top.Text().starts_with("\xF7\xCF\x0C\x27"));  // 315, 12 39
  CffDictReader entry(top);
  // The first Next steps over that entry. The reads follow the DICT's order, so finding Private
  // right after Charset shows that no CharStrings entry stands between them.
  ASSERT_TRUE(entry.Next() && entry.Next() && entry.Key() == CffKey::Encoding);
  const size_t encoding = entry.Operand(0).Unsigned();
  ASSERT_TRUE(entry.Next() && entry.Key() == CffKey::Charset);
  const auto charset = ReadCffCharset(Cff(), entry.Operand(0).Unsigned(), 315, false);
  EXPECT_EQ(CffFontSet(Cff()).StringForSID(charset[314]), "commaaccent");
  const auto sids = ReadCffEncoding(Cff(), encoding, charset);
  EXPECT_THAT((std::array{sids[7], sids[9]}), ElementsAre(1, 34));
  EXPECT_TRUE(entry.Next() && entry.Key() == CffKey::Private);
}

TEST_F(Compiler, NamesWhatIsWrong) {
  const std::string cid =
      "/CIDInit /CIDFontName /F /Registry (R) /CIDMapOffset 0 /FDBytes 0 /GDBytes 1 /CIDCount 1 ";
  const std::string keyed =
      cid + "/Ordering (O) /Supplement 0 /FDArray 1 array dup 0 9 dict /StdVW [1] ";
  // FDBytes 0 and GDBytes 1 make one-byte offsets, and a CIDCount of 1 needs two of them. In the
  // last case they are 2 and 9, which runs past the two bytes of data. The map 9 0 5 1 fails
  // because its design values fall.
  const std::pair<std::string, const char*> cases[] = {
      {"/FontName /F def", "premature EOF"},
      {"/Notice (never closed", "premature end of input"},
      {"<12x>", "bad hex string"},
      {Program("/FontType 3"), "FontType 3 unsupported"},
      {Program("/Subrs 5 array dup 0 99999 RD x NP"), "premature end of input"},
      {Program("/FontMatrix [1 0 0 1 0]"), "/FontMatrix bad value"},
      {Program("", {}), "missing .notdef charstring"},
      {Program("/WeightVector [1 0]"), "/BlendDesignPositions missing"},
      {Program("/WeightVector [1 0] /BlendDesignPositions [0 1 1]"),
       "inconsitent WeightVector/BlendDesignPositions"},
      {Program("/WeightVector [1 0] /BlendDesignPositions [0 1] /BlendDesignMap [9 0 5 1]"),
       "invalid axis[0] map"},
      {Program("/WeightVector [1 0 0] /BlendDesignPositions [0 1 1] /BlendDesignMap [0 0 5 1]"),
       "bad nMasters 3"},
      {cid + "/FDArray 1 array dup 0 1 dict put (Binary) 0 StartData ", "/Ordering missing"},
      {cid + "/FDArray 256", "FDArray out-of-range"},
      {keyed + "put dup 1 9 dict", "bad FDCount"},
      {keyed + "(Hex) 0 StartData ", "unimplemented StartData type"},
      {keyed + "(Binary) 2 StartData \x02\x09", "bad char length cid#0"},
  };
  for (const auto& [program, message] : cases) {
    EXPECT_FALSE(Compile(program)) << message;
    EXPECT_THAT(messages_, ElementsAre(message));
  }
}

TEST_F(Compiler, ACIDKeyedFontMayHaveAllCIDsAndRepeatItsKeys) {
  std::string program =
      "/CIDInit /CIDFontName /F /Registry (R) /Ordering (O) /Supplement 0 /CIDMapOffset 0 /FDBytes "
      "0 "
      "/GDBytes 1 /CIDCount 65536 /FDArray 1 array dup 0 9 dict /StdVW [1] /StdVW [2] put "
      "(Binary) 65537 StartData ";
  // 65536 glyphs need 65537 one-byte offsets. All are 0, so each glyph has length zero.
  program.append(65537, '\0');
  EXPECT_TRUE(Compile(program));
  EXPECT_THAT(messages_, ElementsAre());
}

TEST_F(Compiler, RefusesTwoFontsOfOneName) {
  // Adding the second font succeeds; names are compared only when the set is written. No file
  // names are given, hence the question marks.
  FontCompiler compiler(
      {[&](MessageLevel, std::string_view text) { messages_.emplace_back(text); }});
  for (int i = 0; i < 2; ++i) compiler.FontCompilerAddFont(ByteView(Program("")));
  EXPECT_THROW(compiler.FontCompilerWriteFontSet(), FontCompilerError);
  EXPECT_THAT(messages_, ElementsAre("--- duplicate FontName: F, files:", "?", "?",
                                     "aborting because of errors"));
}

TEST(FontTokenizer, ClassifiesTokensAcrossPfbSegments) {
  using enum PsToken::Kind;
  using namespace std::string_literals;
  // Brackets inside strings, and the one in the procedure's comment, must not close the token
  // around them. 1.5E has no exponent digits and so is a word.
  const std::string text = "7F 1.5E3 1.5E + .5 //a (a\\)(b)) << /a <0> (>>) >> [(])] {%}\n} <~z~>";
  // The first segment ends in 16# and the second starts with 7F, which must read as one number,
  // 127. Segment lengths take four bytes, lowest first; only that one is filled, so the text must
  // stay under 256 bytes.
  const std::string file = "\x80\1\3\0\0\0"s + "16#" + "\x80\2"s + static_cast<char>(text.size()) +
                           "\0\0\0"s + text + "\x80\3";
  CompilerMessages messages;
  FontTokenizer tokenizer(ByteView(file), messages);
  EXPECT_EQ(tokenizer.NextToken().IntegerValue(), 127);
  for (PsToken::Kind kind : {Real, Word, Word, Real, ImmediateName, String, Dictionary, Array,
                             Procedure, ASCII85String, End}) {
    EXPECT_EQ(tokenizer.NextToken().kind, kind);
  }
}

TEST(FontTokenizer, ReadsOnInClearAfterAnEncryptedSection) {
  // An eexec section starts with four bytes that carry no text, here "lead", so closefile is the
  // first token.
  const std::string plain = "leadclosefile\n";
  Bytes cipher(plain.begin(), plain.end());
  Type1Cipher(Type1Cipher::kEexecKey).EncryptInPlace(cipher);
  std::string hex;
  for (uint8_t byte : cipher) hex += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
  hex.insert(10, "\r\n");
  for (const std::string& section : {std::string(cipher.begin(), cipher.end()), hex}) {
    // Clear text starts right behind the encrypted newline. In the hex form the "af" of "after"
    // would pass for another byte, so the tokenizer must not read past the section.
    const std::string file = "eexec\n" + section + "after";
    CompilerMessages messages;
    FontTokenizer tokenizer(ByteView(file), messages);
    EXPECT_TRUE(tokenizer.NextToken().Is("eexec"));
    tokenizer.StartEexec();
    EXPECT_TRUE(tokenizer.NextToken().Is("closefile"));
    tokenizer.EndEexec();
    EXPECT_TRUE(tokenizer.NextToken().Is("after"));
  }
}

TEST(GlyphTables, PicksTheShortestFormatAndSharesRows) {
  GlyphTables tables;
  Vector<uint16_t> sids(300);
  std::iota(sids.begin(), sids.end(), 1);
  // SIDs 1 to 228 are a charset the format predefines.
  EXPECT_TRUE(tables.CharsetTableFind(std::span(sids).first(228), false).predefined);
  EXPECT_FALSE(tables.CharsetTableFind(sids, false).predefined);
  EXPECT_FALSE(tables.CharsetTableFind(std::span(sids).first(5), true).predefined);
  // Format 2 with one range: SID 1, then 1 * 256 + 43 = 299 more. The five glyphs add no row,
  // since the longer one begins with the same SIDs.
  EXPECT_EQ(tables.Charsets(), (Bytes{2, 0, 1, 1, 43}));

  tables.FDSelectTableFind(Bytes(8, 0));
  tables.FDSelectTableFind(Bytes(2, 1));
  // Eight equal glyphs take 8 bytes as a range, from 0 up to the sentinel 8, against 9 as a list.
  // Two glyphs are shorter as a list: 0 1 1.
  EXPECT_EQ(tables.FDSelects(), (Bytes{3, 0, 1, 0, 0, 0, 0, 8, 0, 1, 1}));

  // All 256 codes in use: more than the count of an encoding holds.
  std::array<uint16_t, 256> sidByCode;
  std::iota(sidByCode.rbegin(), sidByCode.rend(), 1);
  tables.EncodingTableFind(sidByCode, sids);
  // Two bytes go first because offsets 0 and 1 stand for predefined encodings.
  Bytes cff(2);
  PutBytes(cff, tables.Encodings());
  // The reader counts .notdef as glyph 0; the table was built without it.
  sids.insert(sids.begin(), 0);
  EXPECT_EQ(ReadCffEncoding(ByteView(cff), 2, sids), sidByCode);
}

}  // namespace
}  // namespace kerjet
