/*
 * Tests the reader and writer of the font list text against each other. Most tests send text
 * through Rewritten, which reads each record and writes it again, and compare the outcome with the
 * text expected. The sample records must therefore match the writer's output byte for byte, in the
 * order of keys and in which empty values are left out.
 */
#include "font_list_text.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace kerjet {
namespace {

const std::string kHeader = "%!Quennel-FontList 1.06\n\n";
// The length is beyond a signed 32-bit number, and the path is 300 letters long after its slash.
const std::string kType1 =
    "%BeginFont\nHandler:DirectoryHandler\nFontType:Type1\nFontName:Sample-Bold\n"
    "FamilyName:Sample\nStyleName:Bold\nFullName:Sample Bold\nWritingScript:Roman\n"
    "ScriptRule:3\n"
    "OutlineFileName:/" +
    std::string(300, 'p') +
    "\nDataFormat:Plain\nUsesStandardEncoding:yes\nisCFF:no\nFileLength:3000000000\n%EndFont\n\n";
// One record for each way of reading: a file time is absent throughout, since the writer leaves
// out a time of 0. An empty StyleName is left out too, but an empty StyleNameNative is written.
const std::string kAllKinds =
    kType1 +
    "%BeginFont\nHandler:H\nFontType:CID\nFontName:K\nFamilyName:F\nFullName:N\n"
    "FamilyNameNative:f\nStyleNameNative:\nFullNameNative:n\n"
    "OtherFamilyName:g\nOtherFamilyName:h\nOtherFullName:o\nWritingScript:SimplifiedChinese\n"
    "ScriptRule:3\nOutlineFileName:/"
    "k\nTTCOffset:12\nDataFormat:sfntData\nMMAxisName:Weight\nMMAxisName:\n"
    "isCFF:yes\nWeightClass:400\nWidthClass:5\nAngleClass:0\n%EndFont\n\n"
    "%BeginFont\nHandler:H\nFontType:Rearranged\nFontName:R\nFamilyName:F\nFullName:\n"
    "FamilyNameNative:\nStyleNameNative:\nFullNameNative:\nOutlineFileName:/r\nDataFormat:Plain\n"
    "ComponentFont:A\nComponentFont:B\n%EndFont\n\n"
    "%BeginFont\nHandler:H\nFontType:CMap\nCMapName:V\nRegistry:R\nOrdering:O\nUseCMap:H\n"
    "OutlineFileName:/v\n%EndFont\n\n"
    "%BeginFont\nHandler:H\nFontType:PFM\nFontName:M\nNumMMAxes:2\nOutlineFileName:/m\n%EndFont\n\n"
    "%BeginFont\nHandler:H\nFontType:Invalid\nOutlineFileName:/i\nFileLength:7\n%EndFont\n\n";

std::string Rewritten(const std::string& text) {
  String out;
  for (const CachedFontInfo& info : ReadFontList(text)) {
    ScannedFont font;
    // ReadFontListRecord doesn't fill in the path, but the writer needs it.
    font.record.outlinePath = InternString(info.path);
    // Records that fail to read are dropped, so a bad one shows as missing text.
    if (ReadFontListRecord(info, font)) WriteFontListRecord(out, info.handler, font);
  }
  return std::string(out);
}

std::string Edited(std::string text, const std::string& from, const std::string& to) {
  // Changes the first match alone. `from` must occur in the text, or replace throws.
  return text.replace(text.find(from), from.size(), to);
}

TEST(FontListText, EveryKindOfRecordSurvivesReadingAndWriting) {
  EXPECT_EQ(Rewritten(kHeader + kAllKinds), kAllKinds);
}

TEST(FontListText, ReadsLooseRecordsAndSkipsBadOnes) {
  // Each case alters one spot. Those that are read must come out as the unaltered kType1: the "x"
  // after Type1, the plus sign, the second FontName and the unknown key all vanish.
  const struct {
    const char *from, *to;
    bool isRead;
  } cases[] = {
      {"Type1\n", "Type1x\r\n\r \t", true},
      {"Length:", "Length:+", true},
      {"%EndFont", "FontName:Second\nNewKey:1\n%EndFont ", true},
      {"1.06", "1.07", false},
      {"Handler:", "handler:", false},
      {"isCFF:no", "isCFF:maybe", false},
      {"UsesStandardEncoding:yes", "", false},
      {"Plain", "POSTResource", false},
      {"Roman", "Invalid", false},
      {"Type1", "Bitmap", false},
      {"%EndFont", "%EndFonts", false},
  };
  for (const auto& [from, to, isRead] : cases) {
    EXPECT_EQ(Rewritten(Edited(kHeader + kType1, from, to)), isRead ? kType1 : "") << to;
  }
}

TEST(FontListText, ANameCannotForgeALine) {
  ScannedFont font;
  ASSERT_TRUE(ReadFontListRecord(ReadFontList(kHeader + kType1).at(0), font));
  font.names.fontName = "A\nFamilyName:B";
  String text;
  WriteFontListRecord(text, "H", font);
  // The line end has become a blank, so the rest of the name isn't taken for a key of its own.
  EXPECT_NE(text.find("FontName:A FamilyName:B\n"), text.npos);
}

TEST(FontListText, WhatIsReadOfDamagedTextIsStable) {
  // The fixed seed makes a failing round repeatable.
  std::mt19937 random(4);
  for (int round = 0; round < 500; ++round) {
    std::string text = kAllKinds.substr(0, random() % kAllKinds.size() + 1);
    for (int i = 0; i < 5; ++i) text[random() % text.size()] = "\n:% 9-x\xFF"[random() % 8];
    const std::string once = Rewritten(kHeader + text);
    // The first pass may drop or change records; a second pass over its output must change nothing
    // more.
    ASSERT_EQ(Rewritten(kHeader + once), once);
  }
}

}  // namespace
}  // namespace kerjet
