#include "ps_scanner.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <utility>

#include "byte_view.h"

namespace kerjet {
namespace {

using Kind = PsToken::Kind;
using Fault = PsToken::Fault;

constexpr std::string_view kBlanks{"\0\t\n\f\r ", 6};
constexpr std::string_view kDelimiters = "%()/<>[]{}";

constexpr std::array<bool, 256> SetOf(std::string_view members) {
  std::array<bool, 256> set{};
  for (char member : members) set[static_cast<uint8_t>(member)] = true;
  return set;
}

bool IsDelimiter(char c) {
  static constexpr auto kSet = SetOf(kDelimiters);
  return kSet[static_cast<uint8_t>(c)];
}

bool IsRegular(char c) { return !IsPsBlank(c) && !IsDelimiter(c); }

bool IsOctal(char c) { return c >= '0' && c <= '7'; }

bool IsASCII85(char c) { return (c >= '!' && c <= 'u') || c == 'z'; }

// The value of a digit of any base; 36 for other characters.
int DigitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  const int letter = (c | 0x20) - 'a';
  return letter >= 0 && letter < 26 ? 10 + letter : 36;
}

bool Skip(std::string_view& text, std::string_view oneOf) {
  const bool found = !text.empty() && oneOf.find(text[0]) != std::string_view::npos;
  text.remove_prefix(found);
  return found;
}

bool SkipDigits(std::string_view& text, int base = 10) {
  const size_t before = text.size();
  while (!text.empty() && DigitValue(text[0]) < base) text.remove_prefix(1);
  return text.size() != before;
}

Kind ClassifyWord(std::string_view word) {
  const bool isSigned = Skip(word, "+-");
  const bool whole = SkipDigits(word);
  if (whole && !isSigned && Skip(word, "#"))
    return SkipDigits(word, 36) && word.empty() ? Kind::Integer : Kind::Word;
  if (whole && word.empty()) return Kind::Integer;
  const bool fraction = Skip(word, ".") && SkipDigits(word);
  if (!whole && !fraction) return Kind::Word;
  if (Skip(word, "eE")) {
    Skip(word, "+-");
    if (!SkipDigits(word)) return Kind::Word;
  }
  return word.empty() ? Kind::Real : Kind::Word;
}

template <typename T, typename... Options>
std::optional<T> ParseAll(std::string_view text, Options... options) {
  T value;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value, options...);
  return error == std::errc() && end == text.end() ? std::optional(value) : std::nullopt;
}

}  // namespace

std::optional<double> PsToken::Number() const {
  if (!IsNumber()) return std::nullopt;
  if (const size_t mark = text.find('#'); mark != text.npos) {
    const int radix = ParseAll<int>(text.substr(0, mark)).value_or(0);
    if (radix < 2 || radix > 36) return std::nullopt;
    return ParseAll<int32_t>(text.substr(mark + 1), radix);
  }
  const auto value = ParseAll<double>(text.substr(text.starts_with('+')));
  return value && std::abs(*value) <= INT32_MAX ? value : std::nullopt;
}

std::optional<int32_t> PsToken::Integer() const {
  const auto value = Number();
  return value ? std::optional(static_cast<int32_t>(*value)) : std::nullopt;
}

int32_t PsToken::IntegerValue() const {
  int64_t value = 0, base = 10;
  for (char c : text) {
    if (c == '#') {
      base = std::min<int64_t>(std::exchange(value, 0), 36);
    } else if (c != '+' && c != '-') {
      value = std::min<int64_t>(value * base + DigitValue(c), INT32_MAX);
    }
  }
  return static_cast<int32_t>(text.starts_with('-') ? -value : value);
}

String PsToken::Text() const {
  if (kind != Kind::String) return String(kind == Kind::Name ? text : "");
  String plain;
  for (size_t i = 0; i < text.size();) {
    char c = text[i++];
    if (c == '\\' && i < text.size()) {
      c = text[i++];
      if (c == '\n') continue;
      if (const size_t known = std::string_view("nrtbf").find(c); known != text.npos) {
        c = "\n\r\t\b\f"[known];
      } else if (IsOctal(c)) {
        int code = c - '0';
        for (int digits = 1; digits < 3 && i < text.size() && IsOctal(text[i]); ++digits)
          code = code * 8 + text[i++] - '0';
        c = static_cast<char>(code);
      }
    }
    plain += c;
  }
  return plain;
}

Vector<double> PsToken::Numbers() const {
  Vector<double> numbers;
  if (!IsList() && !IsNumber()) return numbers;
  PsScanner members(text);
  while (const auto number = members.Next().Number()) numbers.push_back(*number);
  return numbers;
}

PsToken PsScanner::Next() {
  const PsToken token = ScanToken();
  return nesting_ == Nesting::Whole && token.Is("<<") ? ScanDictionary() : token;
}

PsToken PsScanner::ScanToken() {
  while (position_ < text_.size()) {
    switch (const char c = text_[position_]) {
      case '%':
        SkipComment();
        if (position_ == text_.size()) return {Kind::End, {}, Fault::Unclosed};
        break;
      case '(':
        return ScanString();
      case '[':
      case '{':
        return ScanList();
      case '<':
        return ScanAngleBracket();
      case '/':
        return ScanName();
      default:
        if (!IsPsBlank(c)) return ScanWord();
        ++position_;
    }
  }
  return {};
}

