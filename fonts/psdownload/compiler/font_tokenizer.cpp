// An eexec section has no length: it ends where its text closes the file. So all that follows
// "eexec" is decrypted at once, and the place to go on in the outer text is worked out at the end.

#include "font_tokenizer.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

#include "type1_cipher.h"

namespace kerjet {
namespace {

// Each costs a copy of the rest of the program. A synthetic font has two or three.
constexpr size_t kMaxEexecSections = 8;

constexpr uint8_t kPfbMarker = 0x80;
constexpr uint8_t kPfbEnd = 3;
constexpr size_t kPfbHeaderSize = 6;  // marker, type, length of 4 bytes

bool IsSpace(char c) { return c <= ' ' && kWhiteSpace.find(c) != std::string_view::npos; }

bool EndsWord(char c) {
  static constexpr auto kEnds = [] {
    std::array<bool, 256> ends{};
    for (std::string_view set : {kWhiteSpace, std::string_view("%()/<>[]{}")}) {
      for (char end : set) ends[end] = true;
    }
    return ends;
  }();
  return kEnds[static_cast<uint8_t>(c)];
}

// 36 for what is no digit in any base.
int DigitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  const int letter = (c | 0x20) - 'a';
  return letter >= 0 && letter < 26 ? 10 + letter : 36;
}

bool IsHexDigit(char c) { return DigitValue(c) < 16; }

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

TokenType ClassifyWord(std::string_view word) {
  const bool isSigned = Skip(word, "+-");
  const bool whole = SkipDigits(word);
  if (whole && !isSigned && Skip(word, "#"))
    return SkipDigits(word, 36) && word.empty() ? TokenType::Integer : TokenType::Word;
  if (whole && word.empty()) return TokenType::Integer;
  const bool fraction = Skip(word, ".") && SkipDigits(word);
  if (!whole && !fraction) return TokenType::Word;
  if (Skip(word, "eE")) {
    Skip(word, "+-");
    if (!SkipDigits(word)) return TokenType::Word;
  }
  return word.empty() ? TokenType::Real : TokenType::Word;
}

Bytes JoinPfbSegments(platform::LittleEndianView file) {
  Bytes program;
  while (file.Has(0, kPfbHeaderSize) && file.U8(0) == kPfbMarker && file.U8(1) != kPfbEnd) {
    const size_t size = std::min<size_t>(file.U32(2), file.Size() - kPfbHeaderSize);
    PutBytes(program, file.Slice(kPfbHeaderSize, size).Bytes());
    file = file.From(kPfbHeaderSize + size);
  }
  return program;
}

Bytes DecodeHex(std::string_view text) {
  Bytes bytes;
  bytes.reserve(text.size() / 2);
  int high = -1;
  for (char c : text) {
    if (!IsHexDigit(c)) continue;
    if (high >= 0) bytes.push_back(static_cast<uint8_t>(high << 4 | DigitValue(c)));
    high = high >= 0 ? -1 : DigitValue(c);
  }
  return bytes;
}

}  // namespace

int32_t Token::IntegerValue() const {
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

double Token::RealValue() const {
  return type == TokenType::Integer ? IntegerValue() : ParseDecimal(text).value_or(0);
}

std::optional<double> ParseDecimal(std::string_view word) {
  Skip(word, "+");
  double value = 0;
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value);
  if (error != std::errc() || end != word.data() + word.size() || !(std::abs(value) < 1e30))
    return std::nullopt;
  return value;
}

FontTokenizer::FontTokenizer(platform::ByteView program, CompilerMessages& messages)
    : messages_(messages), rest_(program.Text()) {
  if (!program.Empty() && program.U8(0) == kPfbMarker)
    rest_ = Keep(JoinPfbSegments(platform::LittleEndianView(rest_)));
}

std::string_view FontTokenizer::Keep(Bytes bytes) {
  return platform::ByteView(buffers_.emplace_back(std::move(bytes))).Text();
}

char FontTokenizer::Take() {
  if (rest_.empty()) messages_.CompilerFatal("premature end of input");
  const char c = rest_[0];
  rest_.remove_prefix(1);
  return c;
}

Token FontTokenizer::NextToken() {
  while (!rest_.empty() && (IsSpace(rest_[0]) || rest_[0] == '%')) {
    if (Take() == '%') SkipComment();
  }
  if (rest_.empty()) return {};
  const char* start = rest_.data();
  Token token = {Scan(), {}};
  token.text = {start, rest_.data()};
  if (token.type == TokenType::Word) token.type = ClassifyWord(token.text);
  return token;
}

