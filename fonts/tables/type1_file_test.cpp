/*
 * Checks how the segments of a PFB file are joined, whole and damaged, under both ways of treating
 * damage.
 */
#include "type1_file.h"

#include <gtest/gtest.h>

namespace kerjet {
namespace {

using platform::ByteView;
using namespace std::literals;

TEST(Type1File, DamagedPfbSegmentsAreRefusedOrCutShort) {
  const std::string_view whole = "\x80\1\2\0\0\0ab\x80\2\1\0\0\0c\x80\3 and rubbish"sv;
  EXPECT_EQ(JoinSegments(ByteView(whole), DamagedSegments::Refuse), "abc");
  EXPECT_EQ(JoinSegments(ByteView(whole), DamagedSegments::CutShort), "abc");
  EXPECT_EQ(FirstTextSegment(ByteView(whole)).Text(), "ab");

  // In turn: a length of 2147483647 with one byte left, the unknown segment type 7, and a zero
  // where the marker 0x80 belongs. The sv suffix keeps the zero bytes inside the literals.
  const std::pair<std::string_view, std::string_view> damaged[] = {
      {"\x80\1\xFF\xFF\xFF\x7F."sv, "."},
      {"\x80\1\1\0\0\0a\x80\7\1\0\0\0b"sv, "ab"},
      {"\x80\1\1\0\0\0a\0\1\1\0\0\0b"sv, "a"},
  };
  for (const auto& [file, rest] : damaged) {
    EXPECT_THROW(JoinSegments(ByteView(file), DamagedSegments::Refuse), platform::DamagedData);
    EXPECT_EQ(JoinSegments(ByteView(file), DamagedSegments::CutShort), rest);
  }
}

}  // namespace
}  // namespace kerjet
