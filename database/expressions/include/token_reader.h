// TKRVTokenReader: the current token, and the accept, expect and fail operations that all parsers
// share.
#pragma once

#include <string>
#include <string_view>

#include "lexer.h"

namespace krv {

// Reads from the lexer's current token on. Errors name the token that stands there.
class TKRVTokenReader {
 protected:
  explicit TKRVTokenReader(TKRVLexer& lexer) : Lexer(lexer) { LoadToken(); }

  TKRVLexer& Lexer;
  TToken Token;  // of kind tktNone at the end of the statement

  void LoadToken() { Lexer.GetCurrentToken(Token); }  // after others have read
  void NextToken() { Lexer.GetNextToken(Token); }
  void GoTo(size_t position) {
    Lexer.SetPosition(position);
    LoadToken();
  }

  bool Is(Keyword word) const { return IsReservedWord(Token, word); }
  bool Is(TTokenType type) const { return Token.TokenType == type; }
  bool IsSymbol(std::string_view text) const { return Is(tktString) && Token.Text == text; }
  bool IsName() const { return IsName(Token); }
  static bool IsName(const TToken& token);  // in any kind of quotes or none; no reserved word
  // The same behind AS, where a reserved word is a name, too; but not a FROM that continues the
  // statement because the name is missing.
  bool IsNameBehindAs() const;
  // Whether the text from `position`, which stands behind a parenthesis, is a SELECT or several
  // that are combined, rather than a value or a table that begins with one.
  bool IsQueryExpression(size_t position) const;

  // Steps over the current token if it matches; else returns false.
  bool Accept(Keyword word);
  bool Accept(TTokenType type);
  bool AcceptSymbol(std::string_view text);

  // Steps over the token, or raises "Token '%s' expected, but '%s' found at line %d, column %d".
  void Expect(Keyword word, int code);
  void Expect(TTokenType type, int code);  // a parenthesis, a comma or a dot
  [[noreturn]] void FailExpecting(int code, std::string_view expected) const;

  // `format` takes the token's text, line and column; FailAt only the line and column.
  [[noreturn]] void Fail(int code, std::string_view format) const;
  [[noreturn]] void FailAt(int code, std::string_view format) const;
  // Fails where a value should stand. A reserved word there is often meant as a column's name:
  // GetValueHint says how to write that, and else what GetSyntaxHint does.
  [[noreturn]] void FailAtValue(int code, std::string_view format) const;
  std::string GetValueHint() const;

  // Scope guard that limits recursion: throws (NestingTooDeep) when constructs are nested too
  // deeply.
  class TNesting {
   public:
    explicit TNesting(const TKRVTokenReader& reader);
    ~TNesting() { --lexer_.Nesting; }
    TNesting(const TNesting&) = delete;

   private:
    TKRVLexer& lexer_;
  };
  static constexpr size_t kMaxNesting = 300;
  static constexpr std::string_view kTooDeep = "SQL is nested too deeply at line %d, column %d";
};

}  // namespace krv
