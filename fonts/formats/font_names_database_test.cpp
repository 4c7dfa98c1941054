/*
 * Builds small font name databases from text and compares the entry found with the one expected.
 * Describe() flattens an entry into one string, so that a single comparison covers a whole section
 * body. The cases show that an error ends a section but keeps the values read before it.
 */
#include "font_names_database.h"

#include <gtest/gtest.h>

#include <string>

namespace kerjet {
namespace {

std::string Describe(const MenuNameEntry* font) {
  if (!font) return "absent";
  std::string text;
  // The explicit conversion gives the braced list a single element type, which the loop needs.
  for (std::string_view name : {font->family, font->subfamily, font->windowsName,
                                std::string_view(font->macintoshName), font->bold}) {
    text.append(name).append("|");
  }
  return text + std::to_string(font->weight);
}

TEST(FontNamesDatabase, ReadsASectionUpToItsFirstError) {
  // The weight comes last: 400 if none was read, 700 for 0x2BC, and 8 for 010, which is octal. In
  // the case with f=2,Sample that line is refused, so B stays and weight=1 is not reached.
  const std::pair<const char*, const char*> cases[] = {
      {"f=Sample\rs = Semi Bold \r\n", "Sample|Semi Bold|Sample|Sample Semi Bold||400"},
      {"family=3,1,1033,Sample", "Sample||Sample|||400"},
      {"f=1,Mac\nf=3,Win\ns=1,0,0,Roman\ns=Regular", "Win|Roman|Win|Mac Roman||400"},
      {"c=Menu\ncompatible=1,Mac Menu\nf=3D; a=b", "3D; a=b||Menu|Mac Menu||400"},
      {" ; note\nother=x\nmacenc=1,x\nflags=7\nb=B\nweight=0x2BC", "||||B|700"},
      {"b=None\nweight=010", "|||||8"},
      {"b=B\nf=2,Sample\nweight=1", "||||B|400"},
      {"f=3,1,Sample\nb=B", "|||||400"},
      {"f=3,\nb=B", "|||||400"},
      {"weight=700 x\nb=B", "|||||400"},
      {"weight=65536\nb=B", "|||||400"},
      {"italicangle=1x\nb=B", "|||||400"},
      {"two words=x\nb=B", "|||||400"},
      {"i=\nb=B", "|||||400"},
      {"[bad header\nb=B", "|||||400"},
      {"b=First\n[Font]\nb=Second", "||||First|400"},
  };
  for (const auto& [body, expected] : cases) {
    const FontNamesDatabase database(String(" [Font ] \n") + body);
    EXPECT_EQ(Describe(database.FindPSName("Font")), expected) << body;
  }
}

TEST(FontNamesDatabase, SkipsBadHeadersAndEndsAtAZeroByte) {
  // A name of 63 characters is found, while the header with one more is skipped without harm to
  // [D]. The zero byte ends the text before [E].
  const String longest(63, 'x');
  const FontNamesDatabase database("version=2.1\n[" + longest + "]\n[" + longest +
                                   "y]\n[A B]\n[C] x\n[D]\n" + '\0' + "\n[E]");
  EXPECT_EQ(database.MajorVersion(), 2);
  for (const String& name : {longest, String("D")}) EXPECT_TRUE(database.FindPSName(name));
  for (const String& name : {longest + "y", String("A B"), String("C"), String("d"), String("E")})
    EXPECT_FALSE(database.FindPSName(name)) << name;
}

}  // namespace
}  // namespace kerjet
