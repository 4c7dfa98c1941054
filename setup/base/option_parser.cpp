#include "option_parser.h"

#include <algorithm>
#include <cstdio>
#include <limits>

#include "ignoring_case.h"
#include "paths.h"

namespace dorwin {
namespace {

using namespace message;
using enum CBsrOptionParser::TokenEnd;

constexpr size_t kNowhere = std::string_view::npos;

// The value of a hexadecimal digit; at least 16 for any other character.
uint32_t DigitValue(char c) {
  return static_cast<uint32_t>(std::string_view("0123456789abcdef").find(platform::LowerCase(c)));
}

size_t CharacterCount(std::string_view utf8) {
  return static_cast<size_t>(
      std::ranges::count_if(utf8, [](char c) { return (c & 0xC0) != 0x80; }));
}

}  // namespace

std::string FormatGuid(const Guid& guid, bool braces) {
  const auto& b = guid.bytes;
  char text[40];
  std::snprintf(text, sizeof text, "%s%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X%s",
                braces ? "{" : "", guid.first, guid.second, guid.third, b[0], b[1], b[2], b[3],
                b[4], b[5], b[6], b[7], braces ? "}" : "");
  return text;
}

void CBsrOptionParser::SetText(std::string text) {
  text_ = std::move(text);
  position_ = tokenStart_ = 0;
}

char CBsrOptionParser::SkipBlanks() {
  while (IsBlank()) ++position_;
  return Peek();
}

bool CBsrOptionParser::AtOptionEnd() const {
  return AtEnd() || IsBlank() || switchCharacters.find(Peek()) != kNowhere;
}

bool CBsrOptionParser::MatchChar(char c, unsigned flags) {
  if (flags & kSkipBlanks) SkipBlanks();
  if (AtEnd() || Peek() != c) return false;
  ++position_;
  if (flags & kSkipBlanks) SkipBlanks();
  return true;
}

void CBsrOptionParser::ExpectChar(char c, unsigned flags) {
  if (MatchChar(c, flags)) return;
  StartToken();
  RaiseAtToken(kBadSpecification, NextBlank);
}

void CBsrOptionParser::RaiseAtToken(int code, TokenEnd end) const {
  const size_t blank = text_.find_first_of(" \t", tokenStart_);
  const size_t ends[] = {kNowhere, blank, position_, std::min(blank, position_)};
  throw CBsrException(code, text_.substr(tokenStart_, ends[static_cast<int>(end)] - tokenStart_));
}

bool CBsrOptionParser::Switch(char) { RaiseAtToken(kBadSpecification, Position); }

void CBsrOptionParser::ParseOptions(std::string& context) {
  lastError_ = 0;
  while (SkipBlanks() == '/' || Peek() == '-') {
    StartToken();
    const size_t optionStart = position_++;
    try {
      if (!Switch(platform::LowerCase(Take()))) throw CBsrException(kInvalidOption);
      if (!AtOptionEnd()) throw CBsrException(kBadOptionArgument);
    } catch (const CBsrException& error) {
      if (error.code < kGenericError) throw;
      lastError_ = error.code;
      while (!AtOptionEnd()) ++position_;
      const std::string outer = context;
      context += outer.empty() ? "option " : ", option ";
      context += text_.substr(optionStart, position_ - optionStart);
      OptionError(error);
      context = outer;
    }
  }
}

void CBsrOptionParser::BeginItem(unsigned flags) {
  if (flags & kSkipBlanks) SkipBlanks();
  StartToken();
}

uint32_t CBsrOptionParser::ReadDigits(uint32_t base, unsigned flags, uint32_t maximum,
                                      int noDigitError) {
  constexpr uint64_t kLargest = std::numeric_limits<uint32_t>::max();
  if (DigitValue(Peek()) >= base) RaiseAtToken(noDigitError, NextBlank);
  uint64_t value = 0;
  while (DigitValue(Peek()) < base)
    value = std::min(value * base + DigitValue(Take()), kLargest + 1);
  if (flags & kSaturate) value = std::min(value, kLargest);
  if (value > (maximum ? maximum : kLargest)) RaiseAtToken(kValueOutOfRange, Position);
  if (flags & kSkipBlanks) SkipBlanks();
  return static_cast<uint32_t>(value);
}

uint32_t CBsrOptionParser::ReadDecimal(unsigned flags, uint32_t maximum) {
  BeginItem(flags);
  return ReadDigits(10, flags, maximum, kDecimalExpected);
}

uint32_t CBsrOptionParser::ReadUnsigned(unsigned flags, uint32_t maximum) {
  BeginItem(flags);
  uint32_t base = (flags & kOctal) && Peek() == '0' ? 8 : 10;
  if (flags & kHexadecimal) base = 16;
  if (Peek() == '0' && platform::LowerCase(Peek(1)) == 'x') {
    position_ += 2;
    base = 16;
  }
  return ReadDigits(base, flags, maximum, kNumberExpected);
}

int32_t CBsrOptionParser::ReadSigned(unsigned flags, uint32_t maximum) {
  BeginItem(flags);
  const bool negative = MatchChar('-');
  if (!negative) MatchChar('+');
  const int64_t largest = int64_t{std::numeric_limits<int32_t>::max()} + negative;
  const int64_t magnitude = ReadDigits(10, flags & ~kSkipBlanks, maximum, kDecimalExpected);
  if (magnitude > largest && !(flags & kSaturate)) RaiseAtToken(kValueOutOfRange, Position);
  if (flags & kSkipBlanks) SkipBlanks();
  return static_cast<int32_t>(std::min(magnitude, largest) * (negative ? -1 : 1));
}

size_t CBsrOptionParser::ReadHexBytes(std::span<uint8_t> bytes, unsigned flags) {
  BeginItem(flags);
  const size_t wanted = 2 * bytes.size();
  size_t digits = 0;
  while (digits < wanted && DigitValue(Peek(digits)) < 16) ++digits;
  if (digits < wanted && (flags & kAllDigits)) RaiseAtToken(kNumberExpected, NextBlank);
  std::ranges::fill(bytes, 0);
  for (size_t place = wanted - digits; place < wanted; ++place)
    bytes[place / 2] |= static_cast<uint8_t>(DigitValue(Take()) << (place % 2 ? 0 : 4));
  return (digits + 1) / 2;
}

Guid CBsrOptionParser::ReadGuid(unsigned flags) {
  BeginItem(flags);
  if (flags & kBraces) ExpectChar('{');
  Guid guid;
  guid.first = ReadUnsigned(kHexadecimal);
  ExpectChar('-');
  for (uint16_t* field : {&guid.second, &guid.third}) {
    *field = static_cast<uint16_t>(ReadUnsigned(kHexadecimal, 0xFFFF));
    ExpectChar('-');
  }
  ReadHexBytes(std::span(guid.bytes).first(2), 0);
  ExpectChar('-');
  ReadHexBytes(std::span(guid.bytes).subspan(2), 0);
  if (flags & kBraces) ExpectChar('}');
  if (flags & kSkipBlanks) SkipBlanks();
  return guid;
}

// Reads the escape at the position. A backslash that begins no escape is dropped.
void CBsrOptionParser::ReadEscape(std::string& out) {
  constexpr std::string_view kLetters = "\"'?\\abfrtv", kMeanings = "\"'?\\\a\b\f\r\t\v";
  ++position_;
  uint32_t value = 0;
  if (kLetters.find(Peek()) != kNowhere) {
    out += kMeanings[kLetters.find(Take())];
  } else if (MatchChar('n')) {
    out += "\r\n";
  } else if (MatchChar('x')) {
    while (DigitValue(Peek()) < 16) value = value * 16 + DigitValue(Take());
    out += static_cast<char>(value);
  } else if (DigitValue(Peek()) < 8) {
    for (int i = 0; i < 3 && DigitValue(Peek()) < 8; ++i) value = value * 8 + DigitValue(Take());
    out += static_cast<char>(value);
  }
}

// CR, LF, or the two in either order.
bool CBsrOptionParser::TakeLineBreak(std::string& out) {
  if (Peek() != '\r' && Peek() != '\n') return false;
  MatchChar(Take() == '\r' ? '\n' : '\r');
  out += "\r\n";
  return true;
}

// Behind a closing quote: whether another quoted piece follows, whose opening quote is then taken.
bool CBsrOptionParser::ContinuesAfterQuote(std::string& out, unsigned flags) {
  do {
    if (flags & kSkipBlanks) SkipBlanks();
  } while ((flags & kLineBreaks) && TakeLineBreak(out));
  return MatchChar('"');
}

// Returns 0, or the number of the error.
int CBsrOptionParser::ScanString(std::string& out, unsigned flags, size_t maximumLength) {
  const bool quoted = MatchChar('"'), asWritten = flags & kAsWritten;
  const auto fits = [&] { return CharacterCount(out) <= maximumLength; };
  if (!StringBegin(out)) return kBadSpecification;
  if (quoted && asWritten) out += '"';
  while (fits()) {
    if (AtEnd() || (!quoted && (flags & kEndAtBlank) && IsBlank()))
      return quoted ? kNoEndOfString : StringEnd(out) ? 0 : kBadSpecification;
    if (Peek() == '\\' && asWritten) {
      out += Take();
      if (!AtEnd()) out += Take();
    } else if (Peek() == '\\') {
      if (!StringEscape(out)) ReadEscape(out);
    } else if (quoted && MatchChar('"')) {
      if (ContinuesAfterQuote(out, flags)) continue;
      if (asWritten) out += '"';
      return fits() ? 0 : kStringTooLong;
    } else if (static_cast<uint8_t>(Peek()) >= ' ') {
      out += Take();
    } else if (!(flags & kLineBreaks) || !TakeLineBreak(out)) {
      return kNoEndOfString;
    }
  }
  return kStringTooLong;
}

std::string CBsrOptionParser::ReadString(unsigned flags, size_t maximumLength) {
  const bool afterBlank = IsBlank();
  BeginItem(flags);
  if (AtEnd() || (afterBlank && (flags & kEndAtBlank) && Peek() != '"'))
    RaiseAtToken(kMissingSpecification, EndOfText);
  if ((flags & kQuotesRequired) && Peek() != '"') RaiseAtToken(kBadSpecification, EndOfText);
  std::string text;
  if (const int error = ScanString(text, flags, maximumLength)) {
    StringEnd(text);
    RaiseAtToken(error, EndOfText);
  }
  return text;
}

// Moves past quotes and returns the next character of a file specification, still untaken; 0 at the
// specification's end.
char CBsrOptionParser::NextFileCharacter(bool& quoted, bool fixed) {
  while (MatchChar('"')) {
    if (fixed) continue;
    if (std::exchange(quoted, !quoted)) return '\0';
  }
  if (quoted) return Peek() == '/' ? '\\' : Peek();
  return std::string_view("/ \t\n\v\f\r<>|").find(Peek()) == kNowhere ? Peek() : '\0';
}

std::string CBsrOptionParser::ReadHostPath() {
  std::string path;
  MatchChar('"');
  while (!AtEnd() && (!MatchChar('"') || Peek() == '"')) path += Take();
  return path;
}

CBsrOptionParser::FileSpec CBsrOptionParser::ReadFileSpec(unsigned flags,
                                                          std::string_view defaultExtension,
                                                          std::string_view baseFolder) {
  BeginItem(flags);
  if ((flags & kHostNames) && Peek() == '"') return {ReadHostPath(), 0};
  const bool fixed = flags & kInsideQuotes;
  bool quoted = fixed;
  std::string path;
  unsigned found = 0;
  while (path.size() < kMaxPath - 1) {
    const char c = NextFileCharacter(quoted, fixed);
    if (c == '\0' || (c == ':' && path.size() != 1)) break;
    const bool wildcard = c == '*' || c == '?';
    if (wildcard ? !(flags & kWildcards) : c == '\\' && (found & FileSpec::kHasWildcards))
      RaiseAtToken(kBadFileName, EndOfText);
    if (wildcard) found |= FileSpec::kHasWildcards;
    if (c == ':') {
      path[0] = platform::UpperCase(path[0]);
      if (path[0] < 'A' || path[0] > 'Z') throw CBsrException(kInvalidDrive, path + ':');
      found |= FileSpec::kHasDrive;
    }
    if (c == '\\' && path.size() == (found & FileSpec::kHasDrive ? 2 : 0))
      found |= FileSpec::kRootedOrFolder;
    path += c;
    ++position_;
  }
  if (path.empty()) RaiseAtToken(kFileSpecExpected, NextBlank);

  const std::string name = PathPart(path, kFileName);
  const bool namesFolder = name == "." || name == "..";
  if (namesFolder) found |= FileSpec::kRootedOrFolder;
  if (!name.empty()) found |= FileSpec::kEndsWithName;
  if (!namesFolder && name.find('.') != kNowhere)
    found |= FileSpec::kHasExtension;
  else if (path.size() + defaultExtension.size() < kMaxPath)
    path += defaultExtension;
  if (flags & kMakeFullPath)
    path = baseFolder.empty() ? FullPath(path) : RelativeTo(path, baseFolder);
  return {path, found};
}

}  // namespace dorwin
