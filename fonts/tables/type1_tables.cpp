/*
 * Picks the encoding, the subroutines and the glyph charstrings out of a Type 1 font by matching
 * tokens, without running its PostScript. The three readers share the caller's scanner: each
 * starts where it stands and moves it past what was taken. BeginsFontDict works on a copy and only
 * looks ahead.
 */
#include "type1_tables.h"

#include <algorithm>

#include "font_limits.h"
#include "standard_strings.h"

namespace kerjet {
namespace {

using platform::ByteView;
using Kind = PsToken::Kind;

constexpr int32_t kMaxSubrs = 65536;

// Reads "23 RD <23 bytes>". For anything else the answer is nothing, and the scanner doesn't move.
std::optional<ByteView> ReadCharstring(PsScanner& scanner) {
  PsScanner ahead = scanner;
  const auto length = ahead.Next().Integer();
  const PsToken read = ahead.Next();
  // Without the two exceptions "/Private 15 dict" would pass for a charstring of 15 bytes.
  if (!length || read.kind != Kind::Word || read.Is("dict") || read.Is("array"))
    return std::nullopt;
  const ByteView charstring(ahead.TakeBinary(*length));
  scanner = ahead;
  return charstring;
}

}  // namespace

std::optional<Type1Encoding> ReadType1Encoding(PsScanner& scanner) {
  const PsToken first = scanner.Peek();
  Type1Encoding encoding;
  if (first.Is("StandardEncoding")) {
    encoding.isStandard = true;
  } else if (first.Is("ExpertEncoding")) {
    std::ranges::transform(PredefinedEncoding(kExpertEncodingID), encoding.names.begin(),
                           StandardString);
  } else if (first.IsList()) {
    // The whole list is one token, so its text gets a scanner of its own.
    PsScanner members(first.text);
    for (std::string_view& name : encoding.names) name = members.Next().text;
  } else if (first.Integer()) {
    PsToken previous;
    // In "dup 65 /A put" the name comes right after 65 and goes to names[65]; a name after
    // anything but an integer gets -1 and is skipped. The loop consumes the "def" itself, hence
    // the separate return.
    for (PsToken token; (token = scanner.Next()) && !token.Is("def"); previous = token) {
      const int32_t code = token.kind == Kind::Name ? previous.Integer().value_or(-1) : -1;
      if (code >= 0 && code < 256) encoding.names[code] = token.text;
    }
    return encoding;
  } else {
    return std::nullopt;
  }
  scanner.Next();
  return encoding;
}

Vector<ByteView> ReadType1Subrs(PsScanner& scanner) {
  Vector<ByteView> subrs;
  for (PsToken token; (token = scanner.Peek()).IsNumber() || token.kind == Kind::Word;) {
    scanner.Next();
    if (!token.Is("dup")) continue;
    const auto number = scanner.Peek().Integer();
    if (!number) continue;
    scanner.Next();
    const std::optional<ByteView> subr = ReadCharstring(scanner);
    if (!subr || *number < 0 || *number >= kMaxSubrs) continue;
    // Number 4 in an empty vector makes five entries, with 0 to 3 as placeholders. A repeated
    // number replaces the earlier charstring.
    if (subrs.size() <= static_cast<size_t>(*number)) subrs.resize(*number + 1);
    subrs[*number] = *subr;
  }
  return subrs;
}

Vector<Type1Glyph> ReadType1Glyphs(PsScanner& scanner) {
  Vector<Type1Glyph> glyphs;
  // Only numbers, dict and dup may precede begin; anything else ends the search without glyphs and
  // stays unread.
  for (PsToken token; !(token = scanner.Peek()).Is("begin"); scanner.Next()) {
    if (!token.IsNumber() && !token.Is("dict") && !token.Is("dup")) return glyphs;
  }
  for (PsToken token; (token = scanner.Next()) && !token.Is("end");) {
    if (token.kind != Kind::Name) continue;
    const std::optional<ByteView> charstring = ReadCharstring(scanner);
    if (!charstring) continue;
    if (glyphs.size() + 1 >= kMaxGlyphs) throw platform::DamagedData();
    glyphs.push_back({token.text, *charstring});
  }
  return glyphs;
}

bool BeginsFontDict(PsScanner scanner) {
  return scanner.Next().Integer() && scanner.Next().Integer() && scanner.Next().Is("dict");
}

}  // namespace kerjet