void PsScanner::SkipComment() {
  position_ = std::min(text_.find_first_of("\r\n", position_), text_.size());
}

std::string_view PsScanner::ScanRegular() {
  const size_t start = position_;
  while (position_ < text_.size() && IsRegular(text_[position_])) ++position_;
  return text_.substr(start, position_ - start);
}

PsToken PsScanner::ScanWord() {
  const size_t start = position_;
  if (!IsDelimiter(text_[start])) {
    const std::string_view word = ScanRegular();
    return {ClassifyWord(word), word};
  }
  ++position_;
  if (nesting_ == Nesting::Whole) ScanRegular();
  return {Kind::Word, text_.substr(start, position_ - start)};
}

PsToken PsScanner::ScanName() {
  const bool immediate = Rest().starts_with("//");
  position_ += immediate ? 2 : 1;
  return {immediate ? Kind::ImmediateName : Kind::Name, ScanRegular()};
}

PsToken PsScanner::ScanString() {
  const size_t start = ++position_;
  for (size_t depth = 1; position_ < text_.size();) {
    const char c = text_[position_++];
    if (c == '\\' && position_ < text_.size()) ++position_;
    if (c == '(') ++depth;
    if (c == ')' && --depth == 0) return {Kind::String, text_.substr(start, position_ - 1 - start)};
  }
  return {Kind::End, {}, Fault::Unclosed};
}

PsToken PsScanner::ScanList() {
  const Kind kind = text_[position_] == '[' ? Kind::Array : Kind::Procedure;
  const bool countsBraces = kind == Kind::Procedure || nesting_ == Nesting::Open;
  const size_t start = position_ + 1;
  for (size_t braces = 0, brackets = 0; position_ < text_.size();) {
    const char c = text_[position_];
    if (c == '(') {
      ScanString();
    } else if (c == '%') {
      SkipComment();
    } else {
      ++position_;
      if (c == '{') braces += countsBraces;
      if (c == '}' && braces > 0) --braces;
      if (braces == 0) brackets += (c == '[') - (c == ']');
      if (braces == 0 && brackets == 0) return {kind, text_.substr(start, position_ - 1 - start)};
    }
  }
  return {Kind::End, {}, Fault::Unclosed};
}

PsToken PsScanner::ScanAngleBracket() {
  const std::string_view rest = Rest();
  if (rest.starts_with("<<")) {
    position_ += 2;
    return {Kind::Word, rest.substr(0, 2)};
  }
  const bool isHex = !rest.starts_with("<~");
  const size_t start = isHex ? 1 : 2;
  size_t end = start;
  while (end < rest.size() &&
         (IsPsBlank(rest[end]) || (isHex ? IsHexDigit(rest[end]) : IsASCII85(rest[end]))))
    ++end;
  const std::string_view closing = isHex ? ">" : "~>", found = rest.substr(end, closing.size());
  if (found == closing) {
    position_ += end + closing.size();
    return {isHex ? Kind::HexString : Kind::ASCII85String, rest.substr(start, end - start)};
  }
  ++position_;
  const Fault fault = closing.starts_with(found) ? Fault::Unclosed
                      : isHex                    ? Fault::BadHexDigit
                      : found[0] == '~'          ? Fault::BadASCII85End
                                                 : Fault::BadASCII85Digit;
  return {Kind::Word, rest.substr(0, 1), fault};
}

// Begins after the first "<<".
PsToken PsScanner::ScanDictionary() {
  const size_t start = position_;
  for (size_t depth = 1; position_ < text_.size();) {
    const char c = text_[position_];
    if (c == '(') {
      ScanString();
    } else if (c == '%') {
      SkipComment();
    } else if (c == '<') {
      const PsToken token = ScanAngleBracket();
      if (token.fault != Fault::None) return token;
      depth += token.Is("<<");
    } else if (Rest().starts_with(">>")) {
      position_ += 2;
      if (--depth == 0) return {Kind::Dictionary, text_.substr(start, position_ - 2 - start)};
    } else {
      ++position_;
    }
  }
  return {Kind::End, {}, Fault::Unclosed};
}

std::string_view PsScanner::TakeBinary(int64_t length) {
  const std::string_view bytes =
      platform::ByteView(text_).Slice(position_ + 1, static_cast<size_t>(length)).Text();
  position_ += 1 + bytes.size();
  return bytes;
}

bool IsPsBlank(char c) {
  static constexpr auto kSet = SetOf(kBlanks);
  return kSet[static_cast<uint8_t>(c)];
}

bool IsHexDigit(char c) { return DigitValue(c) < 16; }

String DecodeHex(std::string_view digits) {
  String bytes;
  bytes.reserve(digits.size() / 2);
  int high = -1;
  for (char c : digits) {
    const int value = DigitValue(c);
    if (value >= 16) continue;
    if (high >= 0) bytes += static_cast<char>(high << 4 | value);
    high = high < 0 ? value : -1;
  }
  return bytes;
}

}  // namespace kerjet
