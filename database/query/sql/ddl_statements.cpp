#include "ddl_statements.h"

#include <algorithm>
#include <exception>
#include <iterator>

#include "column_names.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "retry.h"
#include "table_maintenance.h"
#include "utf8.h"

namespace krv {

namespace {

// Runs `work`, and puts the message of any failure into `format`, which says what was being done.
void Wrapped(int code, std::string_view format, const std::function<void()>& work) {
  try {
    work();
  } catch (const std::exception& error) {
    throw EKRVException::CreateFmt(code, format, error.what());
  }
}

void CheckNoTransaction(const TKRVLocalSession& session, int code, std::string_view operation) {
  if (!session.InTransaction) return;
  throw EKRVException::CreateFmt(code, "Cannot perform '%s' operation on a database in transaction",
                                 operation);
}

// Whether the error means that another user has dropped the table meanwhile.
bool IsTableGone(const EKRVException& error) {
  constexpr int32_t kGone[] = {errors::DeleteTableUnknown, errors::EmptyTableUnknown,
                               errors::OpenTableMissing};
  return std::ranges::find(kGone, error.NativeError) != std::end(kGone);
}

// Runs `work` on a whole table, if it exists.
void WithTable(TKRVLocalSession& session, std::string_view name, auto work) {
  if (!session.TableExists(name)) return;
  try {
    work(TKRVLocalCursor(session, name));
  } catch (const EKRVException& error) {
    if (!IsTableGone(error)) throw;
  }
}

// The default name of a key or an index, made from its columns.
std::string GetUsualName(const TKRVIndexDef& index) {
  constexpr size_t kRoomForNumber = 6;
  std::string name = index.Primary ? "C_PK" : index.Unique ? "C_Unique" : "i";
  for (const TKRVIndexColumn& column : index.Columns) name += "$" + column.Name;
  return std::string(FirstCharacters(name, TKRVIndexDef::kMaxNameSize - kRoomForNumber));
}

// Whether the table has an equivalent key or index already: one that is wanted again without a name
// isn't made twice.
bool IsThere(const TKRVIndexDef& wanted, const TKRVTableStructure& structure) {
  return std::ranges::any_of(structure.Indexes, [&](const TKRVIndexDef& index) {
    return index.Primary == wanted.Primary && index.Unique == wanted.Unique &&
           std::ranges::equal(index.Columns, wanted.Columns, [](const auto& a, const auto& b) {
             return a.SortsLike(b) && a.MaxIndexedSize >= b.MaxIndexedSize;
           });
  });
}

void AddIndexes(const TSQLColumnList& columns, TKRVTableStructure& structure) {
  TColumnNames names;
  for (const TKRVIndexDef& index : structure.Indexes) names.Take(index.Name);
  for (const TKRVIndexDef& index : columns.Indexes)
    if (!index.Name.empty()) names.Take(index.Name);
  for (const TKRVIndexDef& index : columns.Indexes) {
    if (index.Name.empty() && IsThere(index, structure)) continue;
    TKRVIndexDef& added = structure.Indexes.Add(index);
    if (added.Name.empty()) added.Name = names.Take(GetUsualName(added));
  }
}

// Runs `change` on the open table, which it needs exclusively. When two want that, one of them has
// to close the table for the other, and begins anew, since the table may have changed.
void ChangeIndexes(TKRVSQLTables& tables, const TKRVTableName& name, auto change) {
  std::exception_ptr refusal;
  const auto isDone = [&] {
    const auto table = tables.OpenToChange(name);
    try {
      change(table->Cursor);
      return true;
    } catch (const TKRVTableWantedByOthers&) {
      refusal = std::current_exception();
    }
    table->Cursor.Close();
    return false;
  };
  if (!RetryWithSleep(TKRVLocalCursor::kTimeToClose, isDone)) std::rethrow_exception(refusal);
}

// Refuses to turn a bounded number into a text, since texts have another order: '5' is greater than
// '300'.
void CheckBounds(const TSQLFieldDef& column, const TKRVAdvFieldDef& field) {
  const bool keepsBounds = (!column.MinValue && !field.MinValue.IsNull()) ||
                           (!column.MaxValue && !field.MaxValue.IsNull());
  const bool isText = IsAdvancedStringType(column.DataType) || IsAdvancedBlobType(column.DataType);
  if (!keepsBounds || !isText || !IsBaseNumericType(field.Type)) return;
  throw EKRVException::CreateFmt(
      errors::BoundsOfNumbers,
      "Field '%s' has a MINVALUE or MAXVALUE, which texts can't keep to: "
      "add NOMINVALUE NOMAXVALUE",
      field.Name);
}

}  // namespace

void TSQLFieldDef::ApplyTo(TKRVAdvFieldDef& field) const {
  field.Name = Name;
  const auto set = [](auto& attribute, const auto& given) {
    if (given) attribute = *given;
  };
  set(field.Required, Required);
  set(field.AutoincIncrement, AutoincIncrement);
  set(field.AutoincInitialValue, AutoincInitialValue);
  set(field.AutoincMinValue, AutoincMinValue);
  set(field.AutoincMaxValue, AutoincMaxValue);
  set(field.AutoincCycled, AutoincCycled);
  set(field.BlobBlockSize, BlobBlockSize);
  set(field.BlobCompressionMode, BlobCompressionMode);
  set(field.BlobCompressionAlgorithm, BlobCompressionAlgorithm);
  set(field.DefaultValue, DefaultValue);
  set(field.MinValue, MinValue);
  set(field.MaxValue, MaxValue);
}

void TKRVDDLCreateTable::Execute(TKRVSQLTables& tables) {
  TKRVLocalSession& session = tables.GetSession(Table);
  bool isMade = false;
  if (!session.TableExists(Table.TableName)) {
    Wrapped(errors::CreateTableFailed, "Error creating table: '%s'", [&] {
      TKRVTableStructure structure;
      for (const TSQLFieldDef& column : Columns.Fields) {
        column.ApplyTo(structure.Fields.AddFieldDef(column.Name, column.DataType, column.Size));
      }
      AddIndexes(Columns, structure);
      isMade =
          CreateTable(session, Table.TableName, structure);  // false if another user was quicker
    });
  }
  tables.NoteLook(Table, true);
  if (!isMade && !IfNotExists) RaiseTableExists(Table.TableName);
}

void TKRVDDLDropTable::Execute(TKRVSQLTables& tables) {
  TKRVLocalSession& session = tables.GetSession(Table);
  Wrapped(errors::DropTableFailed, "Error dropping table: '%s'", [&] {
    WithTable(session, Table.TableName, [&](TKRVLocalCursor&& table) {
      CheckNoTransaction(session, errors::DeleteTableInTransaction, "DeleteTable");
      table.DeleteTable();
    });
  });
  tables.NoteLook(Table, false);
}

void TKRVDDLTruncateTable::Execute(TKRVSQLTables& tables) {
  TKRVLocalSession& session = tables.GetSession(Table);
  Wrapped(errors::TruncateTableFailed, "Error truncating table: '%s'", [&] {
    WithTable(session, Table.TableName, [](TKRVLocalCursor&& table) { table.EmptyTable(); });
  });
}

void TKRVDDLAlterTable::Execute(TKRVSQLTables& tables) {
  TKRVLocalSession& session = tables.GetSession(Table);
  Wrapped(errors::AlterTableFailed, "Error altering table: '%s'",
          [&] { Alter(session, tables.Context()); });
  if (AlterKind != TKRVAlterKind::RenameTable) return;
  tables.NoteLook(Table, false);
  TKRVTableName renamed = Table;
  renamed.TableName = NewName;
  tables.NoteLook(renamed, true);
}

void TKRVDDLAlterTable::Alter(TKRVLocalSession& session, TKRVSQLContext& context) {
  if (AlterKind == TKRVAlterKind::RenameTable) {
    CheckNoTransaction(session, errors::RenameTableInTransaction, "RenameTable");
    TKRVLocalCursor(session, Table.TableName).RenameTable(NewName);
    return;
  }
  TKRVLocalCursor cursor(session, Table.TableName);
  if (AlterKind == TKRVAlterKind::RenameColumn) {
    CheckNoTransaction(session, errors::RenameFieldInTransaction, "RenameField");
    cursor.Exclusive = true;
    cursor.Open();
    cursor.RenameField(OldName, NewName);
    return;
  }

  const auto change = [this](const TKRVLocalCursor& table) {
    TKRVTableStructure structure = ReadStructure(table);
    ChangeStructure(structure);
    return structure;
  };
  // Tries the change first, so that errors are found before the table has to be locked for others.
  cursor.Open();
  change(cursor);
  cursor.Close();
  context.RunLongWork("Restructure Table...", [&](const TKRVSQLContext::TProgress& progress) {
    TKRVCopyOptions options;
    options.Progress = progress;
    std::string log;
    if (!RestructureTable(session, Table.TableName, change, options, log)) {
      throw EKRVException::CreateFmt(errors::RestructureFailed, "Restructure table error: '%s'",
                                     log);
    }
  });
}

void TKRVDDLAlterTable::ChangeStructure(TKRVTableStructure& structure) const {
  for (const std::string& name : DropFieldNames) {
    structure.Fields.Delete(name);
    for (const TKRVIndexDef& index : structure.Indexes) {
      for (const TKRVIndexColumn& column : index.Columns) {
        if (!EqualIgnoringCase(column.Name, name)) continue;
        throw EKRVException::CreateFmt(errors::DropFieldIndexed,
                                       "Cannot drop field '%s': index '%s' has it", name,
                                       index.Name);
      }
    }
  }
  for (const TSQLFieldDef& column : Columns.Fields) {
    TKRVAdvFieldDef* field = structure.Fields.FindByName(column.Name);
    if (AlterKind == TKRVAlterKind::ModifyColumns) {
      if (!field) throw FieldNotFound(errors::AlterFieldUnknown, column.Name);
      CheckBounds(column, *field);
      field->SetDataType(column.DataType, column.Size);
    } else if (field) {
      if (column.IfNotExists) continue;
      throw EKRVException::CreateFmt(errors::AddFieldTaken, "Field by name '%s' already exists",
                                     column.Name);
    } else {
      field = &structure.Fields.AddFieldDef(column.Name, column.DataType, column.Size);
    }
    column.ApplyTo(*field);
  }
  AddIndexes(Columns, structure);
}

void TKRVDDLCreateIndex::Execute(TKRVSQLTables& tables) {
  ChangeIndexes(tables, Table, [this](TKRVLocalCursor& table) {
    CheckNoTransaction(*table.Session, errors::AddIndexInTransaction, "AddIndex");
    for (const TKRVIndexColumn& column : Index.Columns) {
      const TKRVFieldDef* const field = table.TableFieldDefs.FindByName(column.Name);
      if (!field) throw FieldNotFound(errors::IndexOptionFieldUnknown, column.Name);
      CheckIndexable(*field);
    }
    table.AddIndex(Index);
  });
}

void TKRVDDLDropIndex::Execute(TKRVSQLTables& tables) {
  ChangeIndexes(tables, Table, [this](TKRVLocalCursor& table) {
    CheckNoTransaction(*table.Session, errors::DropIndexInTransaction, "DeleteIndex");
    table.DeleteIndex(IndexName);
  });
}

}  // namespace krv
