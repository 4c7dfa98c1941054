// Reads the text of a PostScript font resource without running it: font programs follow a few fixed
// patterns, so that "/Key value" can be picked out of the tokens. Nothing here owns text.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "engine_memory.h"

namespace kerjet {

struct PsToken {
  enum class Kind {
    End,
    Name,    // `text` lacks the slash
    Word,    // an operator or a number
    String,  // `text` lacks the parentheses, but has its escapes
    Array,   // in [] or {}; `text` is what stands between them
  };

  Kind kind = Kind::End;
  std::string_view text;

  explicit operator bool() const { return kind != Kind::End; }
  bool Is(std::string_view word) const { return kind == Kind::Word && text == word; }

  std::optional<double> Number() const;  // finite, and no larger than 32 bits hold
  std::optional<int32_t> Integer() const;
  // The characters of a string, or those of a name.
  String Text() const;
  // The members of an array; for a number, that number.
  Vector<double> Numbers() const;
};

class PsScanner {
 public:
  explicit PsScanner(std::string_view text) : text_(text) {}

  // A string or an array that is never closed ends the text.
  PsToken Next();
  PsToken Peek() const { return PsScanner(*this).Next(); }
  // `length` bytes after the single blank that follows the last token. Throws DamagedData.
  std::string_view TakeBinary(int64_t length);
  std::string_view Rest() const { return text_.substr(position_); }

 private:
  PsToken ScanString();
  PsToken ScanArray();
  std::string_view ScanRegular();

  std::string_view text_;
  size_t position_ = 0;
};

// The bytes that pairs of hexadecimal digits stand for; other characters are passed over.
String DecodeHex(std::string_view digits);

// The definitions that a stretch of a font program makes, in order, whatever their dictionaries.
class PsEntries {
 public:
  // Keeps the entry, if what follows `key` in `scanner` is a value and not an operator.
  void Read(const PsToken& key, PsScanner& scanner);

  // The first value of the key; an End token without one.
  PsToken operator[](std::string_view key) const;
  // The first value that is an array of arrays, as are the blended values of multiple masters.
  PsToken Nested(std::string_view key) const;

 private:
  struct Entry {
    std::string_view key;
    PsToken value;
  };
  Vector<Entry> entries_;
};

}  // namespace kerjet
