/*
 * Splits PostScript text into tokens and converts tokens to numbers and strings. PsScanner::Next
 * hands out a whole string or array as one token, whose text is a view of the source without the
 * outer delimiters, so the source must outlive the tokens. Nothing inside is decoded until Number,
 * Text or Numbers is called, and a nested list is read by scanning a token's text again. PsEntries
 * builds on this to keep pairs of key and value.
 */
#include "ps_scanner.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "byte_view.h"

namespace kerjet {
namespace {

using Kind = PsToken::Kind;

bool IsBlank(char c) {
  return c == ' ' || c == '\n' || c == '\r' || c == '\t' || c == '\f' || c == '\0';
}

bool IsDelimiter(char c) {
  return c == '/' || c == '(' || c == ')' || c == '[' || c == ']' || c == '{' || c == '}' ||
         c == '<' || c == '>' || c == '%';
}

bool IsOctal(char c) { return c >= '0' && c <= '7'; }

// The whole text has to be used up, so 12pt is no number. Overflow and empty text fail as well.
template <typename T, typename... Options>
std::optional<T> ParseAll(std::string_view text, Options... options) {
  T value;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value, options...);
  return error == std::errc() && end == text.end() ? std::optional(value) : std::nullopt;
}

}  // namespace

std::optional<double> PsToken::Number() const {
  if (kind != Kind::Word) return std::nullopt;
  // Radix numbers, such as 16#FF for 255. An unreadable radix becomes 0 and fails the range test,
  // which also keeps from_chars within the bases it allows.
  if (const size_t mark = text.find('#'); mark != text.npos) {
    const int radix = ParseAll<int>(text.substr(0, mark)).value_or(0);
    if (radix < 2 || radix > 36) return std::nullopt;
    return ParseAll<int32_t>(text.substr(mark + 1), radix);
  }
  // from_chars accepts no plus sign, so one is skipped.
  const auto value = ParseAll<double>(text.substr(text.starts_with('+')));
  // The limit makes the cast in Integer well defined. It also turns away the words `inf` and
  // `nan`, which from_chars takes for numbers.
  return value && std::abs(*value) <= INT32_MAX ? value : std::nullopt;
}

std::optional<int32_t> PsToken::Integer() const {
  // Fractions are cut off towards zero: -2.9 gives -2.
  const auto value = Number();
  return value ? std::optional(static_cast<int32_t>(*value)) : std::nullopt;
}

