#include "syntax_hints.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <string_view>

#include "code_page.h"
#include "expr_aggregate.h"
#include "expr_conditions.h"
#include "integer_field.h"
#include "krv_exception.h"
#include "lexer.h"
#include "native_errors.h"

namespace krv {

namespace {

struct TOtherWord {
  std::string_view Word, Instead;
};

// Advice for functions that this SQL lacks: expressions that give the same results when they are taken literally, also
// for NULL (as which '' counts), negative numbers, MONEY and dates with a time.
constexpr std::string_view kFirstWithValue =
    "CASE WHEN a IS NULL THEN b ELSE a END, but a = b for COALESCE(a, '') = b, and NOT (a = b) for "
    "COALESCE(a, '') <> b; where both may be missing, a || '.' = b || '.'";
constexpr std::string_view kChoice = "CASE WHEN ... THEN ... ELSE ... END";
constexpr std::string_view kPartOfDate =
    "CAST(TOSTRING(date, 'MM') AS INTEGER), with YYYY, DD, HH24 or NN for year, day, hour or "
    "minute";
constexpr std::string_view kDateAsText = "TOSTRING(date, 'YYYY-MM-DD HH24:NN:SS')";
constexpr std::string_view kPartOfText =
    "SUBSTRING(text, first, count), from LENGTH(text) - 3 for the last 4 letters";
constexpr std::string_view kPlaceInText = "POS(part, text)";
constexpr std::string_view kRemainder =
    "a - a / b * b for whole numbers, and a - CAST(a / (b * 1.0) AS LARGEINT) * b for others";
constexpr std::string_view kLastNumber =
    "LASTAUTOINC(table, column), as a query SELECT TOP 1 LASTAUTOINC(table, column) FROM table";
constexpr std::string_view kCut = "SELECT TOP count, or TOP 10, 21 for rows 21 to 30";

constexpr TOtherWord kOtherFunctions[] = {
    {"COALESCE", kFirstWithValue},
    {"IFNULL", kFirstWithValue},
    {"ISNULL", kFirstWithValue},
    {"NVL", kFirstWithValue},
    {"NULLIF", "CASE WHEN NOT (a = b) THEN a END"},
    {"IF", kChoice},
    {"IIF", kChoice},
    {"DECODE", kChoice},
    {"YEAR", "CAST(TOSTRING(date, 'YYYY') AS INTEGER)"},
    {"MONTH", "CAST(TOSTRING(date, 'MM') AS INTEGER)"},
    {"DAY", "CAST(TOSTRING(date, 'DD') AS INTEGER)"},
    {"HOUR", "CAST(TOSTRING(date, 'HH24') AS INTEGER)"},
    {"MINUTE", "CAST(TOSTRING(date, 'NN') AS INTEGER)"},
    {"EXTRACT", kPartOfDate},
    {"DATEPART", kPartOfDate},
    {"DATE_FORMAT", kDateAsText},
    {"STRFTIME", kDateAsText},
    {"TO_CHAR", kDateAsText},
    {"TO_DATE", "TODATE(text, 'YYYY-MM-DD'), with HH24:NN:SS for a time"},
    {"DATE", "CAST(date AS DATE)"},
    {"DATEADD", "date + days, where an hour is 1.0 / 24"},
    {"DATEDIFF", "CAST(until AS DATE) - CAST(since AS DATE) for days"},
    {"GETDATE", "NOW"},
    {"NOW", "NOW"},
    {"CURDATE", "CURRENT_DATE"},
    {"CONCAT", "a || b, with sums and products in parentheses"},
    {"SUBSTR", kPartOfText},
    {"MID", kPartOfText},
    {"LEFT", "SUBSTRING(text, 1, count)"},
    {"RIGHT", "SUBSTRING(text, LENGTH(text) - count + 1)"},
    {"LEN", "LENGTH(text)"},
    {"CHAR_LENGTH", "LENGTH(text)"},
    {"INSTR", kPlaceInText},
    {"CHARINDEX", kPlaceInText},
    {"LOCATE", kPlaceInText},
    {"UCASE", "UPPER(text)"},
    {"LCASE", "LOWER(text)"},
    {"MOD", kRemainder},
    {"LN", "LOG(a)"},
    {"CEILING", "CEIL(a)"},
    {"LAST_INSERT_ID", kLastNumber},
    {"LAST_INSERT_ROWID", kLastNumber},
};

constexpr TOtherWord kClauses[] = {
    {"LIMIT", kCut},
    {"OFFSET", kCut},
    {"FETCH", kCut},
    {"BEGIN", "START TRANSACTION"},
    {"WITH", "FROM (SELECT ...) name"},
    {"COLUMN", "ADD (column type) or MODIFY (column type)"},
    {"INTERVAL",
     "a number of days, where an hour is 1.0 / 24, but 3600000 beside a TIME less a TIME, and "
     "'10:00' to compare such a span"},
    {"ILIKE", "UPPER(a) LIKE UPPER(b)"},
    {"!", "a <> b"},
    {"%", kRemainder}};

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
    {"CHARACTER", "CHAR(length) or VARCHAR(length)"},
    {"NCHAR", "WIDECHAR(length)"},
    {"NVARCHAR", "WIDEVARCHAR(length)"},
    {"NTEXT", "WIDEMEMO"},
    {"BINARY", "BYTES(length)"},
    {"VARBINARY", "VARBYTES(length)"},
    {"BYTEA", "BLOB"},
    {"UUID", "GUID(38)"},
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

// Whether the word there is a column's DEFAULT, also in parentheses.
bool IsBehindDefault(const TKRVLexer& lexer, size_t position) {
  TToken token;
  do {
    if (!lexer.TokenAt(--position, token)) return false;
  } while (token.TokenType == tktLeftParenthesis);
  return IsReservedWord(token, Keyword::Default);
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

// A whole number that stands in the statement, also as 24 * 60; 0 for all else. Who divides a parameter may mean days.
double WrittenInteger(TKRVExprNode& node) {
  if (node.Operator == TKRVExprOperator::Multiply)
    return WrittenInteger(*node.Children[0]) * WrittenInteger(*node.Children[1]);
  const TKRVExprNodeConst* const constant = node.AsConst();
  return constant && constant->IsWrittenNumber ? constant->Value.GetAsDouble() : 0;
}

// Whether the value is a part of a day that has become 0, or is reckoned from one.
bool HasLostHours(TKRVExprNode& value) {
  using enum TKRVExprOperator;
  if (value.Operator == Divide) {
    double day = 1;
    TKRVExprNode* divided = &value;
    for (; divided->Operator == Divide; divided = divided->Children[0].get())
      day *= WrittenInteger(*divided->Children[1]);
    const double part = std::abs(WrittenInteger(*divided));
    const bool isDay = day == 24 || day == 24 * 60 || day == 24 * 60 * 60;
    if (isDay && part > 0 && part < day) return true;
  }
  const bool isReckoned =
      value.Operator == Negate || value.Operator == Multiply || value.Operator == Divide;
  return isReckoned && std::ranges::any_of(value.Children,
                                           [](const auto& child) { return HasLostHours(*child); });
}

bool ReadsOwnColumn(TKRVExprNode& node) {
  return (node.AsField() && node.GetOuterDepth() == 0) ||
         std::ranges::any_of(node.Children,
                             [](const auto& child) { return ReadsOwnColumn(*child); });
}

}  // namespace

std::string GetSyntaxHint(const TKRVLexer& lexer) {
  const size_t here = lexer.GetPosition();
  for (const size_t position : {here, here - 1}) {
    TToken word, next;
    if (position > here || !lexer.TokenAt(position, word)) continue;
    if (word.TokenType != tktString && word.TokenType != tktReservedWord) continue;
    const bool isCall = lexer.TokenAt(position + 1, next) && next.TokenType == tktLeftParenthesis;
    if (isCall && IsBehindDefault(lexer, position))
      return ". DEFAULT takes a constant: write the function in each INSERT";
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

void RefuseDateWithoutQuotes(TKRVExprNode& value, BaseType beside, bool isCompared) {
  if (beside != BaseType::Date && beside != BaseType::DateTime) return;
  const auto wholeNumber = [](TKRVExprNode& node) -> int64_t {
    const TKRVExprNodeConst* const constant = node.AsConst();
    const bool isWhole = constant && IsIntegerType(constant->Value.DataType());
    return isWhole && !constant->Value.IsNull() ? constant->Value.GetAsLargeInt() : 0;
  };
  const int64_t digits = wholeNumber(value);
  const bool isYear = isCompared && IsBetween(1000, digits, 9999);
  const bool isDay =
      IsBetween(1000, digits / 10000, 9999) &&
      DayFromCalendar({static_cast<int>(digits / 10000), static_cast<int>(digits / 100 % 100),
                       static_cast<int>(digits % 100)});
  std::array<int64_t, 3> parts{};
  if (value.Operator == TKRVExprOperator::Sum && value.Children.size() == 3) {
    parts = {wholeNumber(*value.Children[0]), -wholeNumber(*value.Children[1]),
             -wholeNumber(*value.Children[2])};
  } else if (value.Operator == TKRVExprOperator::Divide &&
             value.Children[0]->Operator == TKRVExprOperator::Divide) {
    parts = {wholeNumber(*value.Children[0]->Children[0]),
             wholeNumber(*value.Children[0]->Children[1]), wholeNumber(*value.Children[1])};
  }
  // Somebody who reckons with numbers of days begins with a larger one: 9999 is a day of the year 28.
  const auto isPart = [](int64_t part) { return IsBetween(1, part, 9999); };
  if (!isYear && !isDay && !std::ranges::all_of(parts, isPart)) return;
  throw EKRVException(digits ? errors::ValueOutOfRange : errors::ConversionFailedForValue,
                      "A date needs quotes: write 'YYYY-MM-DD'");
}

void RefuseLostHours(const std::vector<TKRVExprNode::Ptr>& operands) {
  const auto countsDays = [](const auto& operand) {
    const BaseType ends = operand->GetFacts().EndsOfSpan;
    const BaseType type = ends == BaseType::None ? TypeOf(*operand) : ends;
    return type == BaseType::Date || type == BaseType::DateTime;
  };
  const auto isLost = [](const auto& operand) { return HasLostHours(*operand); };
  if (std::ranges::any_of(operands, isLost) && std::ranges::any_of(operands, countsDays))
    throw EKRVException(errors::ConversionFailedForValue,
                        "Whole numbers divide as such: 1 / 24 is 0, and an hour 1.0 / 24");
}

const TKRVExprNodeConst* FindQuotedText(TKRVExprNode& node) {
  TKRVExprNode* first = &node;
  while (!first->Children.empty()) {
    const TKRVExprNodeAggregated* const group = first->AsAggregate();
    if (group && group->Operator == TKRVExprOperator::Count && !group->IgnoresRepeats())
      return nullptr;  // COUNT("id") counts the rows, as COUNT([id]) does
    first = first->Children[0].get();
    if (dynamic_cast<TKRVExprNodeCondition*>(first)) return nullptr;
  }
  const TKRVExprNodeConst* const text = first->AsConst();
  // A condition that is bound again has numbers in place of texts like "2024".
  const bool isText =
      text && text->HasDoubleQuotes && text->Value.IsString() && !text->Value.IsNull();
  return isText && !ReadsOwnColumn(node) ? text : nullptr;
}

EKRVException TextForColumn(const TKRVExprNodeConst& text) {
  const std::string name = text.Value.GetAsString();
  return EKRVException::CreateFmt(
      errors::ConditionExpected,
      "Double quotes make a text: write [%s] for the column, or '%s' for the text", name, name);
}

std::string GetTypeHint(const TKRVLexer& lexer, bool isCast) {
  TToken type, next;
  lexer.GetCurrentToken(type);
  const bool hasLength = lexer.PeekNextToken(next) && next.TokenType == tktLeftParenthesis;
  std::string hint = FindHint(kTypes, type.Text, hasLength ? "(...)" : "");
  if (isCast && hasLength && hint.ends_with(kFraction)) hint += kRoundingHint;
  return hint;
}

}  // namespace krv
