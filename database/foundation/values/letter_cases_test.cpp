/*
 * Compares ToCapitalLetter and ToSmallLetter with the Unicode data installed on the system, for
 * the code points from 0 to 0x10FFFF; without that data the test is skipped.
 */
#include "letter_cases.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <vector>

namespace krv {
namespace {

TEST(LetterCases, AreUnicodes) {
  std::ifstream file("/usr/share/unicode/UnicodeData.txt");
  if (!file) GTEST_SKIP() << "the package unicode-data isn't there";
  char32_t next = 0;
  const auto check = [&](char32_t c, char32_t capital, char32_t small) {
    // Characters between two listed ones have no counterpart, so they must give themselves.
    for (; next < c; ++next) {
      ASSERT_EQ(ToCapitalLetter(next), next);
      ASSERT_EQ(ToSmallLetter(next), next);
    }
    EXPECT_EQ(ToCapitalLetter(c), capital) << std::hex << uint32_t{c};
    EXPECT_EQ(ToSmallLetter(c), small) << std::hex << uint32_t{c};
    next = c + 1;
  };
  size_t pairs = 0;
  for (std::string line; std::getline(file, line);) {
    std::vector<std::string> columns(1);
    for (const char c : line) c == ';' ? void(columns.emplace_back()) : columns.back().push_back(c);
    if (columns[12].empty() && columns[13].empty()) continue;
    // An empty column stands for the character itself: the row of A has 0061 in column 13 and
    // nothing in 12, so its capital is 0x41.
    const auto number = [&](size_t column) {
      return static_cast<char32_t>(
          std::stoul(columns[columns[column].empty() ? 0 : column], nullptr, 16));
    };
    check(number(0), number(12), number(13));
    ++pairs;
  }
  check(0x10FFFF, 0x10FFFF, 0x10FFFF);
  EXPECT_GT(pairs, 2800u);
}

}  // namespace
}  // namespace krv
