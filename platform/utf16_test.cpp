#include "utf16.h"

#include <gtest/gtest.h>

#include <string>

namespace platform {
namespace {

using namespace std::string_literals;

TEST(Utf16, KeepsEveryCharacterBothWays) {
  const std::u16string text = u"\0A\u007F\u0080\u07FF\u0800\uD7FF\uE000\uFFFF\U00010000\U0010FFFF"s;
  const std::string utf8 =
      "\0A\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xED\x9F\xBF\xEE\x80\x80\xEF\xBF\xBF"
      "\xF0\x90\x80\x80\xF4\x8F\xBF\xBF"s;
  EXPECT_EQ(Utf8Of(text), utf8);
  EXPECT_EQ(Utf16Of(utf8), text);
}

TEST(Utf16, ReplacesBrokenSequences) {
  for (const char* broken : {
           "\x80", "\xFF",                      // not the first byte of a character
           "\xC3", "\xE2\x82", "\xF0\x9F\x98",  // too short
           "\xC0\x80", "\xC1\xBF", "\xE0\x9F\xBF", "\xF0\x8F\xBF\xBF",  // overlong
           "\xED\xA0\x80", "\xED\xBF\xBF",                              // surrogates
           "\xF4\x90\x80\x80", "\xF8\x88\x80\x80\x80",                  // beyond U+10FFFF
       })
    EXPECT_EQ(Utf16Of(broken + "A"s), u"\uFFFDA") << testing::PrintToString(broken);
  EXPECT_EQ(Utf8Of(std::u16string{0xD83D, u'A', 0xDE00}), "\uFFFDA\uFFFD");
}

}  // namespace
}  // namespace platform
