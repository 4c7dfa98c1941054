#include "result_table.h"

#include <algorithm>

#include "engine_error.h"
#include "made_records.h"
#include "unique_name.h"

namespace krv {

namespace {

TKRVFieldDefs DescribeFields(const TKRVAO& rows) {
  TKRVFieldDefs defs;
  for (const TKRVFieldLink& field : rows.Fields) {
    TKRVFieldDef& def = defs.AddFieldDef(field.FieldName, field.Column.Declared,
                                         static_cast<int32_t>(field.Column.Length));
    def.BlobCompressionAlgorithm = field.BlobCompressionAlgorithm;
    def.BlobCompressionMode = field.BlobCompressionMode;
    def.BlobBlockSize = field.BlobBlockSize;
  }
  defs.CalcOffsets();
  return defs;
}

std::unique_ptr<TOpenTable> CreateFor(TKRVSQLTables& tables, const TKRVAO& rows) {
  TKRVLocalSession& session = tables.GetTempSession();
  const bool inMemoryOnly = tables.Context().DisableTempFiles;
  TKRVTableName table;
  do table.TableName = MakeUniqueName("TEMPORARY_TABLE_");
  while (session.TableExists(table.TableName));
  TKRVLocalCursor made(session, table.TableName);
  made.InMemory = inMemoryOnly;
  made.CreateTable(DescribeFields(rows));
  return std::make_unique<TOpenTable>(session, table, inMemoryOnly);
}

}  // namespace

TResultTable::TResultTable(TKRVSQLTables& tables, const TKRVAO& rows)
    : table_(CreateFor(tables, rows)) {}

TResultTable::~TResultTable() {
  TKRVLocalSession& session = *table_->Cursor.Session;
  const std::string name = table_->Name.TableName;
  table_ = nullptr;
  try {
    TKRVLocalCursor(session, name).DeleteTable();
  } catch (const std::exception&) {
    // The table ends with the process at the latest.
  }
}

void TResultTable::TakeRows(TKRVAO& rows) {
  TKRVLocalCursor& cursor = table_->Cursor;
  const TKRVFieldDefs& fields = cursor.TableFieldDefs;
  const bool hasLargeObjects = std::ranges::any_of(
      fields, [](const TKRVFieldDef& field) { return IsBaseBlobType(field.Type); });
  for (rows.First(); rows.Next();) {
    const std::byte* const record = rows.Row()[0];
    if (!hasLargeObjects) {
      cursor.AppendRecord(record);
      continue;
    }
    cursor.InitRecord(table_->Record.Bytes(), false);
    for (size_t i = 0; i < rows.Fields.size(); ++i) {
      const TKRVColumn& column = rows.Fields[i].Column;
      if (IsBitSet(column.FieldNo, record)) continue;
      CopyColumnValue(column, record + column.Offset, cursor, i);
    }
    cursor.AppendWithBlobs();
  }
  cursor.SetToBegin();
}

}  // namespace krv
