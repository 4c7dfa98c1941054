#include "type1_program.h"

#include <algorithm>
#include <utility>

#include "mended_charstrings.h"
#include "type1_cipher.h"
#include "type1_file.h"
#include "type1_tables.h"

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

}  // namespace

Type1Header::Type1Header(std::string_view text) {
  PsScanner scanner(text);
  for (PsToken token; !hasEexec && (token = scanner.Next());) {
    hasEexec = token.Is("eexec");
    if (token.kind != Kind::Name) continue;
    if (token.text == "Encoding") {
      if (const auto found = ReadType1Encoding(scanner)) encoding = *found;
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
  auto mended = std::make_unique<MendedCharstrings>(
      charstrings_, subrs_, glyphNames_,
      private_["lenIV"].Integer().value_or(Type1Cipher::kLeadBytes));
  if (!mended->Empty()) mended_ = std::move(mended);
}

void Type1Program::ReadPrivate(PsScanner scanner) {
  // A synthetic font (one derived from another font) has two sets of charstrings; the first counts.
  for (PsToken token; glyphNames_.empty() && (token = scanner.Next()) && !token.Is("closefile");) {
    if (token.text == "CharStrings" && (token.kind == Kind::Name || token.kind == Kind::Word)) {
      for (const Type1Glyph& glyph : ReadType1Glyphs(scanner)) {
        glyphNames_.push_back(glyph.name);
        charstrings_.push_back(glyph.charstring.Text());
      }
    } else if (token.kind != Kind::Name) {
      continue;
    } else if (token.text == "Subrs") {
      Vector<ByteView> subrs = ReadType1Subrs(scanner);
      if (subrs_.empty()) subrs_ = std::move(subrs);
    } else {
      private_.Read(token, scanner);
    }
  }
}

// The scaler numbers glyphs by the same rule: .notdef changes places with the first glyph.
void Type1Program::PutNotdefFirst() {
  constexpr std::string_view kNotdef = ".notdef";
  if (glyphNames_.front() == kNotdef) return;
  if (std::ranges::find(glyphNames_, kNotdef) == glyphNames_.end()) {
    glyphNames_.push_back(kNotdef);
    charstrings_.emplace_back();
  }
  const size_t notdef =
      glyphNames_.rend() - std::find(glyphNames_.rbegin(), glyphNames_.rend(), kNotdef) - 1;
  std::swap(glyphNames_.front(), glyphNames_[notdef]);
  std::swap(charstrings_.front(), charstrings_[notdef]);
}

}  // namespace kerjet
