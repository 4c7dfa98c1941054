// The operations of TKRVTable on a table as a whole.

#include <deque>
#include <optional>
#include <utility>

#include "cursor.h"
#include "database.h"
#include "database_session.h"
#include "definition_conversions.h"
#include "field_value.h"
#include "native_errors.h"
#include "session.h"
#include "structure_changes.h"
#include "table.h"
#include "table_read_lock.h"
#include "unfinished_table.h"

namespace krv {

namespace {

// The records of any data set.
class DataSetRecords : public TRecordSource {
 public:
  // `cursor`: for a data set of this engine. Its table is locked from the first question about its
  // records. Null for other data sets.
  DataSetRecords(TDataSet& source, TKRVLocalCursor* cursor) : source_(source), cursor_(cursor) {
    for (const TFieldDef& def : source.FieldDefs) {
      const TField* field = source.FindField(def.Name);
      if (!field || field->FieldKind != TFieldKind::fkData) {
        const auto number = static_cast<int32_t>(&def - source.FieldDefs.data() + 1);
        field = &missing_.emplace_back(source, def, TFieldKind::fkData, number);
      }
      fields_.push_back(field);
    }
    walk_.emplace(source_);
  }

  size_t FieldCount() const { return fields_.size(); }
  int64_t GetRecordCount() override {
    if (cursor_ && !lock_) lock_.emplace(*cursor_);
    return source_.GetRecordCount();
  }
  bool Next() override { return walk_->Next(); }
  // The same walk goes on: at its end, handlers of the source may close that.
  void Restart() override { walk_->Restart(); }
  std::string_view FieldName(size_t field) const override { return fields_[field]->FieldName; }
  void CopyField(size_t field, TKRVLocalCursor& dest, size_t destField) override {
    TKRVVariant value = fields_[field]->GetValue();
    if (!value.IsNull() && value.DataType() == BaseType::Blob)
      value.SetData(WithoutGraphicHeader(value.Data()), BaseType::Blob);
    AssignValueToField(dest, destField, value);
  }
  void ContinueCounters(TKRVLocalCursor& dest, const std::vector<int>&) override {
    if (!cursor_) return;
    std::vector<int> fields;
    for (const TKRVFieldDef& field : cursor_->TableFieldDefs)
      fields.push_back(dest.FieldDefs.IndexOfName(field.Name));
    dest.ContinueCounters(*cursor_, fields);
  }

 private:
  // Other data sets put eight bytes before a picture: 1, 256 and the size of the rest.
  static std::span<const std::byte> WithoutGraphicHeader(std::span<const std::byte> data) {
    struct {
      int16_t count, type;
      int32_t size;
    } header;
    if (data.size() < sizeof header) return data;
    std::memcpy(&header, data.data(), sizeof header);
    const auto rest = data.subspan(sizeof header);
    const bool isHeader =
        header.count == 1 && header.type == 256 && static_cast<size_t>(header.size) == rest.size();
    return isHeader ? rest : data;
  }

