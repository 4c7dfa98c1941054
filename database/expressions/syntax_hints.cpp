#include "syntax_hints.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "code_page.h"
#include "krv_exception.h"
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

constexpr TOtherWord kOtherFunctions[] = {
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
    {"NOW", "NOW"},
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
                                   {"WITH", "FROM (SELECT ...) name"},
                                   {"COLUMN", "ADD (column type)"},
                                   {"ILIKE", "UPPER(a) LIKE UPPER(b)"},
                                   {"!", "a <> b"},
                                   {"%", "a - a / b * b"}};

constexpr std::string_view kFraction = "MONEY or FLOAT",
                           kAnyText = "VARCHAR(length), or MEMO for a column of long texts",
                           kCounter = "AUTOINC";

constexpr TOtherWord kTypes[] = {
    {"INT", "INTEGER"},
    {"TINYINT", "SHORTINT or BYTE"},
    {"MEDIUMINT", "INTEGER"},
    {"BIGINT", "LARGEINT"},
    {"SERIAL", kCounter},
    {"IDENTITY", kCounter},
    {"REAL", "FLOAT"},
    {"DECIMAL", kFraction},
    {"NUMERIC", kFraction},
    {"NUMBER", kFraction},
    {"TEXT", kAnyText},
    {"VARCHAR2", "VARCHAR(length)"},
    {"CHARACTER", "CHAR(length)"},
    {"NCHAR", "WIDECHAR(length)"},
    {"NVARCHAR", "WIDEVARCHAR(length)"},
    {"NTEXT", "WIDEMEMO"},
    {"BINARY", "BYTES(length)"},
    {"VARBINARY", "VARBYTES(length)"},
    {"BYTEA", "BLOB"},
    {"UUID", "GUID"},
};

std::string FindHint(std::span<const TOtherWord> known, std::string_view word,
                     std::string_view behind = {}) {
  const auto found = std::ranges::find_if(
      known, [&](const TOtherWord& other) { return EqualIgnoringCase(other.Word, word); });
  if (found == known.end()) return {};
  const std::string_view shown = found->Word == "%" ? "%%" : found->Word;
  return ". Instead of " + std::string(shown) + std::string(behind) + ", write " +
         std::string(found->Instead);
}

// Whether the lexer stands between two rows of VALUES.
bool IsBetweenRows(const TKRVLexer& lexer) {
  TToken token;
  size_t position = lexer.GetPosition();
  if (!lexer.TokenAt(position, token) || token.TokenType != tktComma) return false;
  for (int open = 0; position-- > 0 && lexer.TokenAt(position, token);) {
    if (token.TokenType == tktRightParenthesis) ++open;
    if (token.TokenType == tktLeftParenthesis) --open;
    if (open == 0) break;
  }
  return position > 0 && lexer.TokenAt(position - 1, token) &&
         IsReservedWord(token, Keyword::Values);
}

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

// Whether the lexer stands behind a star that is the first of several columns.
bool IsBehindStar(const TKRVLexer& lexer) {
  const size_t position = lexer.GetPosition();
  TToken comma, star, select;
  return position > 1 && lexer.TokenAt(position, comma) && comma.TokenType == tktComma &&
         lexer.TokenAt(position - 1, star) && star.Text == "*" &&
         lexer.TokenAt(position - 2, select) &&
         (IsReservedWord(select, Keyword::Select) || IsReservedWord(select, Keyword::Distinct));
}

}  // namespace

std::string GetSyntaxHint(const TKRVLexer& lexer) {
  const size_t here = lexer.GetPosition();
  for (const size_t position : {here, here - 1}) {
    TToken word, next;
    if (position > here || !lexer.TokenAt(position, word)) continue;
    if (word.TokenType != tktString && word.TokenType != tktReservedWord) continue;
    const bool isCall = lexer.TokenAt(position + 1, next) && next.TokenType == tktLeftParenthesis;
    const std::string hint =
        isCall ? FindHint(kOtherFunctions, word.Text, "()") : FindHint(kClauses, word.Text);
    if (!hint.empty()) return hint;
  }
  if (IsBetweenRows(lexer)) return ". VALUES takes one row: write an INSERT for each";
  if (IsBehindStar(lexer)) return ". Beside other columns, write table.* for all of a table";
  TToken token;
  lexer.GetCurrentToken(token);
  constexpr std::string_view kOperators[] = {"+", "-", "*", "/", "||"};
  const bool isExpression = token.TokenType == tktLeftParenthesis ||
                            std::ranges::find(kOperators, token.Text) != std::end(kOperators);
  if (isExpression && IsBehindOrderedColumn(lexer))
    return ". ORDER BY takes columns: select the expression AS a name, and order by that name";
  return {};
}

void RefuseDateWithoutQuotes(TKRVExprNode& value, BaseType beside) {
  const bool isDate = beside == BaseType::Date || beside == BaseType::DateTime;
  if (!isDate || value.Operator != TKRVExprOperator::Sum || value.Children.size() != 3) return;
  int64_t parts[3] = {};
  for (size_t i = 0; i < 3; ++i) {
    const TKRVExprNodeConst* const part = value.Children[i]->AsConst();
    if (!part || part->Value.DataType() != BaseType::Integer || part->Value.IsNull()) return;
    parts[i] = part->Value.GetAsLargeInt();
  }
  const auto day = DayFromCalendar(
      {static_cast<int>(parts[0]), static_cast<int>(-parts[1]), static_cast<int>(-parts[2])});
  if (!day || parts[0] < 1000) return;
  throw EKRVException::CreateFmt(errors::ConversionFailedForValue,
                                 "A date needs quotes: write '%s'", DateToText(*day));
}

std::string GetTypeHint(std::string_view type) { return FindHint(kTypes, type); }

}  // namespace krv
