// The parser of CREATE, DROP, ALTER, RENAME and TRUNCATE.
#pragma once

#include <memory>

#include "ddl_statements.h"
#include "select_parser.h"

namespace krv {

// Each operation starts behind the word that it is named after and uses the whole statement.
class TKRVDDLParser : private TKRVStatementReader {
 public:
  using TKRVStatementReader::TKRVStatementReader;
  using CommandPtr = std::unique_ptr<TKRVSQLCommand>;

  CommandPtr ParseCreate();
  CommandPtr ParseDrop();
  CommandPtr ParseAlter();
  CommandPtr ParseRename();
  CommandPtr ParseTruncate();

 private:
  [[noreturn]] void FailAtObject(int code, int endCode) const;
  void RequireToken(int code) const;
  void CheckEnd() const;
  std::string TakeNewName();
  CommandPtr ParseCreateTable();
  CommandPtr ParseCreateIndex();
  CommandPtr ParseDropIndex();

  TSQLColumnList ParseColumnList();
  void ParseTableKey(TSQLColumnList& columns);
  void ParseTableIndex(TSQLColumnList& columns);
  void TakeIndexName(TKRVIndexDef& index);
  std::vector<TKRVIndexColumn> ParseIndexColumns();
  TKRVIndexColumn ParseIndexColumn();
  void ParseColumn(TSQLColumnList& columns);
  void ParseColumnType(TSQLFieldDef& field);
  void ParseAutoincOptions(TSQLFieldDef& field);
  void ParseColumnAttributes(TSQLColumnList& columns, TSQLFieldDef& field);
  TKRVVariant ParseConstant();
  int64_t ParseInteger();
};

}  // namespace krv
