/*
 * Parser code stands on one current token and uses these methods to test it, step past it or
 * report it. The tests leave the token in place, Accept moves on only after a match, and Expect
 * turns a mismatch into an exception. Lookahead goes through the lexer, by peeking or by position,
 * while Token stays as it is. Errors take their line and column from Token, so a caller has to
 * report a problem before it moves on, or go back first. The nesting depth is a member of the
 * lexer, and TNesting raises it.
 */
#include "token_reader.h"

#include "krv_exception.h"
#include "native_errors.h"
#include "syntax_hints.h"

namespace krv {

namespace {

// Whether the token continues a query whose first SELECT is in parentheses.
bool ContinuesQuery(const TToken& token) {
  switch (token.ReservedWord) {
    case Keyword::Union:
    case Keyword::Except:
    case Keyword::Minus:
    case Keyword::Intersect:
    case Keyword::Order:
      return true;
    default:
      return false;
  }
}

}  // namespace

TKRVTokenReader::TNesting::TNesting(const TKRVTokenReader& reader) : lexer_(reader.Lexer) {
  // The test precedes the increment: a constructor that throws gets no destructor call, so nothing
  // would take the increment back.
  if (lexer_.Nesting == kMaxNesting) reader.FailAt(errors::NestingTooDeep, kTooDeep);
  ++lexer_.Nesting;
}

// Brackets or quotes make a name of whatever they enclose. A plain token is judged by its first
// character, so '||' and '<=' are refused. The test for empty text also keeps front() defined.
bool TKRVTokenReader::IsName(const TToken& token) {
  if (token.Text.empty()) return false;
  if (token.TokenType != tktString) {
    return token.TokenType == tktBracketedString || token.TokenType == tktQuotedString;
  }
  static constexpr std::string_view kOperatorCharacters = "+-*/=<>|";
  return kOperatorCharacters.find(token.Text.front()) == std::string_view::npos;
}

// Behind AS a reserved word may be a name too. FROM could also start the next clause, so it counts
// as a name only before a comma or another FROM, as in SELECT a AS from FROM t.
bool TKRVTokenReader::IsNameBehindAs() const {
  if (!Is(Keyword::From)) return IsName() || Is(tktReservedWord);
  TToken next;
  Lexer.PeekNextToken(next);
  return next.TokenType == tktComma || IsReservedWord(next, Keyword::From);
}

bool TKRVTokenReader::Accept(Keyword word) {
  if (!Is(word)) return false;
  NextToken();
  return true;
}

bool TKRVTokenReader::Accept(TTokenType type) {
  if (!Is(type)) return false;
  NextToken();
  return true;
}

bool TKRVTokenReader::AcceptSymbol(std::string_view text) {
  if (!IsSymbol(text)) return false;
  NextToken();
  return true;
}

void TKRVTokenReader::Expect(Keyword word, int code) {
  if (!Accept(word)) FailExpecting(code, KeywordText(word));
}

void TKRVTokenReader::Expect(TTokenType type, int code) {
  if (Accept(type)) return;
  // FailExpecting throws, so the cases need no break. A type without a case is reported as a
  // missing dot.
  switch (type) {
    case tktLeftParenthesis:
      FailExpecting(code, "(");
    case tktRightParenthesis:
      FailExpecting(code, ")");
    case tktComma:
      FailExpecting(code, ",");
    default:
      FailExpecting(code, ".");
  }
}

// `position` is the place of the token behind an opening parenthesis, not of the parenthesis
// itself. The scan works on a local token and moves nothing, so the caller can still choose how to
// parse.
bool TKRVTokenReader::IsQueryExpression(size_t position) const {
  TToken token;
  size_t depth = 0;
  while (Lexer.TokenAt(position + depth, token) && token.TokenType == tktLeftParenthesis) {
    if (++depth > kMaxNesting) return false;
  }
  if (!IsReservedWord(token, Keyword::Select)) return false;
  if (depth == 0) return true;

  // ((SELECT …) + 1) is a value, ((SELECT …) UNION …) and ((SELECT …)) are queries. The token
  // behind each closing parenthesis, from the innermost outwards, decides.
  for (position += depth; depth; --depth) {
    // Starts with one parenthesis open and stops just behind the one that closes it, so the next
    // pass begins inside the next outer one. In ((SELECT 1) + 1) the token found there is '+',
    // which makes it a value.
    for (size_t open = 1; open;) {
      if (!Lexer.TokenAt(position++, token)) return false;
      if (token.TokenType == tktLeftParenthesis) ++open;
      if (token.TokenType == tktRightParenthesis) --open;
    }
    Lexer.TokenAt(position, token);
    if (token.TokenType != tktRightParenthesis && !ContinuesQuery(token)) return false;
  }
  return true;
}

void TKRVTokenReader::FailExpecting(int code, std::string_view expected) const {
  throw EKRVException::CreateFmt(
      code, "Token '%s' expected, but '%s' found at line %d, column %d" + GetSyntaxHint(Lexer),
      expected, Token.Text, Token.LineNum, Token.ColumnNum);
}

// The format must take the token's text, the line and the column, in this order; the format given
// to FailAt takes only the last two.
void TKRVTokenReader::Fail(int code, std::string_view format) const {
  throw EKRVException::CreateFmt(code, std::string(format) + GetSyntaxHint(Lexer), Token.Text,
                                 Token.LineNum, Token.ColumnNum);
}

std::string TKRVTokenReader::GetValueHint() const {
  TToken next;
  Lexer.PeekNextToken(next);
  // The hint fits neither a function's name, nor a FROM behind a superfluous comma, nor INTERVAL 7.
  const bool isColumn = Is(tktReservedWord) && next.TokenType != tktLeftParenthesis &&
                        next.TokenType != tktInt && !IsName(next);
  if (!isColumn) return GetSyntaxHint(Lexer);
  return ". It is a reserved word: a column of that name is written [" + std::string(Token.Text) +
         "]";
}

void TKRVTokenReader::FailAtValue(int code, std::string_view format) const {
  throw EKRVException::CreateFmt(code, std::string(format) + GetValueHint(), Token.Text,
                                 Token.LineNum, Token.ColumnNum);
}

void TKRVTokenReader::FailAt(int code, std::string_view format) const {
  throw EKRVException::CreateFmt(code, format, Token.LineNum, Token.ColumnNum);
}

}  // namespace krv
