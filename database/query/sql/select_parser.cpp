#include "select_parser.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "expression_parser.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "syntax_hints.h"

namespace krv {

namespace {

// In "SELECT … UNION SELECT … ORDER BY x", the last SELECT has read the order, but it orders the
// whole. The last SELECT keeps the order only if this decides about its own rows, or both stand in
// parentheses.
void TakeOrderOfLast(TKRVQueryExpression& query) {
  TKRVQueryExpression* last = &query;
  while (last->Right && (last == &query || !last->InParentheses)) last = last->Right.get();
  if (last == &query || last->InParentheses || last->Select->TopCount >= 0) return;
  query.SortSpecs = std::exchange(last->Select->SortSpecs, {});
}

bool HasInto(const TKRVQueryExpression& query) {
  if (query.Select) return !query.Select->Into.TableName.empty();
  return HasInto(*query.Left) || HasInto(*query.Right);
}

}  // namespace

void TKRVStatementReader::ExpectEnd() const {
  if (Is(tktNone)) return;
  Fail(errors::CommandEndExpected,
       "End of SQL command expected, but '%s' found at line %d, column %d");
}

TKRVExpression TKRVStatementReader::ParseValue() {
  TKRVExpression value(TKRVExpressionParser(Lexer, &Host).ParseExpression());
  LoadToken();
  return value;
}

TKRVExpression TKRVStatementReader::ParseCondition() {
  TKRVExpression condition(TKRVExpressionParser(Lexer, &Host).ParseCondition());
  LoadToken();
  return condition;
}

std::vector<std::string> TKRVStatementReader::ParseFieldNameList() {
  std::vector<std::string> names;
  do {
    if (!IsName()) {
      if (names.empty()) {
        FailAtValue(errors::ColumnWordExpected,
                    "Field name expected, but expression '%s...' found at line %d, column %d");
      }
      FailAtValue(errors::UnexpectedWordInSelect, kUnexpectedToken);
    }
    names.emplace_back(Token.Text);
    NextToken();
  } while (Accept(tktComma));
  return names;
}

bool TKRVStatementReader::ParseAlias(std::string& name) {
  if (Accept(Keyword::As)) {
    if (!IsNameBehindAs()) {
      Fail(errors::TableAliasExpected,
           "Field pseudonym expected, but '%s' found at line %d, column %d");
    }
  } else if (!IsName() || Is(tktQuotedString)) {
    return false;
  }
  name = Token.Text;
  NextToken();
  return true;
}

TKRVTableName TKRVStatementReader::ParseTableName(int code, int memoryCode) {
  TKRVTableName table;
  table.InMemory = Accept(Keyword::Memory);
  const auto takeName = [&] {
    if (!IsName() && !Is(tktReservedWord)) {
      Fail(table.InMemory ? memoryCode : code, kTableNameExpected);
    }
    std::string name(Token.Text);
    NextToken();
    return name;
  };
  table.TableName = takeName();
  if (Accept(tktDot)) {
    table.DatabaseName = std::move(table.TableName);
    table.TableName = takeName();
  }
  return table;
}

void TKRVStatementReader::ParsePassword(std::string& password, int code) {
  if (!Accept(Keyword::Password)) return;
  if (!Is(tktQuotedString)) {
    // The word found here may be the password itself, so the message hides it.
    throw EKRVException::CreateFmt(
        code,
        "Quoted password expected (for PASSWORD \"passwordData\"), but '%s' found at line %d, "
        "column %d",
        "***", Token.LineNum, Token.ColumnNum);
  }
  password = Token.Text;
  NextToken();
}

std::unique_ptr<TKRVQueryExpression> TKRVSelectParser::ParseStatement() {
  QueryPtr query = ParseQuery();
  ExpectEnd();
  return query;
}

std::unique_ptr<TKRVQueryExpression> TKRVSelectParser::ParseQuery() {
  QueryPtr query = ParseQueryExpression();
  if (Is(Keyword::Order)) query->SortSpecs = ParseOrderBy();
  if (!query->Select && HasInto(*query)) {
    throw EKRVException(errors::IntoInUnion,
                        "UNION subselect cannot contain INTO caluse. Use SELECT * INTO table FROM "
                        "(select ... union select ...) instead");
  }
  return query;
}

std::unique_ptr<TKRVSelect> TKRVSelectParser::ParseClauses() {
  auto select = std::make_unique<TKRVSelect>();
  ParseClausesOf(*select);
  return select;
}

TKRVSelectParser::QueryPtr TKRVSelectParser::ParseQueryExpression() {
  const TNesting nesting(*this);
  QueryPtr query = ParseQueryTerm();
  while (true) {
    if (Accept(Keyword::Union)) {
      query = ParseSetOperation(TKRVSetOperation::Union, std::move(query));
    } else if (Accept(Keyword::Except) || Accept(Keyword::Minus)) {
      query = ParseSetOperation(TKRVSetOperation::Except, std::move(query));
    } else {
      TakeOrderOfLast(*query);
      return query;
    }
  }
}

TKRVSelectParser::QueryPtr TKRVSelectParser::ParseQueryTerm() {
  QueryPtr query = ParseQueryPrimary();
  while (Accept(Keyword::Intersect)) {
    query = ParseSetOperation(TKRVSetOperation::Intersect, std::move(query));
  }
  return query;
}

// Parses what follows the operator. Only UNION, EXCEPT and MINUS take a whole term on their right.
TKRVSelectParser::QueryPtr TKRVSelectParser::ParseSetOperation(TKRVSetOperation operation,
                                                               QueryPtr left) {
  auto query = std::make_unique<TKRVQueryExpression>();
  query->Operation = operation;
  query->Depth = left->Depth + 1;
  if (query->Depth > kMaxNesting) FailAt(errors::NestingTooDeep, kTooDeep);
  query->Left = std::move(left);
  query->All = Accept(Keyword::All);
  query->Corresponding = Accept(Keyword::Corresponding);
  if (query->Corresponding && Accept(Keyword::By)) {
    Expect(tktLeftParenthesis, errors::SetOperandOpening);
    query->CorrespondingFields = ParseFieldNameList();
    Expect(tktRightParenthesis, errors::SetOperandOpening);
  }
  query->Right = operation == TKRVSetOperation::Intersect ? ParseQueryPrimary() : ParseQueryTerm();
  return query;
}

TKRVSelectParser::QueryPtr TKRVSelectParser::ParseQueryPrimary() {
  if (Accept(tktLeftParenthesis)) {
    QueryPtr query = ParseQueryExpression();
    if (!Accept(tktRightParenthesis))
      FailAt(errors::SelectParenthesisMissing, "Missing symbol ')' at line %d, column %d");
    query->InParentheses = true;
    return query;
  }
  if (!Is(Keyword::Select)) FailExpecting(errors::ValuesOrSelectExpected, "SELECT");
  auto query = std::make_unique<TKRVQueryExpression>();
  query->Select = ParseSelect();
  return query;
}

std::unique_ptr<TKRVSelect> TKRVSelectParser::ParseSelect() {
  auto select = std::make_unique<TKRVSelect>();
  NextToken();
  select->Distinct = Accept(Keyword::Distinct);
  if (!select->Distinct) Accept(Keyword::All);
  ParseTop(*select);
  ParseSelectList(*select);
  ParseInto(select->Into);
  ParseClausesOf(*select);
  return select;
}

void TKRVSelectParser::ParseTop(TKRVSelect& select) {
  if (!Accept(Keyword::Top)) return;
  const auto takeNumber = [this](int code) {
    int64_t number = 0;
    const std::string_view text = Token.Text;
    const auto parsed = std::from_chars(text.data(), text.data() + text.size(), number);
    if (!Is(tktInt) || parsed.ec != std::errc()) {
      Fail(code, "Integer expected, but '%s' found at line %d, column %d");
    }
    NextToken();
    return number;
  };
  select.TopCount = takeNumber(errors::TopCountInvalid);
  if (Accept(tktComma))
    select.TopFirstRow = std::max<int64_t>(takeNumber(errors::TopFirstRowInvalid), 1);
}

void TKRVSelectParser::ParseSelectList(TKRVSelect& select) {
  if (AcceptSymbol("*")) return;
  do {
    TKRVSelectListItem item;
    item.Expression = ParseValue();
    if (item.Expression.IsEmpty()) {
      FailAtValue(errors::SelectExpressionExpected,
                  "Expression expected, but '%s' found at line %d, column %d");
    }
    const bool isNamed = Accept(Keyword::As);
    if (isNamed && !IsNameBehindAs()) {
      Fail(errors::ColumnAliasExpected,
           "Field pseudonym expected, but '%s' found at line %d, column %d");
    }
    if (isNamed || IsName()) {
      item.Pseudonym = Token.Text;
      NextToken();
    }
    if (TKRVExprNodeField* field = item.Expression.AsField()) {
      item.TableName = std::move(field->TableName);
      item.FieldName = std::move(field->FieldName);
      item.Expression = {};
    }
    select.SelectList.push_back(std::move(item));
  } while (Accept(tktComma));
}

void TKRVSelectParser::ParseInto(TKRVIntoTable& into) {
  if (!Accept(Keyword::Into)) return;
  into.InMemory = Accept(Keyword::Memory);
  into.Immediate = into.InMemory && Accept(Keyword::Immediate);
  const auto takeName = [&](int code) {
    if (!IsName() && !Is(tktReservedWord)) Fail(code, kTableNameExpected);
    std::string name(Token.Text);
    NextToken();
    return name;
  };
  into.TableName = takeName(errors::IntoTableExpected);
  if (Accept(tktDot)) {
    into.DatabaseName = std::move(into.TableName);
    into.TableName = takeName(errors::IntoMemoryTableExpected);
  }
}

void TKRVSelectParser::ParseFrom(TKRVSelect& select) {
  Expect(Keyword::From, errors::FromExpected);
  int code = errors::FromTableExpected;
  do {
    TKRVTableReference reference;
    if (!ParseTableReference(reference)) Fail(code, kTableNameExpected);
    select.TableRefs.push_back(std::move(reference));
    code = errors::FromNextTableExpected;
  } while (Accept(tktComma));
}

void TKRVSelectParser::ParseClausesOf(TKRVSelect& select) {
  ParseFrom(select);
  if (Accept(Keyword::Where)) select.WhereCondition = ParseCondition();
  if (Accept(Keyword::Group)) {
    Expect(Keyword::By, errors::GroupByExpected);
    select.GroupByFields = ParseFieldList();
  }
  if (Accept(Keyword::Having)) select.HavingCondition = ParseCondition();
  select.SortSpecs = ParseOrderBy();
}

// Parses a table reference with its joins. False when none begins here.
bool TKRVSelectParser::ParseTableReference(TKRVTableReference& reference) {
  const TNesting nesting(*this);
  if (!ParseFactor(reference)) return false;
  ParseJoins(reference);
  return true;
}

// A table, a query in parentheses, or joins in parentheses.
bool TKRVSelectParser::ParseFactor(TKRVTableReference& reference) {
  if (Is(Keyword::Select)) {
    reference.Subquery = ParseQuery();
  } else if (Is(tktLeftParenthesis)) {
    if (IsQueryExpression(Lexer.GetPosition() + 1)) {
      NextToken();
      reference.Subquery = ParseQuery();
    } else {
      NextToken();
      if (!ParseTableReference(reference)) {
        Fail(errors::DerivedTableName, "Field name expected, but '%s' found at line %d, column %d");
      }
    }
    Expect(tktRightParenthesis, errors::DerivedTableName);
    ParseAlias(reference.Pseudonym);
  } else if (IsName() || Is(tktReservedWord)) {
    reference.Table = ParseTableName(errors::FromTableExpected, errors::FromTableExpected);
    ParseAlias(reference.Pseudonym);
    ParsePassword(reference.Table.Password, errors::SelectTablePassword);
  } else {
    return false;
  }
  return true;
}

void TKRVSelectParser::ParseJoins(TKRVTableReference& reference) {
  for (size_t depth = 0;; ++depth) {
    if (depth > kMaxNesting) FailAt(errors::NestingTooDeep, kTooDeep);
    TKRVJoinType type = TKRVJoinType::Inner;
    bool natural = false;
    bool hasWords = false;
    // Each of these words must be followed by another one.
    const auto acceptWord = [&](Keyword word, int code) {
      if (!Accept(word)) return false;
      if (!Is(tktReservedWord)) Fail(code, kUnexpectedToken);
      return hasWords = true;
    };
    if (acceptWord(Keyword::Cross, errors::CrossJoinEndsEarly)) {
      type = TKRVJoinType::Cross;
    } else {
      natural = acceptWord(Keyword::Natural, errors::NaturalJoinEndsEarly);
      if (acceptWord(Keyword::Left, errors::LeftJoinEndsEarly)) {
        type = TKRVJoinType::Left;
      } else if (acceptWord(Keyword::Right, errors::RightJoinEndsEarly)) {
        type = TKRVJoinType::Right;
      } else if (acceptWord(Keyword::Full, errors::FullJoinEndsEarly)) {
        type = TKRVJoinType::Full;
      } else {
        acceptWord(Keyword::Inner, errors::InnerJoinEndsEarly);
      }
      if (hasWords) acceptWord(Keyword::Outer, errors::OuterJoinEndsEarly);
    }
    if (!Accept(Keyword::Join)) {
      if (hasWords) FailExpecting(errors::JoinExpected, "JOIN");
      return;
    }

    auto right = std::make_unique<TKRVTableReference>();
    // No condition has to follow the table of a NATURAL or a CROSS JOIN, so further joins are joined
    // to both.
    const bool isComplete = natural || type == TKRVJoinType::Cross;
    const bool hasTable = isComplete ? ParseFactor(*right) : ParseTableReference(*right);
    if (!hasTable) Fail(errors::JoinTableExpected, kTableNameExpected);
    auto left = std::make_unique<TKRVTableReference>(std::move(reference));
    reference = {};
    reference.Left = std::move(left);
    reference.Right = std::move(right);
    reference.JoinType = type;
    reference.Natural = natural;
    if (Accept(Keyword::On)) {
      reference.OnCondition = ParseCondition();
    } else if (Accept(Keyword::Using)) {
      Expect(tktLeftParenthesis, errors::JoinUsingOpening);
      reference.UsingFields = ParseFieldNameList();
      Expect(tktRightParenthesis, errors::JoinUsingOpening);
    }
  }
}

std::vector<TKRVFieldReference> TKRVSelectParser::ParseFieldList() {
  std::vector<TKRVFieldReference> fields;
  do {
    const TToken start = Token;
    if (!fields.empty() && !IsName() && !Is(tktReservedWord))
      Fail(errors::FieldListUnexpectedWord, kUnexpectedToken);
    const TKRVExpression value = ParseValue();
    const TKRVExprNodeField* field = value.AsField();
    if (!field) {
      constexpr std::string_view kMessage =
          "Field name expected, but expression '%s...' found at line %d, column %d";
      if (value.IsEmpty()) FailAtValue(errors::FieldExpectedNotExpression, kMessage);
      Token = start;
      Fail(errors::FieldExpectedNotExpression,
           std::string(kMessage) +
               (FindQuotedText(*value.Root())
                    ? ". Double quotes make a text: write [name] for a column"
                    : ". Select the expression AS a name, and group by that name"));
    }
    fields.push_back({field->TableName, field->FieldName});
  } while (Accept(tktComma));
  return fields;
}

std::vector<TKRVSortSpecification> TKRVSelectParser::ParseOrderBy() {
  std::vector<TKRVSortSpecification> specifications;
  if (!Accept(Keyword::Order)) return specifications;
  Expect(Keyword::By, errors::OrderByExpected);
  const auto takeName = [this](int code, std::string_view message) {
    if (!IsName() && !Is(tktReservedWord) && !Is(tktInt)) Fail(code, message);
    std::string name(Token.Text);
    NextToken();
    return name;
  };
  int code = errors::OrderByFieldExpected;
  std::string_view message = "Field name expected, but '%s' found at line %d, column %d";
  do {
    TKRVSortSpecification specification;
    specification.MayBeNumber = Is(tktInt) || Is(tktQuotedString);
    specification.FieldName = takeName(code, message);
    code = errors::OrderByNextField;
    message = kUnexpectedToken;
    if (Accept(tktDot)) {
      specification.TableName = std::move(specification.FieldName);
      specification.FieldName = takeName(errors::OrderByQualifiedField, kUnexpectedToken);
    }
    specification.Descending = Accept(Keyword::Desc);
    if (!specification.Descending) Accept(Keyword::Asc);
    specifications.push_back(std::move(specification));
  } while (Accept(tktComma));
  return specifications;
}

}  // namespace krv
