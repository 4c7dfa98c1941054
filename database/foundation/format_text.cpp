/*
 * Copies a format to the result and replaces each placeholder with the next argument.
 * ReadPlaceholder takes the placeholder apart, PrintArgument turns the argument into text or gives
 * nothing if the kinds don't match, and FormatText pads that text to the width. snprintf only ever
 * sees formats fixed in this code, never the caller's.
 */
#include "format_text.h"

#include <cstdio>
#include <optional>

#include "utf8.h"

namespace krv {

namespace {

// The parts of one placeholder, with -1 for what it leaves open.
struct Placeholder {
  bool leftAligned = false;
  int width = -1;
  int precision = -1;
  char kind = 0;
};

constexpr int kLargestNumber = 999;

// Reads a number of the placeholder at `at`, -1 when there is none.
int ReadNumber(std::string_view format, size_t& at) {
  int number = -1;
  for (; at < format.size() && format[at] >= '0' && format[at] <= '9'; ++at) {
    number = (number < 0 ? 0 : number) * 10 + (format[at] - '0');
    // Limiting after every digit keeps the number from overflowing, however many follow: 12345
    // gives 999.
    if (number > kLargestNumber) number = kLargestNumber;
  }
  return number;
}

// Expects `at` just after the per cent sign and leaves it after the kind. "-8.3f" gives
// left-aligned, width 8, precision 3 and kind 'f'. If the format ends early, kind stays 0, which
// matches no argument.
Placeholder ReadPlaceholder(std::string_view format, size_t& at) {
  Placeholder p;
  if (at < format.size() && format[at] == '-') {
    p.leftAligned = true;
    ++at;
  }
  p.width = ReadNumber(format, at);
  if (at < format.size() && format[at] == '.') {
    ++at;
    p.precision = ReadNumber(format, at);
  }
  if (at < format.size()) p.kind = format[at++];
  return p;
}

std::string Print(const char* format, auto... args) {
  // The first call only measures. The second needs room for one more character, its final null,
  // which falls on the string's own.
  std::string text(static_cast<size_t>(std::snprintf(nullptr, 0, format, args...)), '\0');
  std::snprintf(text.data(), text.size() + 1, format, args...);
  return text;
}

std::optional<std::string> PrintArgument(
    const Placeholder& p, const std::variant<int64_t, double, std::string_view>& arg) {
  if (const auto* text = std::get_if<std::string_view>(&arg)) {
    if (p.kind != 's') return {};
    return std::string(p.precision < 0 ? *text
                                       : FirstCharacters(*text, static_cast<size_t>(p.precision)));
  }
  if (const auto* whole = std::get_if<int64_t>(&arg)) {
    // snprintf treats a negative precision as none given, so -1 can be passed on.
    if (p.kind == 'd') return Print("%.*lld", p.precision, static_cast<long long>(*whole));
    if (p.kind == 'x') return Print("%.*llX", p.precision, static_cast<long long>(*whole));
    return {};
  }
  if (p.kind == 'f') return Print("%.*f", p.precision < 0 ? 2 : p.precision, std::get<double>(arg));
  if (p.kind == 'g') {
    return Print("%.*g", p.precision < 0 ? 15 : p.precision, std::get<double>(arg));
  }
  return {};
}

}  // namespace

std::string FormatText(std::string_view format, std::initializer_list<FormatArg> args) {
  std::string result;
  const FormatArg* next = args.begin();
  for (size_t at = 0; at < format.size();) {
    const char character = format[at++];
    if (character != '%') {
      result += character;
      continue;
    }
    if (at < format.size() && format[at] == '%') {
      result += format[at++];
      continue;
    }
    const Placeholder p = ReadPlaceholder(format, at);
    std::optional<std::string> text;
    if (next != args.end()) text = PrintArgument(p, (next++)->value_);
    // Reached when the arguments have run out or one has the wrong type; what was filled so far is
    // dropped. Surplus arguments are ignored.
    if (!text) return std::string(format) + " Arguments are invalid!";
    const size_t width = p.width < 0 ? 0 : static_cast<size_t>(p.width);
    // Counted in bytes; a text longer than the width is kept whole.
    const size_t padding = width > text->size() ? width - text->size() : 0;
    if (!p.leftAligned) result.append(padding, ' ');
    result += *text;
    if (p.leftAligned) result.append(padding, ' ');
  }
  return result;
}

}  // namespace krv
