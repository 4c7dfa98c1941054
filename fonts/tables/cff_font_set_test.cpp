/*
 * Decodes small hand-made byte arrays and checks the values that come out. Tables found by offset
 * are shifted to 3, since lower offsets select predefined ones. Damaged input must throw
 * DamagedData, while ranges that merely run too far must be cut.
 */
#include "cff_font_set.h"

#include <gmock/gmock.h>

#include "cff_dict.h"

namespace kerjet {
namespace {

using platform::ByteView;
using platform::DamagedData;
using testing::ElementsAre;

// The table lies at offset 3, beyond the numbers of the predefined ones.
std::vector<uint8_t> At3(std::vector<uint8_t> table) {
  table.insert(table.begin(), 3, 0);
  return table;
}

TEST(CffIndex, RefusesOffsetsOutsideItsData) {
  // Count 2, offset size 1, offsets 1, 2 and 4, then the data. Offsets count from 1, so item 1
  // spans 2 to 4, "bc".
  const std::vector<uint8_t> good = {0, 2, 1, 1, 2, 4, 'a', 'b', 'c'};
  const CffIndex index(ByteView(good), 0);
  EXPECT_EQ(index.Text(1), "bc");
  EXPECT_EQ(index.End(), good.size());
  EXPECT_THROW(index[2], DamagedData);
  // In turn: offset size 5, a first offset of 0, a first offset above the second, and two offsets
  // past the data. Either the constructor or the access may throw.
  for (auto [at, value] : {std::pair(2, 5), {3, 0}, {3, 3}, {4, 9}, {5, 5}}) {
    std::vector<uint8_t> bad = good;
    bad[at] = static_cast<uint8_t>(value);
    EXPECT_THROW(CffIndex(ByteView(bad), 0)[0], DamagedData) << at;
  }
}

TEST(CffTables, CharsetsEncodingsAndFDSelects) {
  for (const auto& table :
       {At3({0, 0, 7, 0, 8, 1, 0}), At3({1, 0, 7, 1, 1, 0, 9}), At3({2, 0, 7, 0, 1, 1, 0, 0, 0})}) {
    EXPECT_THAT(ReadCffCharset(ByteView(table), 3, 4, false), ElementsAre(0, 7, 8, 256));
  }
  EXPECT_THAT(ReadCffCharset({}, 1, 3, false), ElementsAre(0, 1, 229));
  EXPECT_THAT(ReadCffCharset({}, 1, 3, true), ElementsAre(0, 1, 2));

  // The range runs past the last code and the last glyph; a supplement follows.
  const auto sids = ReadCffEncoding(ByteView(At3({0x81, 1, 254, 5, 1, 9, 0, 7})), 3, {{0, 7, 8}});
  EXPECT_THAT((std::array{sids[254], sids[255], sids[9], sids[0]}), ElementsAre(7, 8, 7, 0));

  for (const auto& table : {At3({0, 1, 1, 2}), At3({2, 9, 255, 255, 1, 0, 1, 2, 0, 9}),
                            At3({3, 0, 2, 0, 0, 1, 0, 2, 2, 0, 9})}) {
    EXPECT_THAT(ReadCffFDSelect(ByteView(table), 3, 3), ElementsAre(1, 1, 2));
  }
  EXPECT_THROW(ReadCffFDSelect(ByteView(At3({1, 0, 0, 0})), 3, 3), DamagedData);
}

TEST(CffDictReader, ReadsEveryNumberFormAndResolvesBlends) {
  // The second entry blends 10 and 20 with deltas 1 and 2 for two masters, giving 10, 11 and 20,
  // 22.
  const std::vector<uint8_t> bytes = {30,  0xE2, 0xA5, 0xFF, 28, 0xFF, 0, 29, 0,
                                      1,   0,    0,    251,  0,  12,   7, 31, 149,
                                      159, 140,  141,  141,  16, 14,   6};
  CffDictReader dict{ByteView(bytes)};
  const auto values = [&] {
    std::vector<double> all;
    for (const CffOperand& operand : dict.Operands()) all.push_back(operand.value);
    return all;
  };
  ASSERT_TRUE(dict.Next());
  EXPECT_EQ(dict.Key(), CffKey::FontMatrix);
  EXPECT_THAT(values(), ElementsAre(-2.5, -256, 65536, -108));
  ASSERT_TRUE(dict.Next());
  EXPECT_EQ(dict.Masters(), 2u);
  EXPECT_THAT(values(), ElementsAre(10, 11, 20, 22));
  EXPECT_FALSE(dict.Next());
}

}  // namespace
}  // namespace kerjet
