// An eexec section has no length: it ends where its text closes the file. So all that follows
// "eexec" is decrypted at once, and the place to go on in the outer text is worked out at the end.

#include "font_tokenizer.h"

#include <algorithm>

#include "type1_cipher.h"
#include "type1_file.h"

namespace kerjet {
namespace {

// Each section costs a copy of the rest of the program. A synthetic font has two or three.
constexpr size_t kMaxEexecSections = 8;

constexpr std::string_view kPrematureEnd = "premature end of input";

std::string_view TextOf(PsToken::Fault fault) {
  switch (fault) {
    case PsToken::Fault::BadHexDigit:
      return "bad hex string";
    case PsToken::Fault::BadASCII85Digit:
      return "bad ASCII85 character";
    case PsToken::Fault::BadASCII85End:
      return "bad ASCII85 termination";
    default:
      return kPrematureEnd;
  }
}

}  // namespace

FontTokenizer::FontTokenizer(platform::ByteView program, CompilerMessages& messages)
    : messages_(messages), scanner_({}) {
  ReadFrom(IsSegmented(program) ? Keep(JoinSegments(program, DamagedSegments::CutShort))
                                : program.Text());
}

void FontTokenizer::ReadFrom(std::string_view text) {
  scanner_ = PsScanner(text, PsScanner::Nesting::Whole);
}

std::string_view FontTokenizer::Take(size_t count) {
  const std::string_view rest = scanner_.Rest();
  if (count > rest.size()) messages_.CompilerFatal(kPrematureEnd);
  ReadFrom(rest.substr(count));
  return rest.substr(0, count);
}

PsToken FontTokenizer::NextToken() {
  const PsToken token = scanner_.Next();
  if (token.fault != PsToken::Fault::None) messages_.CompilerFatal(TextOf(token.fault));
  return token;
}

platform::ByteView FontTokenizer::ReadBytes(size_t count) {
  Take(scanner_.Rest().starts_with("\r\n") ? 2 : 1);
  return platform::ByteView(Take(count));
}

platform::ByteView FontTokenizer::ReadHexBytes() {
  const std::string_view rest = scanner_.Rest();
  return platform::ByteView(Keep(DecodeHex(Take(std::min(rest.find('>'), rest.size())))));
}

void FontTokenizer::StartEexec() {
  if (buffers_.size() > kMaxEexecSections) messages_.CompilerFatal("too many eexec sections");
  std::string_view outer = scanner_.Rest();
  outer.remove_prefix(std::min(outer.find_first_not_of(" \t\r\n"), outer.size()));
  const bool hex = std::ranges::all_of(outer.substr(0, Type1Cipher::kLeadBytes), [](char c) {
    return IsHexDigit(c) || (c != 0 && IsPsBlank(c));
  });
  const std::string_view plain = Keep(DecryptEexec(outer, hex));
  sections_.push_back({outer, plain.size(), hex});
  ReadFrom(plain);
  Take(Type1Cipher::kLeadBytes);
}

void FontTokenizer::EndEexec() {
  if (sections_.empty()) return;
  Take(1);  // the character that ended "closefile"
  const Section section = sections_.back();
  sections_.pop_back();
  const size_t used = section.plainSize - scanner_.Rest().size();
  ReadFrom(section.outer);
  if (!section.hex) {
    Take(used);
  } else {
    for (size_t digits = 2 * used; digits > 0;) digits -= IsHexDigit(Take(1)[0]);
  }
}

}  // namespace kerjet
