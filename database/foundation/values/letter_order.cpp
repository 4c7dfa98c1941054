// letter_order.inc lists the characters in their order, as hexadecimal numbers. Behind a blank comes the
// next letter, behind a comma another form of the same one; the marks stand in front of the first letter.
// "3B3-3B5" are three that follow one another. A capital isn't listed where the order knows its case.

#include "letter_order.h"

#include <charconv>
#include <string_view>
#include <vector>

#include "characters.h"

namespace krv {

namespace {

constexpr std::string_view kOrder =
#include "letter_order.inc"
    ;

std::vector<TTextWeight> ReadOrder() {
  constexpr size_t kCharacters = 0x10000;
  std::vector<TTextWeight> weights(kCharacters);
  TTextWeight last;
  const char* at = kOrder.data();
  const char* const end = at + kOrder.size();
  const auto readNumber = [&] {
    constexpr int kHexadecimal = 16;
    uint16_t number = 0;
    at = std::from_chars(at, end, number, kHexadecimal).ptr;
    return size_t{number};
  };
  while (at != end) {
    if (*at == '\n') ++at;
    const bool isLetter = *at++ == ' ';
    const size_t first = readNumber();
    const size_t until = at != end && *at == '-' ? (++at, readNumber()) : first;
    for (size_t c = first; c <= until; ++c) {
      last = isLetter ? TTextWeight{static_cast<uint16_t>(last.letter + 1)}
                      : TTextWeight{last.letter, static_cast<uint16_t>(last.accent + 1)};
      weights[c] = last;
    }
  }
  constexpr size_t kLastCapital = 0x42F;  // that LowerOf knows
  for (size_t c = 1; c <= kLastCapital; ++c) {
    const char16_t lower = LowerOf(static_cast<char16_t>(c));
    if (lower != c) weights[c] = {weights[lower].letter, weights[lower].accent, 1};
  }
  return weights;
}

}  // namespace

const TTextWeight* GetWideTextWeights() {
  static const auto& weights = *new std::vector<TTextWeight>(ReadOrder());
  return weights.data();
}

}  // namespace krv
