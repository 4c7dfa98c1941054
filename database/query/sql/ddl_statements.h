// The statements that make, change and drop tables and indexes, as ddl_parser.h reads them. None of
// them runs within a transaction.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "index_definitions.h"
#include "sql_command.h"
#include "table_structure.h"

namespace krv {

// A column of a column list. Attributes that the statement doesn't mention have no value here, so
// that MODIFY leaves them as they are.
struct TSQLFieldDef {
  std::string Name;
  bool IfNotExists = false;
  AdvancedType DataType = AdvancedType::None;
  int32_t Size = 0;

  std::optional<bool> Required;
  std::optional<int64_t> AutoincIncrement, AutoincInitialValue, AutoincMinValue, AutoincMaxValue;
  std::optional<bool> AutoincCycled;
  std::optional<int32_t> BlobBlockSize;
  std::optional<uint8_t> BlobCompressionMode;
  std::optional<TKRVCompressionAlgorithm> BlobCompressionAlgorithm;
  std::optional<TKRVVariant> DefaultValue, MinValue, MaxValue;  // a null value: none

  void ApplyTo(TKRVAdvFieldDef& field) const;
};

struct TSQLColumnList {
  std::vector<TSQLFieldDef> Fields;
  std::vector<TKRVIndexDef> Indexes;  // of keys and INDEX entries; perhaps without a name
  std::vector<std::string> Notes;     // about words that have no effect
};

class TKRVDDLCreateTable final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override;

  TKRVTableName Table;
  bool IfNotExists = false;
  TSQLColumnList Columns;
};

// A missing table is no error for DROP and TRUNCATE.
class TKRVDDLDropTable final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override;

  TKRVTableName Table;
};

class TKRVDDLTruncateTable final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override;

  TKRVTableName Table;
};

enum class TKRVAlterKind : uint8_t {
  AddColumns,
  DropColumns,
  ModifyColumns,
  RenameColumn,
  RenameTable
};

class TKRVDDLAlterTable final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override;

  TKRVTableName Table;
  TKRVAlterKind AlterKind = TKRVAlterKind::RenameTable;
  TSQLColumnList Columns;  // to add or modify
  std::vector<std::string> DropFieldNames;
  std::string OldName, NewName;  // of the column; the table has only a new one

 private:
  void Alter(TKRVLocalSession& session, TKRVSQLContext& context);
  void ChangeStructure(TKRVTableStructure& structure) const;
};

class TKRVDDLCreateIndex final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override;

  TKRVTableName Table;
  TKRVIndexDef Index;
};

class TKRVDDLDropIndex final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override;

  TKRVTableName Table;
  std::string IndexName;
};

}  // namespace krv
