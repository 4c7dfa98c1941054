/*
 * Compares the results of the text and number writers with literal text or bytes. The first tests
 * call the formatting and encoding functions directly. The output tests write through an
 * OutputChannel into Pieces, which records the kind of each write it gets, so the expected text
 * also shows where the channel joined, split or flushed its output.
 */
#include "postscript_text.h"

#include <gtest/gtest.h>

#include "cff_numbers.h"
#include "output_channel.h"

namespace kerjet {
namespace {

// %f takes a count of 256ths: 384 gives 1.5, and -1 is -0.0039, shown as -0.004. %lu keeps 32 bits
// of -1, and the lone % at the end gives nothing.
TEST(PostScriptText, Formats) {
  EXPECT_EQ(FormatText("%s %ld %lu %x %b%c 100%% %f %f %f [%4d]%", "a", -5, -1, 255, true, '!', 384,
                       256, -1, 7),
            "a -5 4294967295 FF true! 100% 1.5 1 -0.004 [   7]");
}

TEST(PostScriptText, FixedNumbers) {
  const std::tuple<Fixed, int, const char*> cases[] = {
      {0x18000, 2, "1.5"}, {0x640000, 7, "100"}, {-0x8000, 0, "-1"},  {-0x18000, 0, "-2"},
      {-1, 4, "0"},        {0, 7, "0"},          {66, 7, "0.001007"}, {kFixedMin, 0, "-32767"}};
  for (const auto& [value, decimals, text] : cases)
    EXPECT_EQ(FixedToDecimalText(value, decimals), text);
  // In 16.16 this would be 2597/65536, or 0.0396271. The 2.30 form has enough bits to give back
  // the original digits.
  EXPECT_EQ(FixedToDecimalText(FloatToFixed230(0.039625), 7, FixedFormat::k2_30), "0.039625");
  EXPECT_EQ(FixedToDecimalText(FloatToFixed230(0.06), 7, FixedFormat::k2_30), "0.06");
}

TEST(PostScriptText, NamesAndStrings) {
  EXPECT_EQ(PSName("a.b-c"), "/a.b-c");
  EXPECT_EQ(PSName("a) b\n"), "(a\\051 b\\012) cvn");
  EXPECT_EQ(PSName(std::string(200, 'x')).size(), 128u);
  EXPECT_EQ(BalancedPSString(R"((a) \251 \( b)", true), R"((a) \251 \( b)");
  EXPECT_EQ(BalancedPSString(R"() ((a) \\) \)", false), R"(\) ((a) \\) \\)");
  EXPECT_EQ(BalancedPSString("(\xA9", true), R"(\(\251)");
  EXPECT_EQ(CommentText("a\r\nquit"), "a  quit");
}

TEST(CffNumbers, RealsAndOffsetSizes) {
  // After the prefix 30 come nibbles: A is the point, C is E-, E is minus and F ends the number.
  // -1131 is the lowest value with a two-byte form.
  const std::pair<double, Bytes> cases[] = {{0.039625, {30, 0xA0, 0x39, 0x62, 0x5F}},
                                            {-100.5, {30, 0xE1, 0x00, 0xA5, 0xFF}},
                                            {2.5e-7, {30, 0x2A, 0x5C, 0x07, 0xFF}},
                                            {-1131, {254, 255}},
                                            {70000, {29, 0, 1, 0x11, 0x70}}};
  for (const auto& [value, bytes] : cases) {
    Bytes dict;
    DictPutReal(dict, value);
    EXPECT_EQ(dict, bytes) << value;
  }
  // Offsets in an INDEX begin at 1, so 254 bytes end at offset 255, which fits one byte, and 255
  // bytes end at 256, which needs two.
  for (size_t size : {254, 255}) {
    IndexBuilder index;
    index.Add(Bytes(size));
    Bytes out;
    index.WriteIndex(out);
    EXPECT_EQ(out[2], size - 253);
    EXPECT_EQ(out.size(), index.IndexSize());
  }
}

// Marks each write with its kind.
struct Pieces final : DownloadStream {
  size_t Write(OutputKind kind, std::span<const uint8_t> data) override {
    text += FormatText("<%d>%s", static_cast<int>(kind), platform::ByteView(data).Text());
    return data.size();
  }
  bool NeedProcSet(ProcSet) override { return text += "<set>", true; }

  String text;
};

TEST(OutputChannel, GathersByKindAndKeepsTheOrder) {
  for (bool asciiOnly : {true, false}) {
    Pieces stream;
    OutputChannel channel(stream, asciiOnly);
    ChannelWriteHex4(channel, 0x1AB);
    ChannelWriteMatrix(channel, {{0x18000, -kFixedOne}});
    ChannelWritePSString(channel, BytesOf("(\\\r"));
    channel.NeedProcSet(ProcSet::Cff);
    EXPECT_EQ(stream.text, asciiOnly ? R"(<1><01ab>[1.5 -1 ] <2>\(\\\r<set>)"
                                     : R"(<2><01ab>[1.5 -1 ] \(\\\r<set>)");
  }
}

TEST(OutputChannel, HexadecimalAndBase85) {
  Pieces stream;
  OutputChannel channel(stream, true);
  ChannelWriteHex(channel, Bytes(20, 0xAA));
  // The line length carries over from the first call: 40 digits and 22 more break after the 60th.
  // In base 85, four zero bytes shorten to z, but the two left over give three characters.
  ChannelWriteHex(channel, Bytes(11, 0xAA));
  ChannelWriteASCII85(channel, Bytes{'M', 'a', 'n', ' ', 0, 0, 0, 0, 0, 0});
  channel.Flush();
  EXPECT_EQ(stream.text, "<1>" + String(60, 'a') + "\r\naa9jqo^z!!!");
}

}  // namespace
}  // namespace kerjet