String PsToken::Text() const {
  if (kind != Kind::String) return String(kind == Kind::Name ? text : "");
  String plain;
  for (size_t i = 0; i < text.size();) {
    char c = text[i++];
    if (c == '\\' && i < text.size()) {
      c = text[i++];
      // A backslash at the end of a line continues the string, and neither character is part of
      // it.
      if (c == '\n') continue;
      if (const size_t known = std::string_view("nrtbf").find(c); known != text.npos) {
        // The order must match that of the letters searched above. Any other escaped character,
        // such as a parenthesis, stands for itself.
        c = "\n\r\t\b\f"[known];
      } else if (IsOctal(c)) {
        int code = c - '0';
        // Takes at most three octal digits, so \1012 is the letter A (octal 101, or 65) followed
        // by a 2.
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
  // A single number is accepted as a list of one. Reading stops at the first member that isn't a
  // number, so [1 2 x 3] gives 1 and 2.
  if (kind != Kind::Array && kind != Kind::Word) return numbers;
  PsScanner members(text);
  while (const auto number = members.Next().Number()) numbers.push_back(*number);
  return numbers;
}

PsToken PsScanner::Next() {
  while (position_ < text_.size()) {
    const char c = text_[position_];
    if (c == '%') {
      position_ = std::min(text_.find_first_of("\r\n", position_), text_.size());
    } else if (IsBlank(c)) {
      ++position_;
    } else if (c == '(') {
      return ScanString();
    } else if (c == '[' || c == '{') {
      return ScanArray();
    } else if (c == '/') {
      ++position_;
      return {Kind::Name, ScanRegular()};
    } else {
      // A delimiter that opens nothing here, such as a stray bracket, becomes a word of its own.
      // ScanRegular would return nothing for it and not move on, and callers would loop forever.
      return {Kind::Word, IsDelimiter(c) ? text_.substr(position_++, 1) : ScanRegular()};
    }
  }
  return {};
}

std::string_view PsScanner::ScanRegular() {
  const size_t start = position_;
  while (position_ < text_.size() && !IsBlank(text_[position_]) && !IsDelimiter(text_[position_]))
    ++position_;
  return text_.substr(start, position_ - start);
}

PsToken PsScanner::ScanString() {
  const size_t start = ++position_;
  for (size_t depth = 1; position_ < text_.size();) {
    const char c = text_[position_++];
    // Skips the escaped character, so that \) doesn't close the string.
    if (c == '\\' && position_ < text_.size()) ++position_;
    if (c == '(') ++depth;
    if (c == ')' && --depth == 0) return {Kind::String, text_.substr(start, position_ - 1 - start)};
  }
  // An unclosed string uses up the rest of the text and gives an empty token, which reads as the
  // end.
  return {};
}

// Square brackets don't count inside procedures, where they need not pair up.
PsToken PsScanner::ScanArray() {
  const size_t start = position_ + 1;
  for (ptrdiff_t braces = 0, brackets = 0; position_ < text_.size();) {
    const char c = text_[position_];
    if (c == '(') {
      // Steps over the string as a whole, since brackets in it mean nothing.
      ScanString();
    } else if (c == '%') {
      position_ = std::min(text_.find_first_of("\r\n", position_), text_.size());
    } else {
      ++position_;
      braces += (c == '{') - (c == '}');
      // In [1 {]} 2] the inner bracket comes while braces is 1 and is ignored, so the array ends
      // at the last one.
      if (braces == 0) brackets += (c == '[') - (c == ']');
      if (braces == 0 && brackets == 0)
        return {Kind::Array, text_.substr(start, position_ - 1 - start)};
    }
  }
  return {};
}

// To be called right after the token before the data: exactly one separator is skipped, as any
// further blank already belongs to the data.
std::string_view PsScanner::TakeBinary(int64_t length) {
  const std::string_view bytes =
      platform::ByteView(text_).Slice(position_ + 1, static_cast<size_t>(length)).Text();
  position_ += 1 + bytes.size();
  return bytes;
}

String DecodeHex(std::string_view digits) {
  String bytes;
  bytes.reserve(digits.size() / 2);
  int high = -1;
  for (char c : digits) {
    // Setting bit 0x20 makes capitals small, so one test covers both cases.
    const int letter = (c | 0x20) - 'a';
    const int value = c >= '0' && c <= '9' ? c - '0' : letter >= 0 && letter < 6 ? letter + 10 : -1;
    if (value < 0) continue;
    if (high >= 0) bytes += static_cast<char>(high << 4 | value);
    // Holds the first digit of a pair until the second comes, across blanks: 4a 6F gives the bytes
    // 0x4A and 0x6F. An odd digit at the end is dropped.
    high = high < 0 ? value : -1;
  }
  return bytes;
}

void PsEntries::Read(const PsToken& key, PsScanner& scanner) {
  PsScanner ahead = scanner;
  const PsToken value = ahead.Next();
  if (!value) return;
  // Any other word is an operator and not a value, so it is left for the caller to read.
  if (value.kind == Kind::Word && !value.Number() && !value.Is("true") && !value.Is("false"))
    return;
  entries_.push_back({key.text, value});
  scanner = ahead;
}

PsToken PsEntries::operator[](std::string_view key) const {
  const auto found = std::ranges::find(entries_, key, &Entry::key);
  return found == entries_.end() ? PsToken() : found->value;
}

PsToken PsEntries::Nested(std::string_view key) const {
  for (const auto& [name, value] : entries_) {
    // A key can occur with a plain list and again with a list of lists. MMHandler needs the
    // latter, which has a number for each master.
    if (name == key && value.kind == Kind::Array &&
        PsScanner(value.text).Next().kind == Kind::Array)
      return value;
  }
  return {};
}

}  // namespace kerjet
