/*
 * Turns numbers, names and strings into PostScript source text, without any state between calls.
 * FormatTextArgs walks a format and takes the next argument at each conversion; FixedToDecimalText
 * works out decimals in integer arithmetic, and FormatFixed builds on it. PSName and
 * BalancedPSString escape what would break a literal and share the octal escape, while CommentText
 * and CompactProgram treat comments and whole programs.
 */
#include "postscript_text.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>

namespace kerjet {
namespace {

bool IsPrintable(char c) { return c >= ' ' && c <= '~'; }

void AppendInteger(String& out, int64_t value, int base = 10) {
  char digits[24];
  for (char digit : std::span(digits, std::to_chars(digits, std::end(digits), value, base).ptr)) {
    out += digit >= 'a' ? static_cast<char>(digit - 'a' + 'A') : digit;
  }
}

void AppendOctalEscape(String& out, char c) {
  out += '\\';
  // Three digits every time, so that a digit after the escape isn't read as part of it: CR becomes
  // \015. Without the cast, a negative char would shift in sign bits.
  for (int shift : {6, 3, 0})
    out += static_cast<char>('0' + (static_cast<uint8_t>(c) >> shift & 7));
}

// For a text that has a point.
void DropTrailingZeros(String& text) {
  while (text.back() == '0') text.pop_back();
  if (text.back() == '.') text.pop_back();
}

void Append24_8(String& out, int64_t value) {
  if (value < 0) out += '-';
  const int64_t magnitude = std::abs(value);
  // Rounds by way of hundred-thousandths: for 384, which is 1.5, 128 * 100000 / 256 = 50000 gives
  // 500. Even 255 gives only 996, so nothing carries into the integer part.
  const int64_t thousandths = ((magnitude & 0xFF) * 100000 / 256 + 50) / 100;
  AppendInteger(out, magnitude >> 8);
  out += '.';
  for (int unit : {100, 10, 1}) out += static_cast<char>('0' + thousandths / unit % 10);
  DropTrailingZeros(out);
}

void AppendArgument(String& out, char conversion, const FormatArgument& argument) {
  switch (conversion) {
    case 's':
      out += argument.text;
      break;
    case 'c':
      out += static_cast<char>(argument.number);
      break;
    case 'b':
      out += argument.number ? "true" : "false";
      break;
    case 'f':
      Append24_8(out, argument.number);
      break;
    case 'u':
      // Cut to 32 bits: -1 prints as 4294967295, while %d keeps the sign.
      AppendInteger(out, static_cast<uint32_t>(argument.number));
      break;
    case 'x':
    case 'X':
      AppendInteger(out, static_cast<uint32_t>(argument.number), 16);
      break;
    default:
      AppendInteger(out, argument.number);
  }
}

}  // namespace

void FormatTextArgs(String& out, std::string_view format,
                    std::initializer_list<FormatArgument> arguments) {
  const FormatArgument* next = arguments.begin();
  for (size_t i = 0; i < format.size(); ++i) {
    if (format[i] != '%') {
      out += format[i];
      continue;
    }
    size_t width = 0;
    while (++i < format.size() && format[i] >= '0' && format[i] <= '9')
      width = width * 10 + (format[i] - '0');
    if (i < format.size() && format[i] == 'l') ++i;
    // A format that ends inside a conversion writes nothing for it.
    if (i == format.size()) return;
    // A conversion with no argument left also writes nothing.
    if (std::string_view("scbfuxXd").find(format[i]) == std::string_view::npos) {
      out += format[i];
    } else if (next != arguments.end()) {
      const size_t start = out.size();
      AppendArgument(out, format[i], *next++);
      if (out.size() - start < width) out.insert(start, width - (out.size() - start), ' ');
    }
  }
}

String FixedToDecimalText(Fixed value, int decimals, FixedFormat format) {
  // The last decimal place as a 16.16 number, by the count of decimals: for four, 0.0001 is about
  // 6.
  static constexpr int64_t kLastPlace[] = {65536, 6553, 655, 66, 6};
  const int64_t unit = decimals < std::ssize(kLastPlace) ? kLastPlace[decimals] : 0;
  const bool fine = format == FixedFormat::k2_30;
  const int bits = fine ? 30 : 16;
  const int64_t mask = (int64_t{1} << bits) - 1;

  int64_t magnitude = std::abs(int64_t{value});
  // Adds half a last place to round; for more than four decimals that is 0 in 16.16, which cuts
  // off. The addend can be as large as 32768, so values from 0x7FFF7FFF on are capped instead, to
  // stay within 32 bits.
  magnitude = magnitude >= 0x7FFF7FFF ? kFixedMax : magnitude + (fine ? 3 : (unit + 1) / 2);
  // A negative value that stays below one last place loses its sign: -2 with four decimals becomes
  // 2 + 3 = 5, less than 6, and prints as "0".
  String text = value < 0 && magnitude >= unit ? "-" : "";
  AppendInteger(text, magnitude >> bits);
  int64_t fraction = magnitude & mask;
  if (fraction < unit) return text;
  text += '.';
  for (int i = 0; i < decimals; ++i) {
    // What rises above the point is the next digit. 64 bits leave room for ten times a 30-bit
    // fraction.
    fraction *= 10;
    text += static_cast<char>('0' + (fraction >> bits));
    fraction &= mask;
  }
  DropTrailingZeros(text);
  return text;
}

String FormatFixed(Fixed value, int decimals) { return FixedToDecimalText(value, decimals) + ' '; }

String FormatReal(double value, int digits) {
  // Besides its digits the text has at most 7 characters, a sign, a point and an exponent like
  // e-308, so `digits` must not exceed 41.
  char text[48];
  return {text, std::to_chars(text, std::end(text), value, std::chars_format::general, digits).ptr};
}

bool IsRegularName(std::string_view name) {
  return !name.empty() && name.size() <= kMaxPSNameLength &&
         std::ranges::all_of(name, IsPrintable) &&
         name.find_first_of(" %()/<>[]{}") == std::string_view::npos;
}

String PSName(std::string_view name) {
  // Cut first, so that a long but otherwise regular name keeps the slash form. Names that differ
  // only after the limit become the same. An empty name gives "() cvn".
  name = name.substr(0, kMaxPSNameLength);
  if (IsRegularName(name)) return String("/").append(name);
  String text = "(";
  for (char c : name) {
    if (IsPrintable(c) && c != '(' && c != ')' && c != '\\') {
      text += c;
    } else {
      AppendOctalEscape(text, c);
    }
  }
  return text + ") cvn";
}

bool IsReservedGlyphName(std::string_view name) {
  static constexpr std::string_view kReserved[] = {"-|",          "ND",          "RD",
                                                   "currentdict", "currentfile", "currentglobal",
                                                   "cvn",         "def",         "end",
                                                   "exch",        "gcheck",      "if",
                                                   "known",       "pop",         "readhexstring",
                                                   "readstring",  "setglobal",   "string",
                                                   "systemdict",  "|-"};
  // The binary search needs byte order, with capitals before small letters.
  static_assert(std::ranges::is_sorted(kReserved));
  return std::ranges::binary_search(kReserved, name);
}

String BalancedPSString(std::string_view text, bool sevenBit) {
  String body;
  Vector<size_t> open;  // where in `body` the unclosed parentheses stand
  for (size_t i = 0; i < text.size(); ++i) {
    // A backslash and the character after it are one unit, so an escaped parenthesis doesn't count
    // in the balance. A lone backslash at the end is doubled, or it would escape the parenthesis
    // that closes the literal.
    const bool escaped = text[i] == '\\' && i + 1 < text.size();
    const char c = text[escaped ? ++i : i];
    if (sevenBit && !IsPrintable(c)) {
      AppendOctalEscape(body, c);
      continue;
    }
    if (escaped || c == '\\' || (c == ')' && open.empty())) {
      body += '\\';
    } else if (c == '(') {
      open.push_back(body.size());
    } else if (c == ')') {
      open.pop_back();
    }
    body += c;
  }
  String balanced;
  size_t copied = 0;
  // Parentheses still in `open` have no partner and get a backslash: "a)b(c" becomes "a\)b\(c".
  // Their positions ascend, so one pass over `body` is enough.
  for (size_t position : open) {
    balanced.append(body, copied, position - copied) += '\\';
    copied = position;
  }
  return balanced.append(body, copied);
}

String CommentText(std::string_view text) {
  String line(text);
  // A line end left in the text would end the comment, and the printer would run the rest as code.
  std::ranges::replace_if(line, std::not_fn(IsPrintable), ' ');
  return line;
}

String CompactProgram(std::string_view source) {
  String program;
  while (!source.empty()) {
    std::string_view line = source.substr(0, source.find('\n'));
    source.remove_prefix(std::min(line.size() + 1, source.size()));
    line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
    // Lines that begin with %% or %! stay, since no blank follows their first percent sign. Only
    // the start of a line is looked at, so a string literal that spans lines would be changed too.
    if (!line.empty() && line != "%" && !line.starts_with("% "))
      program.append(line).append(kLineEnd);
  }
  return program;
}

}  // namespace kerjet
