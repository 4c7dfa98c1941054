// The parser of INSERT, UPDATE and DELETE.
#pragma once

#include <memory>

#include "data_statements.h"
#include "select_parser.h"

namespace krv {

// Each operation starts at the statement's first word and uses the whole statement: what is left
// over raises CommandEndExpected, so that a misspelt WHERE never changes all records.
class TKRVDataParser : private TKRVStatementReader {
 public:
  using TKRVStatementReader::TKRVStatementReader;

  // INSERT INTO [MEMORY] table [PASSWORD 'text'] [(column {, column})]
  //   {VALUES (value {, value}) | query | (query)}
  std::unique_ptr<TKRVSQLCommand> ParseInsert();

  // UPDATE [MEMORY] table [[AS] pseudonym] [PASSWORD 'text']
  //   SET column = value {, column = value} [WHERE condition] [ORDER BY column [DESC], …]
  std::unique_ptr<TKRVSQLCommand> ParseUpdate();

  // DELETE; the rest of its text is that of a SELECT * over one table.
  std::unique_ptr<TKRVSQLCommand> ParseDelete();

 private:
  void RequireToken(int code) const;
  void ParseTarget(TKRVTableName& table, int code, int memoryCode);
  void ParseColumns(TKRVSQLInsert& insert);
  std::string TakeFieldName();
  void AddFieldName(std::vector<std::string>& names, std::string name) const;
  void ParseValues(TKRVSQLInsert& insert);
  void ParseAssignment(TKRVSQLUpdate& update);
};

}  // namespace krv
