// The text of an SQL script, in UTF-8, as statements and tokens. Every parser of the engine reads its input
// here and never looks at characters.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "keywords.h"
#include "sql_params.h"
#include "typed_value.h"

namespace krv {

enum TTokenType : uint8_t {
  tktNone,             // the end of the statement
  tktString,           // identifier, back-quoted name or operator
  tktQuotedString,     // text in single or double quotes
  tktBracketedString,  // name in square brackets
  tktInt,
  tktFloat,         // a number with a point or an exponent
  tktReservedWord,  // not the name of a function without its parenthesis: that is a tktString
  tktParameter,     // :name or ?
  tktLeftParenthesis,
  tktRightParenthesis,
  tktComma,
  tktDot,
};

// A copy is cheap. Text and value live until the lexer goes to another statement.
struct TToken {
  TTokenType TokenType = tktNone;
  Keyword ReservedWord = Keyword::None;
  int32_t LineNum = 1;  // of the first character, counted from 1
  int32_t ColumnNum = 1;
  bool HasDoubleQuotes = false;  // a tktQuotedString
  // The token's text without quotes, brackets or the colon of a parameter.
  std::string_view Text;
  // The value of a tktParameter, or of a tktQuotedString with a character that code page 1252
  // lacks.
  const TKRVVariant* ParamValue = nullptr;
};

// Only tokens of kind tktReservedWord have a keyword.
inline bool IsReservedWord(const TToken& token, Keyword word) { return token.ReservedWord == word; }

// Reads one statement after the other, each when it is asked for: a long script never has all of
// its tokens in memory.
class TKRVLexer {
 public:
  // `params` may be null when the text holds none.
  TKRVLexer(std::string text, const TKRVSQLParams* params);
  ~TKRVLexer();
  TKRVLexer(const TKRVLexer&) = delete;
  TKRVLexer& operator=(const TKRVLexer&) = delete;

  // Goes to the next statement, the first one after construction; false past the last. Errors of
  // its text are raised here. The tokens of the statement before end with it.
  bool NextCommand();
  void Restart();  // before the first statement

  // The following read the current statement. At its end they return false and give a token of kind
  // tktNone with the place of the last one.
  bool GetCurrentToken(TToken& token) const { return TokenAt(position_, token); }
  bool PeekNextToken(TToken& token) const { return TokenAt(position_ + 1, token); }
  bool GetNextToken(TToken& token);
  bool TokenAt(size_t position, TToken& token) const;

  // The index of the current token within its statement.
  size_t GetPosition() const { return position_; }
  void SetPosition(size_t position) { position_ = position; }

  size_t Nesting = 0;  // of the parsers at work, which keep it

 private:
  friend class TTokenizer;

  const std::string text_;
  const TKRVSQLParams* const params_;
  std::unique_ptr<class TTokenizer> tokenizer_;
  std::vector<TToken> tokens_;  // of the current statement
  size_t position_ = 0;
  std::deque<std::string> unquoted_;  // token texts that differ from the script
  std::deque<TKRVVariant> values_;    // of its parameters, copied, and of wide texts
};

}  // namespace krv
