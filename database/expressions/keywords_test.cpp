#include "keywords.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

namespace krv {
namespace {

TEST(Keywords, KeepTheirNumbers) {
  const struct {
    const char* word;
    int number;
  } cases[] = {{"ACTION", 1},  {"END-EXEC", 74}, {"FROM", 90},  {"LIKE", 123},  {"MEMORY", 128},
               {"MINUS", 130}, {"select", 179},  {"Top", 202},  {"WHERE", 224}, {"ZONE", 229},
               {"INDEX", 237}, {"ABS", 266},     {"SQRT", 281}, {"END", 73}};
  for (const auto& c : cases) EXPECT_EQ(static_cast<int>(FindKeyword(c.word)), c.number) << c.word;
  for (const char* word : {"SELECTS", "", "ABSOLUTE"}) EXPECT_EQ(FindKeyword(word), Keyword::None);
}

TEST(Keywords, AreAllFoundInAnyCase) {
  for (int n = 1; n < static_cast<int>(Keyword::None); ++n) {
    const auto keyword = static_cast<Keyword>(n);
    std::string word(KeywordText(keyword));
    EXPECT_EQ(FindKeyword(word), keyword) << word;
    std::ranges::transform(word, word.begin(), [](unsigned char c) { return std::tolower(c); });
    EXPECT_EQ(FindKeyword(word), keyword) << word;
  }
}

}  // namespace
}  // namespace krv
