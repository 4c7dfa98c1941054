/*
 * Checks on four bytes that numbers follow the view's byte order and that ranges past the end
 * throw DamagedData.
 */
#include "byte_view.h"

#include <gtest/gtest.h>

namespace platform {
namespace {

constexpr std::string_view kBytes = "\x01\x02\xFF\xFE";

TEST(ByteView, ReadsNumbersInItsByteOrder) {
  EXPECT_EQ(ByteView(kBytes).U32(0), 0x0102FFFEu);
  EXPECT_EQ(ByteView(kBytes).I16(2), -2);
  EXPECT_EQ(LittleEndianView(kBytes).Number(0, 3), 0xFF0201u);
}

TEST(ByteView, RefusesRangesPastTheEndAlsoWhereTheirSumWraps) {
  const ByteView view(kBytes);
  EXPECT_TRUE(view.From(4).Empty());
  EXPECT_THROW(view.From(5), DamagedData);
  EXPECT_THROW(view.U16(3), DamagedData);
  EXPECT_THROW(view.Slice(2, SIZE_MAX), DamagedData);
  // 0x80000000 * 2 is 2^32, which 32-bit arithmetic would turn into 0.
  EXPECT_THROW(view.Array(0, 0x80000000, 2), DamagedData);
}

}  // namespace
}  // namespace platform
