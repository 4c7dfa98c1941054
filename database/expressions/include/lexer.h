// The text of an SQL script as statements and tokens. Every parser of the engine reads its input
// here and never looks at characters.
#pragma once

#include <cstdint>
#include <deque>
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
  tktFloat,  // a number with a point or an exponent
  tktReservedWord,
  tktParameter,  // :name or ?
  tktLeftParenthesis,
  tktRightParenthesis,
  tktComma,
  tktDot,
};

// A copy is cheap; text and value live as long as the lexer.
struct TToken {
  TTokenType TokenType = tktNone;
  Keyword ReservedWord = Keyword::None;
  int32_t LineNum = 1;  // of the first character, counted from 1
  int32_t ColumnNum = 1;
  std::string_view Text;  // without quotes, brackets or the colon of a parameter
  const TKRVVariant* ParamValue = nullptr;
};

// Only tokens of kind tktReservedWord have a keyword.
inline bool IsReservedWord(const TToken& token, Keyword word) { return token.ReservedWord == word; }

class TKRVLexer {
 public:
  // Reads the whole text; every error of the text is raised here. The parameters' values are
  // copied; `params` may be null when the text holds none.
  TKRVLexer(std::string text, const TKRVSQLParams* params);
  TKRVLexer(const TKRVLexer&) = delete;
  TKRVLexer& operator=(const TKRVLexer&) = delete;

  size_t CommandCount() const { return commands_.size(); }
  // Goes to the next statement (the first one after construction); false past the last.
  bool NextCommand();

  // These read the current statement. At its end they answer false and give a token of kind
  // tktNone that keeps the place of the last one.
  bool GetCurrentToken(TToken& token) const { return At(position_, token); }
  bool PeekNextToken(TToken& token) const { return At(position_ + 1, token); }
  bool GetNextToken(TToken& token);

  // An index of a token within the current statement.
  size_t GetPosition() const { return position_; }
  void SetPosition(size_t position) { position_ = position; }
  bool TokenAt(size_t position, TToken& token) const { return At(position, token); }

 private:
  struct TSQLCommand {
    size_t firstToken;
    size_t tokenCount;
  };

  bool At(size_t position, TToken& token) const;

  const std::string text_;
  std::vector<TToken> tokens_;  // of all statements, one after the other
  std::vector<TSQLCommand> commands_;
  std::deque<std::string> unquoted_;  // token texts that differ from the script
  std::deque<TKRVVariant> values_;
  size_t nextCommand_ = 0;
  const TToken* current_ = nullptr;  // the current statement's tokens
  size_t currentCount_ = 0;
  size_t position_ = 0;

  friend class TTokenizer;
};

}  // namespace krv
