/*
 * Maps the names of keys to enumerators and back, and turns the tokens stored for them into
 * integers, strings, words and numbers. The readers go through Value, so a missing key is fatal
 * before its type is looked at. Strings and words are views of the token's text.
 */
#include "keywords.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace kerjet {
namespace {

#define KERJET_TEXT(name) #name,
// Comes from the same list as the enumeration, so a name's index is its keyword's value. Count has
// no name here.
constexpr std::string_view kNames[] = {KERJET_KEYWORDS(KERJET_TEXT)};
#undef KERJET_TEXT

}  // namespace

std::string_view KeywordName(Keyword keyword) { return kNames[static_cast<size_t>(keyword)]; }

std::optional<Keyword> FindKeyword(std::string_view name) {
  const auto found = std::ranges::find(kNames, name);
  if (found == std::end(kNames)) return std::nullopt;
  return static_cast<Keyword>(found - kNames);
}

std::optional<double> ParseDecimal(std::string_view word) {
  // from_chars accepts no leading plus sign.
  if (word.starts_with('+')) word.remove_prefix(1);
  double value = 0;
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value);
  // from_chars also reads "inf" and "nan"; the negated comparison rejects both, as a NaN is never
  // less than anything. "12x" fails because the end isn't reached.
  if (error != std::errc() || end != word.data() + word.size() || !(std::abs(value) < 1e30))
    return std::nullopt;
  return value;
}

const PsToken& KeywordValues::Value(Keyword keyword) const {
  if (!Seen(keyword)) messages_->ParseFatal("/%s missing", KeywordName(keyword));
  return *Slot(keyword);
}

int32_t KeywordValues::KeywordInteger(Keyword keyword) const {
  if (Value(keyword).kind != PsToken::Kind::Integer) BadValue(keyword);
  return Value(keyword).IntegerValue();
}

std::string_view KeywordValues::KeywordString(Keyword keyword) const {
  if (Value(keyword).kind != PsToken::Kind::String) BadValue(keyword);
  return Value(keyword).text;
}

Vector<std::string_view> KeywordValues::Words(Keyword keyword) const {
  // Brackets and slashes separate words as spaces do: "[[0 1][/a 2]]" gives 0, 1, a and 2.
  constexpr std::string_view kSeparators = " \t\r\n\f[]{}/";
  if (!Value(keyword).IsList()) BadValue(keyword);
  const std::string_view text = Value(keyword).text;
  Vector<std::string_view> words;
  for (size_t at = 0; (at = text.find_first_not_of(kSeparators, at)) != text.npos;
       at += words.back().size()) {
    words.push_back(text.substr(at, text.find_first_of(kSeparators, at) - at));
  }
  return words;
}

Vector<double> KeywordValues::ReadNumberArray(Keyword keyword, size_t most) const {
  Vector<double> numbers;
  for (std::string_view word : Words(keyword)) {
    // Tested before the word is parsed, so words past the limit are dropped unchecked, and exactly
    // `most` numbers give no warning.
    if (numbers.size() == most) {
      messages_->ParseWarning("/%s array too big (truncated)", KeywordName(keyword));
      break;
    }
    const std::optional<double> number = ParseDecimal(word);
    if (!number) BadValue(keyword);
    numbers.push_back(*number);
  }
  return numbers;
}

}  // namespace kerjet
