#include "keywords.h"

#include <algorithm>

namespace kerjet {
namespace {

#define KERJET_TEXT(name) #name,
constexpr std::string_view kNames[] = {KERJET_KEYWORDS(KERJET_TEXT)};
#undef KERJET_TEXT

}  // namespace

std::string_view KeywordName(Keyword keyword) { return kNames[static_cast<size_t>(keyword)]; }

std::optional<Keyword> FindKeyword(std::string_view name) {
  const auto found = std::ranges::find(kNames, name);
  if (found == std::end(kNames)) return std::nullopt;
  return static_cast<Keyword>(found - kNames);
}

const Token& KeywordValues::Value(Keyword keyword) const {
  if (!Seen(keyword)) messages_->ParseFatal("/%s missing", KeywordName(keyword));
  return *Slot(keyword);
}

int32_t KeywordValues::KeywordInteger(Keyword keyword) const {
  if (Value(keyword).type != TokenType::Integer) BadValue(keyword);
  return Value(keyword).IntegerValue();
}

std::string_view KeywordValues::KeywordString(Keyword keyword) const {
  if (Value(keyword).type != TokenType::Text) BadValue(keyword);
  return Value(keyword).StringContents();
}

Vector<std::string_view> KeywordValues::Words(Keyword keyword) const {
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
