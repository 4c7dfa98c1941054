#include "syntax_hints.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "code_page.h"
#include "lexer.h"

namespace krv {

namespace {

struct TOtherWord {
  std::string_view Word, Instead;
};

constexpr std::string_view kFirstWithValue = "CASE WHEN a IS NULL THEN b ELSE a END",
                           kChoice = "CASE WHEN ... THEN ... ELSE ... END",
                           kPartOfDate = "TOSTRING(date, 'YYYY'), with MM for the month",
                           kPartOfText = "SUBSTRING(text, first, count)",
                           kPlaceInText = "POS(part, text)", kCut = "SELECT TOP count, first";

constexpr TOtherWord kFunctions[] = {
    {"COALESCE", kFirstWithValue},
    {"IFNULL", kFirstWithValue},
    {"ISNULL", kFirstWithValue},
    {"NVL", kFirstWithValue},
    {"NULLIF", "CASE WHEN a <> b THEN a END"},
    {"IF", kChoice},
    {"IIF", kChoice},
    {"DECODE", kChoice},
    {"YEAR", kPartOfDate},
    {"MONTH", kPartOfDate},
    {"DAY", kPartOfDate},
    {"HOUR", kPartOfDate},
    {"EXTRACT", kPartOfDate},
    {"DATEPART", kPartOfDate},
    {"DATE_FORMAT", kPartOfDate},
    {"STRFTIME", kPartOfDate},
    {"TO_CHAR", kPartOfDate},
    {"TO_DATE", "TODATE(text, 'YYYY-MM-DD')"},
    {"DATEADD", "date + days"},
    {"DATEDIFF", "date - date"},
    {"GETDATE", "NOW"},
    {"CURDATE", "CURRENT_DATE"},
    {"CONCAT", "a || b"},
    {"SUBSTR", kPartOfText},
    {"MID", kPartOfText},
    {"LEFT", kPartOfText},
    {"LEN", "LENGTH(text)"},
    {"CHAR_LENGTH", "LENGTH(text)"},
    {"INSTR", kPlaceInText},
    {"CHARINDEX", kPlaceInText},
    {"LOCATE", kPlaceInText},
    {"UCASE", "UPPER(text)"},
    {"LCASE", "LOWER(text)"},
    {"MOD", "a - a / b * b"},
    {"LN", "LOG(a)"},
    {"CEILING", "CEIL(a)"},
    {"LAST_INSERT_ID", "LASTAUTOINC(table, column)"},
    {"LAST_INSERT_ROWID", "LASTAUTOINC(table, column)"},
};

constexpr TOtherWord kClauses[] = {{"LIMIT", kCut},
                                   {"OFFSET", kCut},
                                   {"FETCH", kCut},
                                   {"BEGIN", "START TRANSACTION"},
                                   {"%", "a - a / b * b"}};

// Whether the lexer stands in the list behind ORDER BY, and there behind a column.
bool IsBehindOrderedColumn(const TKRVLexer& lexer) {
  TToken token;
  for (size_t position = lexer.GetPosition(); position-- > 0 && lexer.TokenAt(position, token);) {
    if (IsReservedWord(token, Keyword::By)) {
      return position > 0 && lexer.TokenAt(position - 1, token) &&
             IsReservedWord(token, Keyword::Order);
    }
    if (token.TokenType == tktLeftParenthesis || token.TokenType == tktRightParenthesis) break;
  }
  return false;
}

}  // namespace

std::string GetSyntaxHint(const TKRVLexer& lexer) {
  const size_t here = lexer.GetPosition();
  for (const size_t position : {here, here - 1}) {
    TToken word, next;
    if (position > here || !lexer.TokenAt(position, word)) continue;
    if (word.TokenType != tktString && word.TokenType != tktReservedWord) continue;
    const bool isCall = lexer.TokenAt(position + 1, next) && next.TokenType == tktLeftParenthesis;
    const std::span<const TOtherWord> known =
        isCall ? std::span<const TOtherWord>(kFunctions) : std::span<const TOtherWord>(kClauses);
    const auto found = std::ranges::find_if(
        known, [&](const TOtherWord& other) { return EqualIgnoringCase(other.Word, word.Text); });
    if (found != known.end()) {
      const std::string_view shown = found->Word == "%" ? "%%" : found->Word;
      return ". Instead of " + std::string(shown) + ", write " + std::string(found->Instead);
    }
  }
  TToken token;
  lexer.GetCurrentToken(token);
  constexpr std::string_view kOperators[] = {"+", "-", "*", "/", "||"};
  const bool isExpression = token.TokenType == tktLeftParenthesis ||
                            std::ranges::find(kOperators, token.Text) != std::end(kOperators);
  if (isExpression && IsBehindOrderedColumn(lexer))
    return ". ORDER BY takes columns: select the expression AS a name, and order by that name";
  return {};
}

}  // namespace krv
