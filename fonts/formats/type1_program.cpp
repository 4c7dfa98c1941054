#include "type1_program.h"

#include <algorithm>

#include "font_limits.h"
#include "standard_strings.h"
#include "type1_cipher.h"
#include "type1_file.h"

namespace kerjet {
namespace {

using platform::ByteView;
using platform::DamagedData;
using Kind = PsToken::Kind;

String Decrypt(std::string_view encrypted) {
  encrypted.remove_prefix(std::min(encrypted.find_first_not_of(" \t\r\n"), encrypted.size()));
  const bool isHex = std::ranges::all_of(encrypted.substr(0, Type1Cipher::kLeadBytes), IsHexDigit);
  return DecryptEexec(encrypted, isHex).erase(0, Type1Cipher::kLeadBytes);
}

// An encoding is a name, an array of names, or "256 array ... dup 32 /space put ... def".
void ReadEncoding(PsScanner& scanner, Type1Header& header) {
  auto& names = header.encoding;
  const PsToken first = scanner.Next();
  if (first.Is("StandardEncoding")) {
    header.usesStandardEncoding = true;
  } else if (first.Is("ExpertEncoding")) {
    std::ranges::transform(PredefinedEncoding(kExpertEncodingID), names.begin(), StandardString);
  } else if (first.IsList()) {
    PsScanner members(first.text);
    for (std::string_view& name : names) name = members.Next().text;
  } else if (first.Integer()) {
    PsToken previous;
    for (PsToken token; (token = scanner.Next()) && !token.Is("def"); previous = token) {
      const int32_t code = token.kind == Kind::Name ? previous.Integer().value_or(-1) : -1;
      if (code >= 0 && code < 256) names[code] = token.text;
    }
  }
}

// "dup 5 23 RD <23 bytes> NP", for each subroutine.
void SkipSubrs(PsScanner& scanner) {
  for (PsToken token; (token = scanner.Peek()).IsNumber() || token.kind == Kind::Word;) {
    scanner.Next();
    if (!token.Is("dup") || !scanner.Peek().Integer()) continue;
    scanner.Next();
    const auto length = scanner.Next().Integer();
    if (!length) return;
    scanner.Next();
    scanner.TakeBinary(*length);
  }
}

}  // namespace

Type1Header::Type1Header(std::string_view text) {
  PsScanner scanner(text);
  for (PsToken token; !hasEexec && (token = scanner.Next());) {
    hasEexec = token.Is("eexec");
    if (token.kind != Kind::Name) continue;
    if (token.text == "Encoding") {
      ReadEncoding(scanner, *this);
    } else {
      entries.Read(token, scanner);
    }
  }
  encrypted = scanner.Rest();
}

Type1Program::Type1Program(ByteView file)
    : text_(JoinSegments(file, DamagedSegments::Refuse)),
      header_(text_),
      decrypted_(Decrypt(header_.encrypted)) {
  ReadPrivate(PsScanner(decrypted_));
  if (glyphNames_.empty()) throw DamagedData();
  PutNotdefFirst();
  blend_ = MMHandler::Read(header_.entries, private_);
}

void Type1Program::ReadPrivate(PsScanner scanner) {
  // A font that varies another one has two sets of charstrings; the first counts.
  for (PsToken token; glyphNames_.empty() && (token = scanner.Next()) && !token.Is("closefile");) {
    if (token.kind != Kind::Name) continue;
    if (token.text == "Subrs") {
      SkipSubrs(scanner);
    } else if (token.text == "CharStrings" && scanner.Peek().Integer()) {
      ReadCharStrings(scanner);
    } else {
      private_.Read(token, scanner);
    }
  }
}

// "/name 23 RD <23 bytes> ND", for each glyph.
void Type1Program::ReadCharStrings(PsScanner& scanner) {
  for (PsToken token; (token = scanner.Next()) && !token.Is("end");) {
    if (token.kind != Kind::Name) continue;
    const auto length = scanner.Next().Integer();
    if (!length) return;
    if (glyphNames_.size() + 1 >= kMaxGlyphs) throw DamagedData();
    scanner.Next();
    scanner.TakeBinary(*length);
    glyphNames_.push_back(token.text);
  }
}

// The scaler numbers glyphs by the same rule: .notdef changes places with the first glyph.
void Type1Program::PutNotdefFirst() {
  constexpr std::string_view kNotdef = ".notdef";
  if (glyphNames_.front() == kNotdef) return;
  if (std::ranges::find(glyphNames_, kNotdef) == glyphNames_.end()) glyphNames_.push_back(kNotdef);
  std::swap(glyphNames_.front(), *std::find(glyphNames_.rbegin(), glyphNames_.rend(), kNotdef));
}

}  // namespace kerjet