  TDataSet& source_;
  TKRVLocalCursor* const cursor_;
  std::vector<const TField*> fields_;  // one for each column
  std::deque<TField> missing_;  // where the source has persistent fields, which leave some out
  std::optional<TDataSetWalk> walk_;
  // Released before the walk ends: handlers that are called then may close the source.
  std::optional<TTableReadLock> lock_;
};

TIndexDefs ChooseImportedIndexes(const TIndexDefs& ofSource, std::string& log) {
  TIndexDefs indexes;
  for (const TIndexDef& index : ofSource) {
    if (index.Fields.empty()) {
      log += FormatText("Cannot import index '%s'. Index type is not supported, index skipped\r\n",
                        {index.Name});
    } else {
      indexes.push_back(index);
    }
  }
  if (TIndexDef* unnamed = indexes.Find("")) unnamed->Name = "idxPrimaryKey";
  return indexes;
}

}  // namespace

TKRVLocalCursor TKRVTable::MakeCursor() const { return TKRVLocalCursor(Handle(), tableName_); }

void TKRVTable::CheckNoTransaction(int32_t code, std::string_view operation) const {
  if (!Handle().InTransaction) return;
  throw EKRVException::CreateFmt(code, "Cannot perform '%s' operation on a database in transaction",
                                 operation);
}

TKRVTableStructure TKRVTable::CompleteDefs() {
  for (const auto& field : Fields()) {
    if (field->FieldKind != TFieldKind::fkData || FieldDefs.Find(field->FieldName)) continue;
    FieldDefs.push_back({field->FieldName, field->DataType, field->Size, field->Required});
  }
  if (!AdvFieldDefs.IsEmpty()) FieldDefs = AdvFieldDefsToFieldDefs(AdvFieldDefs);
  if (!AdvIndexDefs.empty()) IndexDefs = AdvIndexDefsToIndexDefs(AdvIndexDefs);
  return AdvDefsToStructure(
      AdvFieldDefs.IsEmpty() ? FieldDefsToAdvFieldDefs(FieldDefs) : AdvFieldDefs,
      AdvIndexDefs.empty() ? IndexDefsToAdvIndexDefs(IndexDefs) : AdvIndexDefs);
}

void TKRVTable::CreateTable() {
  CheckInactive();
  CheckTableName();
  const DatabaseWork work(*this);
  const TKRVTableStructure structure = CompleteDefs();
  const bool isMade =
      krv::CreateTable(Handle(), tableName_, structure) ||
      (MayReplace() && TUnfinishedTable(Handle(), tableName_, structure).TakeName(true));
  if (!isMade) RaiseTableExists(tableName_);
  NoteLook(true);
}

void TKRVTable::DeleteTable() {
  Close();
  CheckTableName();
  const DatabaseWork work(*this);
  CheckNoTransaction(errors::DeleteTableInTransaction, "DeleteTable");
  MakeCursor().DeleteTable();
  NoteLook(false);
}

void TKRVTable::EmptyTable() {
  CheckInactive();
  const DatabaseWork work(*this);
  MakeCursor().EmptyTable();
}

void TKRVTable::RenameTable(std::string_view newName) {
  CheckInactive();
  CheckTableName();
  const DatabaseWork work(*this);
  CheckNoTransaction(errors::RenameTableInTransaction, "RenameTable");
  MakeCursor().RenameTable(newName);
  NoteLook(false);
  tableName_ = newName;
  NoteLook(true);
}

void TKRVTable::RenameField(std::string_view oldName, std::string_view newName) {
  CheckInactive();
  const DatabaseWork work(*this);
  CheckNoTransaction(errors::RenameFieldInTransaction, "RenameField");
  TKRVLocalCursor cursor = MakeCursor();
  cursor.Exclusive = true;
  cursor.Open();
  cursor.RenameField(oldName, newName);
}

void TKRVTable::AddIndex(const TIndexDef& index) {
  if (Active()) CheckBrowseMode();
  const DatabaseWork work(*this);
  TKRVLocalCursor closed = MakeCursor();
  TKRVLocalCursor& cursor = Active() ? *Cursor() : closed;
  cursor.Open();
  if (index.Name.empty())
    throw EKRVException::CreateFmt(errors::AddIndexNameInvalid, "Invalid index name '%s'", "");
  if (index.Fields.empty()) throw FieldNotFound(errors::AddIndexFieldUnknown, "");
  CheckNoTransaction(errors::AddIndexInTransaction, "AddIndex");
  cursor.AddIndex(BuildEngineIndexDef(
      {index}, EngineFieldDefsToFieldDefs(cursor.FieldDefs, cursor.ConstraintDefs)));
  ReadIndexDefs(cursor);
  if (!Active()) AdvIndexDefs.clear();
}

void TKRVTable::DeleteIndex(std::string_view name) {
  if (Active()) CheckBrowseMode();
  const DatabaseWork work(*this);
  TKRVLocalCursor closed = MakeCursor();
  TKRVLocalCursor& cursor = Active() ? *Cursor() : closed;
  cursor.Open();
  CheckNoTransaction(errors::DropIndexInTransaction, "DeleteIndex");
  const bool isCurrent = Active() && EqualIgnoringCase(cursor.IndexName(), name);
  cursor.DeleteIndex(name);
  if (isCurrent) SetIndexName("");
  ReadIndexDefs(cursor);
  if (!Active()) AdvIndexDefs.clear();
}

bool TKRVTable::RestructureTable(std::string& log) {
  CheckInactive();
  const DatabaseWork work(*this);
  TKRVProgressReport report(*this, BeforeRestructure, OnRestructureProgress, AfterRestructure,
                            "Restructure Table...", Database().SilentMode);
  TKRVCopyOptions options;
  options.Progress = [&report](int percent) { return report.Show(percent); };
  options.ProgressTo = 99;  // the old table is still to be deleted then
  TKRVIndexDefs indexes;
  try {
    indexes = AdvIndexDefsToEngineIndexDefs(RestructureIndexDefs);
  } catch (const std::exception& error) {
    log += FormatText("Error restructuring table. Cannot create table due to error: %s\r\n",
                      {std::string_view(error.what())});
    return false;
  }
  const auto wanted = [&](const TKRVLocalCursor& table) {
    return ApplyChanges(RestructureFieldDefs, indexes, read_.get(), table);
  };
  if (!krv::RestructureTable(Handle(), tableName_, wanted, options, log)) return false;
  UpdateDefs();
  ClearAdvDefs();
  return true;
}

bool TKRVTable::ImportTable(TDataSet& source, std::string& log, const TIndexDefs& sourceIndexes) {
  CheckInactive();
  SetFiltered(false);
  source.CheckBrowseMode();  // before a table of this name is replaced
  const size_t before = log.size();
  const auto* const ofEngine = dynamic_cast<TKRVDataSet*>(&source);
  FieldDefs = source.FieldDefs;
  IndexDefs = ofEngine ? TIndexDefs() : ChooseImportedIndexes(sourceIndexes, log);
  AdvFieldDefs = ofEngine ? ofEngine->AdvFieldDefs : TKRVAdvFieldDefs();
  AdvIndexDefs = ofEngine ? ofEngine->AdvIndexDefs : TKRVAdvIndexDefs();
  CheckTableName();
  const DatabaseWork work(*this);
  const auto fail = [&](std::string_view format, std::string_view reason) {
    log += FormatText(format, {reason});
    return false;
  };
  constexpr std::string_view kNotCreated =
      "Error importing table. Cannot create table due to error: %s\r\n";
  std::unique_ptr<TUnfinishedTable> made;
  try {
    if (!Handle().TableExists(tableName_)) {
      NoteLook(false);
    } else {
      if (!MayReplace()) RaiseTableExists(tableName_);
      // A table that is in use can't be replaced: fail before the copy, not after it.
      TKRVLocalCursor old = MakeCursor();
      old.Exclusive = true;
      old.Open();
    }
    made = std::make_unique<TUnfinishedTable>(Handle(), tableName_, CompleteDefs());
    ClearAdvDefs();
  } catch (const std::exception& error) {
    ClearAdvDefs();
    return fail(kNotCreated, error.what());
  }

  TKRVProgressReport report(*this, BeforeImport, OnImportProgress, AfterImport, "Import Table...",
                            Database().SilentMode);
  // When a user has interrupted the program, the report's destructor ends it. An unfinished table
  // must be deleted by then.
  const auto table = std::move(made);
  bool isEnded = false;
  TKRVCopyOptions options;
  options.IgnoreErrors = true;
  options.Progress = [&](int percent) {
    isEnded = !report.Show(percent);
    return !isEnded;
  };
  std::string errors;
  DataSetRecords records(source, ofEngine ? ofEngine->Cursor() : nullptr);
  std::vector<int> destFields;
  for (size_t i = 0; i < records.FieldCount(); ++i)
    destFields.push_back(table->Cursor().FieldDefs.IndexOfName(records.FieldName(i)));
  const bool isWhole = CopyRecords(records, table->Cursor(), destFields, options, errors);
  if (!errors.empty()) {
    fail("Error importing table. Cannot copy data due to error: %s\r\n", errors);
  }
  if (isEnded) return false;
  if (!isWhole && Handle().TableExists(tableName_)) {
    return fail("The table '%s' is as it was before\r\n", tableName_);
  }
  try {
    if (!table->TakeName(MayReplace())) RaiseTableExists(tableName_);
    NoteLook(true);
  } catch (const std::exception& error) {
    return fail(kNotCreated, error.what());
  }
  return log.size() == before;
}

bool TKRVTable::CopyTable(std::string_view newName, const std::string& fileName,
                          const TKRVPassword& password, TKRVTableCopyOptions options,
                          std::string& log) {
  if (Active()) CheckBrowseMode();
  const DatabaseWork work(*this);
  TKRVLocalSession other;
  if (!fileName.empty()) {
    (fileName == "MEMORY" ? other.DatabaseName : other.DatabaseFileName) = fileName;
    other.Password = password;
    other.MultiUser = Database().MultiUser && fileName != "MEMORY";
    other.SetConnected(true);
  }
  TKRVProgressReport report(*this, BeforeCopy, OnCopyProgress, AfterCopy, "Copy Table...",
                            Database().SilentMode);
  if (!options.Progress) options.Progress = [&report](int percent) { return report.Show(percent); };
  if (!fileName.empty()) return krv::CopyTable(Handle(), tableName_, other, newName, options, log);
  const bool isWhole = krv::CopyTable(Handle(), tableName_, Handle(), newName, options, log);
  Database().looks_.Note(newName, Handle().TableExists(newName));
  return isWhole;
}

}  // namespace krv