TokenType FontTokenizer::Scan() {
  switch (Take()) {
    case '(':
      SkipString();
      return TokenType::Text;
    case '[':
      SkipBracketed('[', ']');
      return TokenType::Array;
    case '{':
      SkipBracketed('{', '}');
      return TokenType::Procedure;
    case '<':
      if (!Skip(rest_, "<")) return ScanAngleBracket();
      SkipDictionary();
      return TokenType::Dictionary;
    case '/': {
      const bool immediate = Skip(rest_, "/");
      SkipRegular();
      return immediate ? TokenType::ImmediateName : TokenType::LiteralName;
    }
    default:
      SkipRegular();
      return TokenType::Word;
  }
}

TokenType FontTokenizer::ScanAngleBracket() {
  if (!Skip(rest_, "~")) {
    for (char c; (c = Take()) != '>';) {
      if (!IsHexDigit(c) && !IsSpace(c)) messages_.CompilerFatal("bad hex string");
    }
    return TokenType::HexText;
  }
  for (char c; (c = Take()) != '~';) {
    if ((c < '!' || c > 'u') && c != 'z' && !IsSpace(c))
      messages_.CompilerFatal("bad ASCII85 character");
  }
  if (Take() != '>') messages_.CompilerFatal("bad ASCII85 termination");
  return TokenType::ASCII85Text;
}

void FontTokenizer::SkipRegular() { rest_ = {std::ranges::find_if(rest_, EndsWord), rest_.end()}; }

void FontTokenizer::SkipComment() {
  while (!Skip(rest_, "\r\n")) Take();
}

void FontTokenizer::SkipString() {
  for (size_t depth = 1; depth > 0;) {
    const char c = Take();
    if (c == '\\') Take();
    depth += (c == '(') - (c == ')');
  }
}

void FontTokenizer::SkipBracketed(char open, char close) {
  for (size_t depth = 1; depth > 0;) {
    const char c = Take();
    if (c == '%') SkipComment();
    if (c == '(') SkipString();
    depth += (c == open) - (c == close);
  }
}

void FontTokenizer::SkipDictionary() {
  for (size_t depth = 1; depth > 0;) {
    const char c = Take();
    if (c == '%') SkipComment();
    if (c == '(') SkipString();
    if (c == '>' && Skip(rest_, ">")) --depth;
    if (c != '<') continue;
    if (Skip(rest_, "<")) {
      ++depth;
    } else {
      ScanAngleBracket();
    }
  }
}

void FontTokenizer::SkipToToken(std::string_view word) {
  for (Token token; !(token = NextToken()).IsWord(word);) {
    if (token.type == TokenType::End) messages_.CompilerFatal("premature EOF");
  }
}

platform::ByteView FontTokenizer::ReadBytes(size_t count) {
  if (Take() == '\r') Skip(rest_, "\n");
  if (count > rest_.size()) messages_.CompilerFatal("premature end of input");
  const platform::ByteView bytes(rest_.substr(0, count));
  rest_.remove_prefix(count);
  return bytes;
}

platform::ByteView FontTokenizer::ReadHexBytes() {
  const std::string_view digits = rest_.substr(0, rest_.find('>'));
  rest_.remove_prefix(digits.size());
  return platform::ByteView(Keep(DecodeHex(digits)));
}

void FontTokenizer::StartEexec() {
  if (buffers_.size() > kMaxEexecSections) messages_.CompilerFatal("too many eexec sections");
  while (Skip(rest_, " \t\r\n")) continue;
  const bool hex = std::ranges::all_of(rest_.substr(0, Type1Cipher::kLeadBytes), [](char c) {
    return IsHexDigit(c) || (c != 0 && IsSpace(c));
  });
  Bytes plain = hex ? DecodeHex(rest_) : Bytes(rest_.begin(), rest_.end());
  Type1Cipher(Type1Cipher::kEexecKey).DecryptInPlace(plain);
  sections_.push_back({rest_, plain.size(), hex});
  rest_ = Keep(std::move(plain));
  for (int i = 0; i < Type1Cipher::kLeadBytes; ++i) Take();
}

void FontTokenizer::EndEexec() {
  if (sections_.empty()) return;
  Take();  // what ended "closefile"
  const Section section = sections_.back();
  sections_.pop_back();
  const size_t used = section.plainSize - rest_.size();
  rest_ = section.outer;
  if (!section.hex) return rest_.remove_prefix(used);
  for (size_t digits = 2 * used; digits > 0;) digits -= IsHexDigit(Take());
}

}  // namespace kerjet
