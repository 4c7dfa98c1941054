#include "data_parser.h"

#include <algorithm>

#include "krv_exception.h"
#include "native_errors.h"
#include "sql_query.h"

namespace krv {

void TKRVDataParser::RequireToken(int code) const {
  if (Is(tktNone)) FailAt(code, kEndOfCommand);
}

void TKRVDataParser::ParseTarget(TKRVTableName& table, int code, int memoryCode) {
  table.InMemory = Accept(Keyword::Memory);
  if (!IsName() && !Is(tktReservedWord))
    Fail(table.InMemory ? memoryCode : code, kTableNameExpected);
  table.TableName = Token.Text;
  NextToken();
}

std::unique_ptr<TKRVSQLCommand> TKRVDataParser::ParseInsert() {
  auto insert = std::make_unique<TKRVSQLInsert>();
  NextToken();
  RequireToken(errors::InsertEndsEarly);
  Expect(Keyword::Into, errors::InsertIntoExpected);
  ParseTarget(insert->Table, errors::InsertTableMissing, errors::InsertTableExpected);
  RequireToken(errors::InsertColumnsMissing);
  ParsePassword(insert->Table.Password, errors::InsertPassword);
  RequireToken(errors::InsertValuesMissing);
  if (Is(tktLeftParenthesis) && !IsQueryExpression(Lexer.GetPosition() + 1)) ParseColumns(*insert);
  if (Accept(Keyword::Values)) {
    ParseValues(*insert);
  } else {
    if (!Is(Keyword::Select) && !Is(tktLeftParenthesis))
      FailExpecting(errors::ValuesOrSelectExpected, "VALUES or SELECT");
    insert->Query = std::make_unique<TKRVSQLQuery>(TKRVSelectParser(Lexer, Host).ParseQuery());
    LoadToken();
  }
  ExpectEnd();
  return insert;
}

void TKRVDataParser::ParseColumns(TKRVSQLInsert& insert) {
  do {
    NextToken();
    AddFieldName(insert.FieldNames, TakeFieldName());
  } while (Is(tktComma));
  if (!Accept(tktRightParenthesis)) {
    Fail(errors::InsertListSeparator,
         "')' or ',' symbol expected, but '%s' found at line %d, column %d");
  }
  RequireToken(errors::InsertListEndsEarly);
}

void TKRVDataParser::AddFieldName(std::vector<std::string>& names, std::string name) const {
  const auto isSame = [&](const std::string& other) { return EqualIgnoringCase(other, name); };
  if (std::ranges::any_of(names, isSame)) {
    throw EKRVException::CreateFmt(errors::FieldNamedTwice,
                                   "Field '%s' is named twice, before line %d, column %d", name,
                                   Token.LineNum, Token.ColumnNum);
  }
  names.push_back(std::move(name));
}

std::string TKRVDataParser::TakeFieldName() {
  if (!IsName() && !Is(tktReservedWord))
    Fail(2156, "Field name expected, but '%s' found at line %d, column %d");
  std::string name(Token.Text);
  NextToken();
  return name;
}

void TKRVDataParser::ParseValues(TKRVSQLInsert& insert) {
  if (!Is(tktLeftParenthesis)) {
    Fail(errors::InsertValuesOpening, "'(' symbol expected, but '%s' found at line %d, column %d");
  }
  do {
    NextToken();
    RequireToken(errors::InsertValueEndsEarly);
    TKRVExpression value = ParseValue();
    if (value.IsEmpty())
      FailAtValue(errors::ParameterInvalid, "Value expected, but '%s' found at line %d, column %d");
    insert.Values.push_back(std::move(value));
  } while (Is(tktComma));
  if (!insert.FieldNames.empty() && insert.FieldNames.size() != insert.Values.size()) {
    throw EKRVException::CreateFmt(errors::ValueCountDiffers,
                                   "Number of field names doesn't equal to the number of field "
                                   "values: %d <> %d. Found at line %d, column %d",
                                   insert.FieldNames.size(), insert.Values.size(), Token.LineNum,
                                   Token.ColumnNum);
  }
  Expect(tktRightParenthesis, errors::InsertListSeparator);
}

std::unique_ptr<TKRVSQLCommand> TKRVDataParser::ParseUpdate() {
  auto update = std::make_unique<TKRVSQLUpdate>();
  NextToken();
  ParseTarget(update->Table, errors::UpdateTableMissing, errors::UpdateTableExpected);
  ParseAlias(update->Pseudonym);
  ParsePassword(update->Table.Password, errors::UpdatePassword);
  Expect(Keyword::Set, errors::UpdateSetExpected);
  ParseAssignment(*update);
  while (Accept(tktComma)) {
    RequireToken(errors::UpdateFieldMissing);
    ParseAssignment(*update);
  }
  if (Accept(Keyword::Where)) {
    update->Condition = ParseCondition();
  } else if (Is(Keyword::From)) {
    Fail(errors::UpdateSeparator,
         "Token ',' expected, but '%s' found at line %d, column %d. UPDATE reads other tables in "
         "subqueries: SET a = (SELECT a FROM u WHERE u.id = t.id) WHERE id IN (SELECT id FROM u)");
  } else if (!Is(tktNone) && !Is(Keyword::Order)) {
    FailExpecting(errors::UpdateSeparator, ",");
  }
  update->Order = TKRVSelectParser(Lexer, Host).ParseOrderBy();
  LoadToken();
  ExpectEnd();
  return update;
}

// A column may be qualified by the name of the table.
void TKRVDataParser::ParseAssignment(TKRVSQLUpdate& update) {
  const TToken first = Token;
  std::string field = TakeFieldName();
  update.HasQuotedNames |= first.HasDoubleQuotes;
  if (Is(tktDot) && EqualIgnoringCase(field, update.Table.TableName)) {
    NextToken();
    update.HasQuotedNames |= Token.HasDoubleQuotes;
    field = TakeFieldName();
  }
  if (!AcceptSymbol("=")) {
    if (IsReservedWord(first, Keyword::Where)) Token = first;  // behind a superfluous comma
    FailExpecting(errors::UpdateEqualsExpected, "=");
  }
  TKRVExpression value = ParseValue();
  if (value.IsEmpty())
    FailAtValue(errors::ParameterInvalid, "Value expected, but '%s' found at line %d, column %d");
  AddFieldName(update.FieldNames, std::move(field));
  update.Values.push_back(std::move(value));
}

std::unique_ptr<TKRVSQLCommand> TKRVDataParser::ParseDelete() {
  NextToken();
  const TToken start = Token;
  std::unique_ptr<TKRVSelect> select = TKRVSelectParser(Lexer, Host).ParseClauses();
  LoadToken();
  ExpectEnd();
  const TKRVTableReference& source = select->TableRefs[0];
  const bool isOneTable = select->TableRefs.size() == 1 && !source.IsJoin() && !source.Subquery &&
                          select->GroupByFields.empty() && select->HavingCondition.IsEmpty();
  if (!isOneTable) {
    throw EKRVException::CreateFmt(errors::DeleteNeedsOneTable,
                                   "DELETE needs the records of one table, at line %d, column %d",
                                   start.LineNum, start.ColumnNum);
  }
  auto statement = std::make_unique<TKRVSQLDelete>();
  statement->Table = source.Table;
  statement->Pseudonym = source.Pseudonym;
  statement->Condition = std::move(select->WhereCondition);
  return statement;
}

}  // namespace krv
