#include "string_formats.h"

#include <gtest/gtest.h>

namespace krv {
namespace {

TEST(StringFormats, WriteAndReadBytes) {
  const std::string line(45, 'a');
  std::string codedLine = "M";
  for (int i = 0; i < 15; ++i) codedLine += "86%A";
  const struct {
    int32_t format;
    std::string bytes, text;
  } cases[] = {
      {kFormatCopy, "\x1F\xA0", "\x1F\xA0"},
      {kFormatHex, "\x1F\xA0", "1FA0"},
      {kFormatHexLowercase, "\x1F\xA0", "1fa0"},
      {kFormatMime64, "M", "TQ=="},
      {kFormatMime64, "Ma", "TWE="},
      {-1, "Man", "TWFu"},
      {kFormatUU, "Cat", "#0V%T"},
      {kFormatUU, line + "a", codedLine + "!80``"},
      {kFormatXX, "Cat", "1Eq3o"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(EncodeToFormat(c.bytes, c.format), c.text) << c.format;
    EXPECT_EQ(DecodeFromFormat(c.text, c.format), c.bytes) << c.format;
  }
}

TEST(StringFormats, ReadPastLayout) {
  const struct {
    int32_t format;
    std::string_view text;
    std::string bytes;
  } cases[] = {
      {kFormatHex, "0x1fa0", "\x1F\xA0"},          {kFormatHexLowercase, "$1F A0", "\x1F\xA0"},
      {kFormatHex, "1F, A0, 3", "\x1F\xA0"},       {kFormatMime64, "T W\r\nF u", "Man"},
      {kFormatMime64, "TWFuTQ", "ManM"},           {kFormatMime64, "====", ""},
      {kFormatUU, "#0V%T\r\n#0V%T\r\n", "CatCat"}, {kFormatUU, "!80", "a"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(DecodeFromFormat(c.text, c.format), c.bytes) << c.format << " " << c.text;
  }
}

TEST(StringFormats, RefuseWhatIsNotTheirs) {
  const struct {
    int32_t format;
    std::string_view text, message;
  } cases[] = {
      {17, "00", "String Format \"17\" not exists."},
      {kFormatHex, "1G", "Input is not an valid Hexadecimal Format."},
      {kFormatMime64, "TWF\x80", "Input is not an valid MIME Base 64 Format."},
      {kFormatUU, "_0V%T", "Input is not an valid UU Coding Format."},
      {kFormatXX, "1Eq", "Input is not an valid XX Coding Format."},
  };
  for (const auto& c : cases) {
    try {
      DecodeFromFormat(c.text, c.format);
      ADD_FAILURE() << c.text;
    } catch (const EStringFormat& e) {
      EXPECT_EQ(e.what(), c.message);
    }
  }
  EXPECT_EQ(DecodeFromFormat("1G", 0), "");
  EXPECT_EQ(EncodeToFormat("", 17), "");
}

}  // namespace
}  // namespace krv
