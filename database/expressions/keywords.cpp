// Keywords are found by a hash of their letters, in a table four times as large as they need.
#include "keywords.h"

#include <array>

namespace krv {

namespace {

constexpr std::string_view kTexts[] = {
#define KRV_KEYWORD(name, text) text,
    KRV_KEYWORDS(KRV_KEYWORD, KRV_KEYWORD)
#undef KRV_KEYWORD
};
constexpr bool kAreFunctions[] = {
#define KRV_WORD(name, text) false,
#define KRV_FUNCTION(name, text) true,
    KRV_KEYWORDS(KRV_WORD, KRV_FUNCTION)
#undef KRV_WORD
#undef KRV_FUNCTION
        false,  // no keyword
};
constexpr size_t kCount = std::size(kTexts);
static_assert(kCount == static_cast<size_t>(Keyword::None));

constexpr size_t kLongest = [] {
  size_t longest = 0;
  for (std::string_view text : kTexts) longest = text.size() > longest ? text.size() : longest;
  return longest;
}();

constexpr char Capital(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }

constexpr size_t kSlots = 1024;

constexpr size_t FirstSlot(std::string_view word) {
  uint32_t hash = 2166136261u;
  for (char c : word) hash = (hash ^ static_cast<unsigned char>(Capital(c))) * 16777619u;
  return (hash ^ hash >> 15) % kSlots;
}

// Open addressing: a word lies in its first slot or in one of the next, before a free one.
constexpr auto kTable = [] {
  std::array<Keyword, kSlots> table;
  table.fill(Keyword::None);
  for (size_t n = 1; n < kCount; ++n) {
    size_t slot = FirstSlot(kTexts[n]);
    while (table[slot] != Keyword::None) slot = (slot + 1) % kSlots;
    table[slot] = static_cast<Keyword>(n);
  }
  return table;
}();

bool IsInCapitals(std::string_view word, std::string_view capitals) {
  if (word.size() != capitals.size()) return false;
  for (size_t i = 0; i < word.size(); ++i) {
    if (Capital(word[i]) != capitals[i]) return false;
  }
  return true;
}

}  // namespace

Keyword FindKeyword(std::string_view word) {
  if (word.size() > kLongest) return Keyword::None;
  for (size_t slot = FirstSlot(word); kTable[slot] != Keyword::None; slot = (slot + 1) % kSlots) {
    if (IsInCapitals(word, KeywordText(kTable[slot]))) return kTable[slot];
  }
  return Keyword::None;
}

bool IsFunctionName(Keyword keyword) { return kAreFunctions[static_cast<size_t>(keyword)]; }

std::string_view KeywordText(Keyword keyword) { return kTexts[static_cast<size_t>(keyword)]; }

}  // namespace krv
