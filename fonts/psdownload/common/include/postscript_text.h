// PostScript text: numbers without the host's locale, and names and strings from font files in a
// form that a printer can't take for code.
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>

#include "engine_memory.h"
#include "fixed_point.h"

namespace kerjet {

inline constexpr std::string_view kLineEnd = "\r\n";
inline constexpr std::string_view kPasswordEntry = "/password 5839 def";
// Longer names are beyond the limits of PostScript.
inline constexpr size_t kMaxPSNameLength = 127;

inline std::span<const uint8_t> BytesOf(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// An argument of FormatText: a text or an integer.
struct FormatArgument {
  FormatArgument(std::string_view value) : text(value) {}
  FormatArgument(const char* value) : text(value) {}
  FormatArgument(const String& value) : text(value) {}
  FormatArgument(std::integral auto value) : number(static_cast<int64_t>(value)) {}

  std::string_view text;
  int64_t number = 0;
};

// Appends `format` with its arguments filled in:
//   %s  a text          %d %ld %u %lu  decimal       %x %X  hexadecimal, upper case, 32 bits
//   %c  one character   %b  true or false            %f     a 24.8 number, up to 3 decimals
// A width, as in %8ld, pads with blanks on the left. Before any other character, % writes just
// that.
void FormatTextArgs(String& out, std::string_view format,
                    std::initializer_list<FormatArgument> arguments);

template <typename... Arguments>
String FormatText(std::string_view format, const Arguments&... arguments) {
  String text;
  FormatTextArgs(text, format, {FormatArgument(arguments)...});
  return text;
}

enum class FixedFormat { k16_16, k2_30 };

// The value with at most `decimals` decimals, without trailing zeros; rounded for up to 4, cut off
// for more.
String FixedToDecimalText(Fixed value, int decimals, FixedFormat format = FixedFormat::k16_16);
// Like FixedToDecimalText, with a blank at the end.
String FormatFixed(Fixed value, int decimals);
// The shortest text of up to `digits` significant digits, like C's %g.
String FormatReal(double value, int digits = 6);

// Whether the text can follow a slash as it is: printable, without delimiters, not too long.
bool IsRegularName(std::string_view name);
// The PostScript text that pushes the name: "/name", or "(escaped) cvn" for an irregular one, cut
// to kMaxPSNameLength.
String PSName(std::string_view name);
// Whether a glyph of this name would hide a procedure or operator that is needed while CharStrings
// is the current dictionary. Such a glyph must be sent under another name.
bool IsReservedGlyphName(std::string_view name);

// The body of a string literal, for a text that may already hold PostScript escapes, as the strings
// of CFF fonts do: only what would end the literal early or late is escaped, and with `sevenBit`
// what isn't printable.
String BalancedPSString(std::string_view text, bool sevenBit);
// The text for a comment line: what isn't printable, line ends above all, becomes a blank.
String CommentText(std::string_view text);

// An embedded .ps file as it goes to the printer: without indentation, empty lines and the comment
// lines that begin with "% ", each line ended by CR LF.
String CompactProgram(std::string_view source);

}  // namespace kerjet
