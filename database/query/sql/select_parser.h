// The parser of queries, which builds the syntax tree of query_parts.h.
#pragma once

#include "query_parts.h"
#include "token_reader.h"

namespace krv {

// Names and lists that the statements have in common.
class TKRVStatementReader : protected TKRVTokenReader {
 public:
  // `host` serves the expressions of the statement, and lives longer than they do.
  TKRVStatementReader(TKRVLexer& lexer, TKRVExpressionHost& host)
      : TKRVTokenReader(lexer), Host(host) {}

 protected:
  static constexpr std::string_view kEndOfCommand =
      "Unexpected end of SQL command found at line %d, column %d";
  static constexpr std::string_view kUnexpectedToken =
      "Unexpected token '%s' found at line %d, column %d";
  static constexpr std::string_view kTableNameExpected =
      "Table name expected, but '%s' found at line %d, column %d";

  TKRVExpressionHost& Host;

  // Throws (CommandEndExpected) when tokens are left in the statement.
  void ExpectEnd() const;

  TKRVExpression ParseValue();  // empty when there is none
  TKRVExpression ParseCondition();

  // Parses "name {, name}"; throws (ColumnWordExpected, UnexpectedWordInSelect) when it is
  // malformed.
  std::vector<std::string> ParseFieldNameList();
  // Parses "[AS] name"; false when there is none. TableAliasExpected when no name follows AS.
  bool ParseAlias(std::string& name);
  // Parses "[MEMORY] [file.]table". Throws with one of the codes when there is no table name.
  TKRVTableName ParseTableName(int code, int memoryCode);
  // Parses "[PASSWORD 'text']".
  void ParsePassword(std::string& password, int code);
};

// Each operation starts at the lexer's current token and leaves the lexer on the first one that it
// didn't use.
class TKRVSelectParser : private TKRVStatementReader {
 public:
  using TKRVStatementReader::TKRVStatementReader;

  // Parses a query that is the whole statement.
  std::unique_ptr<TKRVQueryExpression> ParseStatement();

  // Parses a SELECT or several combined ones, with an ORDER BY for the whole.
  std::unique_ptr<TKRVQueryExpression> ParseQuery();

  // Parses what follows SELECT * in the text: FROM, WHERE and so on. DELETE has the same syntax.
  std::unique_ptr<TKRVSelect> ParseClauses();

  // Parses "[ORDER BY column [DESC], …]".
  std::vector<TKRVSortSpecification> ParseOrderBy();

 private:
  using QueryPtr = std::unique_ptr<TKRVQueryExpression>;

  QueryPtr ParseQueryExpression();
  QueryPtr ParseQueryTerm();
  QueryPtr ParseQueryPrimary();
  QueryPtr ParseSetOperation(TKRVSetOperation operation, QueryPtr left);
  std::unique_ptr<TKRVSelect> ParseSelect();
  void ParseTop(TKRVSelect& select);
  void ParseSelectList(TKRVSelect& select);
  void ParseInto(TKRVIntoTable& into);
  void ParseFrom(TKRVSelect& select);
  void ParseClausesOf(TKRVSelect& select);
  bool ParseTableReference(TKRVTableReference& reference);
  bool ParseFactor(TKRVTableReference& reference);
  void ParseJoins(TKRVTableReference& reference);
  std::vector<TKRVFieldReference> ParseFieldList();
};

}  // namespace krv
