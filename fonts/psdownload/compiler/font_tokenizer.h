// Splits a font program into PostScript tokens, through its eexec sections.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "charstring_code.h"
#include "compiler_messages.h"

namespace kerjet {

enum class TokenType {
  End,
  Integer,
  Real,
  LiteralName,
  ImmediateName,  // after two slashes
  Text,           // in parentheses
  HexText,
  ASCII85Text,
  Dictionary,  // this and the next two are one token with all that they hold
  Array,
  Procedure,
  Word,  // an executable name
};

struct Token {
  bool IsWord(std::string_view word) const { return type == TokenType::Word && text == word; }
  bool IsList() const { return type == TokenType::Array || type == TokenType::Procedure; }
  std::string_view StringContents() const { return text.substr(1, text.size() - 2); }
  std::string_view NameContents() const { return text.substr(1); }
  int32_t IntegerValue() const;  // saturates
  double RealValue() const;

  TokenType type = TokenType::End;
  std::string_view text;
};

// None unless the whole word is a finite decimal number.
std::optional<double> ParseDecimal(std::string_view word);

inline constexpr std::string_view kWhiteSpace{"\0\t\n\f\r ", 6};

// Tokens and bytes point into the program or into the tokenizer, and stay valid while both do.
class FontTokenizer {
 public:
  FontTokenizer(platform::ByteView program, CompilerMessages& messages);

  Token NextToken();
  void SkipToToken(std::string_view word);
  // The binary data after the last token and the one blank or line end that follows it.
  platform::ByteView ReadBytes(size_t count);
  // The bytes that the hexadecimal digits after the last token stand for, up to a ">".
  platform::ByteView ReadHexBytes();

  void StartEexec();
  void EndEexec();

 private:
  struct Section {
    std::string_view outer;  // from the first byte of the cipher text on
    size_t plainSize;
    bool hex;
  };

  std::string_view Keep(Bytes bytes);
  char Take();
  TokenType Scan();
  TokenType ScanAngleBracket();
  void SkipRegular();
  void SkipComment();
  void SkipString();
  void SkipBracketed(char open, char close);
  void SkipDictionary();

  CompilerMessages& messages_;
  std::string_view rest_;
  Vector<Bytes> buffers_;
  Vector<Section> sections_;  // the open ones
};

}  // namespace kerjet
