// Splits the text of a PostScript font resource into tokens without running it: font programs follow
// a few fixed patterns, so that "/Key value" can be picked out. Nothing here owns text.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "engine_memory.h"

namespace kerjet {

struct PsToken {
  // `text` lacks the slashes, parentheses or brackets, but has the escapes of a string.
  enum class Kind {
    End,
    Word,  // an operator
    Integer,
    Real,
    Name,
    ImmediateName,  // after two slashes
    String,         // in parentheses
    HexString,
    ASCII85String,
    Array,  // this and the next two are one token with all that they hold
    Procedure,
    Dictionary,
  };

  // How a token is damaged. Its kind is then End or Word, whatever it began as.
  enum class Fault {
    None,
    Unclosed,  // the text ends inside the token, or inside a comment before it
    BadHexDigit,
    BadASCII85Digit,
    BadASCII85End,  // a "~" without ">"
  };

  explicit operator bool() const { return kind != Kind::End; }
  bool Is(std::string_view word) const { return kind == Kind::Word && text == word; }
  bool IsNumber() const { return kind == Kind::Integer || kind == Kind::Real; }
  bool IsList() const { return kind == Kind::Array || kind == Kind::Procedure; }

  std::optional<double> Number() const;  // finite, and no larger than 32 bits hold
  std::optional<int32_t> Integer() const;
  // The value of an Integer. One beyond 32 bits saturates, where the two above give nothing.
  int32_t IntegerValue() const;
  // The characters of a string in parentheses, or those of a name.
  String Text() const;
  // The members of a list; for a number, that number.
  Vector<double> Numbers() const;

  Kind kind = Kind::End;
  std::string_view text = {};
  Fault fault = Fault::None;
};

class PsScanner {
 public:
  enum class Nesting {
    // The brackets of a dictionary are words, so that its entries are seen. Inside an array, the
    // square brackets of a procedure need not pair up.
    Open,
    // A dictionary is one token. Inside an array only square brackets count, so that a stray brace
    // in a damaged one doesn't swallow what follows. A stray closing bracket begins a word.
    Whole,
  };

  explicit PsScanner(std::string_view text, Nesting nesting = Nesting::Open)
      : text_(text), nesting_(nesting) {}

  // A string in parentheses, a list or a dictionary that is never closed ends the text. A "<" that
  // begins no sound string is a word, and the next token follows it. Both have a fault.
  PsToken Next();
  PsToken Peek() const { return PsScanner(*this).Next(); }
  // `length` bytes after the single blank that follows the last token. Throws DamagedData.
  std::string_view TakeBinary(int64_t length);
  std::string_view Rest() const { return text_.substr(position_); }

 private:
  PsToken ScanToken();
  PsToken ScanWord();
  PsToken ScanName();
  PsToken ScanString();
  PsToken ScanList();
  PsToken ScanAngleBracket();
  PsToken ScanDictionary();
  std::string_view ScanRegular();
  void SkipComment();

  std::string_view text_;
  size_t position_ = 0;
  Nesting nesting_;
};

bool IsPsBlank(char c);
bool IsHexDigit(char c);
// The bytes that pairs of hexadecimal digits stand for; other characters are passed over.
String DecodeHex(std::string_view digits);

}  // namespace kerjet
