// A scanner over one line: switches, numbers, identifiers, strings and file specifications.
//
// The caller calls the read operations in the order of its grammar. Each failure is a CBsrException
// whose first argument is the offending piece of text; the position stays where it was found.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "exceptions.h"

namespace dorwin {

struct Guid {
  uint32_t first = 0;
  uint16_t second = 0, third = 0;
  std::array<uint8_t, 8> bytes = {};
};

// The text of a GUID, with capital hexadecimal digits.
std::string FormatGuid(const Guid& guid, bool braces);

class CBsrOptionParser {
 public:
  // Flags of the read operations. Some bits have one meaning for each kind of item.
  enum : unsigned {
    kSkipBlanks = 0x001,      // before the item; for numbers and identifiers also after it
    kHexadecimal = 0x002,     // numbers: hexadecimal without a prefix
    kQuotesRequired = 0x002,  // strings
    kSaturate = 0x004,        // numbers: the largest one instead of an error
    kAllDigits = 0x004,       // byte strings: fewer digits are an error
    kOctal = 0x008,           // numbers: a leading 0 means octal
    kEndAtBlank = 0x010,      // strings without quotes
    kAsWritten = 0x020,       // strings: quotes and backslashes are kept
    kLineBreaks = 0x040,      // strings: may go over several lines
    kWildcards = 0x100,       // file specifications
    kInsideQuotes = 0x400,    // file specifications: read as if quoted
    kBraces = 0x800,          // identifiers: required
    kHostNames = 0x1000,      // file specifications in quotes: any character; a quote stands twice
    kMakeFullPath = 0x2000,   // file specifications
  };

  struct FileSpec {
    enum : unsigned {
      kHasExtension = 0x01,
      kEndsWithName = 0x02,
      kRootedOrFolder = 0x04,
      kHasDrive = 0x08,
      kHasWildcards = 0x100,
    };
    std::string path;
    unsigned flags = 0;
  };

  explicit CBsrOptionParser(std::string text = {}) : text_(std::move(text)) {}
  virtual ~CBsrOptionParser() = default;
  void SetText(std::string text);

  std::string_view Rest() const { return std::string_view(text_).substr(position_); }
  bool AtEnd() const { return position_ == text_.size(); }
  bool IsBlank() const { return Peek() == ' ' || Peek() == '\t'; }
  // Returns the first other character, 0 at the end.
  char SkipBlanks();
  // Whether the position is at the end, a blank or a switch character.
  bool AtOptionEnd() const;
  // Moves past the character if it is next.
  bool MatchChar(char c, unsigned flags = 0);
  // The same, but its absence is the error "bad specification".
  void ExpectChar(char c, unsigned flags = 0);

  // Hands every switch at the position to Switch, and stops at the first other text. While
  // OptionError runs, and if it throws, `context` ends with the name of the failed option.
  void ParseOptions(std::string& context);
  int LastError() const { return lastError_; }

  // A maximum of 0 means none. ReadUnsigned also reads "0x" numbers.
  uint32_t ReadDecimal(unsigned flags, uint32_t maximum = 0);
  uint32_t ReadUnsigned(unsigned flags, uint32_t maximum = 0);
  int32_t ReadSigned(unsigned flags, uint32_t maximum = 0);
  // Stores the digits right-aligned and returns how many bytes they cover.
  size_t ReadHexBytes(std::span<uint8_t> bytes, unsigned flags);
  Guid ReadGuid(unsigned flags);
  // Reads a string with the escapes of C, and joins adjacent quoted pieces. The length counts
  // characters of UTF-8.
  std::string ReadString(unsigned flags, size_t maximumLength);
  // Outside quotes "/" ends it, since that starts a switch. `defaultExtension` has its dot.
  FileSpec ReadFileSpec(unsigned flags, std::string_view defaultExtension = {},
                        std::string_view baseFolder = {});

  // How much of the text, from the start of the current item, an error quotes.
  enum class TokenEnd { EndOfText, NextBlank, Position, NextBlankOrPosition };
  void StartToken() { tokenStart_ = position_; }
  [[noreturn]] void RaiseAtToken(int code, TokenEnd end) const;

  std::string switchCharacters = "/-";

 protected:
  char Peek(size_t ahead = 0) const {
    return position_ + ahead < text_.size() ? text_[position_ + ahead] : '\0';
  }
  char Take() { return AtEnd() ? '\0' : text_[position_++]; }

  // Hooks of ReadString. The first two may refuse a string; StringEscape is offered each backslash
  // at the position and returns true when it has consumed the escape.
  virtual bool StringBegin(std::string&) { return true; }
  virtual bool StringEnd(std::string&) { return true; }
  virtual bool StringEscape(std::string&) { return false; }

  // Reads the arguments of the switch with this lower-case letter. False for an unknown letter.
  virtual bool Switch(char letter);
  // Called while the error of a switch is being handled. If it returns, parsing goes on.
  virtual void OptionError(const CBsrException&) { throw; }

 private:
  void BeginItem(unsigned flags);
  uint32_t ReadDigits(uint32_t base, unsigned flags, uint32_t maximum, int noDigitError);
  void ReadEscape(std::string& out);
  bool TakeLineBreak(std::string& out);
  bool ContinuesAfterQuote(std::string& out, unsigned flags);
  int ScanString(std::string& out, unsigned flags, size_t maximumLength);
  char NextFileCharacter(bool& quoted, bool fixed);
  std::string ReadHostPath();

  std::string text_;
  size_t position_ = 0;
  size_t tokenStart_ = 0;
  int lastError_ = 0;
};

}  // namespace dorwin
