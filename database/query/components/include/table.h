// The data set of one table, with all that can be done to a table as a whole.
//
//   TKRVTable people;
//   people.SetDatabaseName("company");
//   people.SetTableName("People");
//   people.SetIndexFieldNames("LastName;FirstName");
//   people.Open();
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "dialogs.h"
#include "engine_data_set.h"
#include "forks.h"
#include "table_maintenance.h"

namespace krv {

// Kept for applications that set them: no operation exports a table as SQL.
struct TKRVExportToSqlOptions {
  bool Structure = true, AddDropTable = true;
  bool BlobSettings = false, Data = false, FieldNamesInInserts = false, QuotedNames = false;
};

class TKRVTable : public TKRVDataSet {
 public:
  explicit TKRVTable(TComponent* owner = nullptr);
  ~TKRVTable() override;

  bool Exclusive = false;  // no other connection may have the table open; data sets of this one may
  const std::string& TableName() const { return tableName_; }
  void SetTableName(std::string_view name);  // while closed
  // A temporary table lives in the database "TEMP", and has neither defaults nor constraints. Records are
  // added to it and read, never changed or deleted one by one.
  bool Temporary() const { return temporary_; }
  void SetTemporary(bool temporary);  // while closed
  // False also when there is no database of that name, or no file. Other errors that prevent the
  // look are raised.
  bool Exists();

  // The order of the records: by an index, named or found by its fields (EDatabaseError when there
  // is none), or neither, which is storage order.
  const std::string& IndexName() const { return indexName_; }
  const std::string& IndexFieldNames() const { return indexFieldNames_; }
  void SetIndexName(std::string_view name) { SetIndex(name, ""); }
  void SetIndexFieldNames(std::string_view fields) { SetIndex("", fields); }
  TIndexDefs IndexDefs;  // read when the table opens, and on Refresh
  void UpdateDefs();  // reads the definitions of fields and indexes, in all forms, without opening

  // The fields of the current index, from 0. EDatabaseError beyond them, and for a column that the
  // persistent fields leave out.
  size_t IndexFieldCount() const { return IndexFields().size(); }
  TField& GetIndexField(size_t index) const;
  void SetIndexField(size_t index, const TField& value) { GetIndexField(index).Assign(value); }

  // A temporary index isn't stored, and lasts as long as the table is open
  // (AddTemporaryIndexNotOpen and ActivateIndexNotOpen while it isn't). CreateTemporaryIndex finds
  // or makes one and returns its name. ActivateTemporaryIndex makes it the current one, and shows
  // only the first of the records that are equal in it.
  std::string CreateTemporaryIndex(std::span<const TKRVIndexColumn> columns);
  void ActivateTemporaryIndex(std::span<const TKRVIndexColumn> columns);

  // A range shows only the records whose index fields lie between two keys. The keys are filled in
  // like records:
  //   table.SetRangeStart();  table.FieldByName("Year").SetAsInteger(1990);
  //   table.SetRangeEnd();    table.FieldByName("Year").SetAsInteger(1999);
  //   table.ApplyRange();
  // Index fields that are left out at the end of a key don't bound the range; one that is cleared
  // asks for NULL. The start comes first in the index: where that is descending, it is the greater
  // key. Without a current index, a range shows all records, and Edit and Delete raise EDatabaseError
  // until CancelRange: the program would change records that it means to leave out. After CancelRange,
  // ApplyRange alone shows the same range again, unless another index was set, and a new key begins
  // a new range: it has no end if only its start is set.
  void SetRangeStart() { EditKey(rangeStart_); }
  void SetRangeEnd() { EditKey(rangeEnd_); }
  void ApplyRange();
  void CancelRange();
  void Post() override;
  void SetFieldData(TField& field, const TKRVVariant& value) override;

  // A detail table shows only the records whose first index fields equal these fields of the
  // master's current record; new records start with them. EDatabaseError when the index has fewer
  // fields. A new master must be posted before details are added: until then it may have no key
  // yet, and the details would stay when it is cancelled. An empty master has no details, and neither has a new one whose
  // fields are all NULL yet: what is added then belongs to nobody, and is hidden once it is stored. NOT NULL refuses it.
  // Details begin with the first one for another record of the master, and after its Open, First or Last by the program.
  // They stay where the user is while the master is edited, posted, refreshed or found again: a loop over them alone begins
  // with First. If one of their own handlers leads the master away and back, they follow, and are where they were when it
  // has ended: such a handler reads the fields of its record before.
  // A new detail takes the key of a new master that its own handlers post.
  TDataSource* MasterSource() const { return masterLink_.DataSource(); }
  void SetMasterSource(TDataSource* source);
  const std::string& MasterFields() const { return masterLink_.FieldNames(); }
  void SetMasterFields(std::string_view names) { masterLink_.SetFieldNames(names); }
  TDataSource* GetDataSource() const override { return MasterSource(); }

  // The last value that this session drew for the field, as that of a record just posted, which a filter may
  // hide; AutoincFieldUnknown when none.
  int64_t GetLastAutoincValue(std::string_view field);
  int64_t GetLastAutoincValue(size_t fieldIndex);

  // The following work on the table as a whole, while the data set is closed. Only EmptyTable runs
  // within a transaction. CreateTable uses AdvFieldDefs and AdvIndexDefs. In place of an empty one,
  // it uses FieldDefs with the persistent data fields, or IndexDefs. It replaces a table of that
  // name, with all its records. But when the program's last look found no such table, or failed,
  // the table is new, or holds data that the program doesn't know of: then CreateTableExists is
  // raised.
  void CreateTable();
  void DeleteTable();  // closes it
  void EmptyTable();
  void RenameTable(std::string_view newName);
  void RenameField(std::string_view oldName, std::string_view newName);

  // These two also work on an open table.
  void AddIndex(const TIndexDef& index);
  void DeleteIndex(std::string_view name);

  // These report to their events or, without them, to the dialogs. False when something was left
  // out; `log` then says what and why.
  //
  // RestructureTable makes the changes that the program has made in RestructureFieldDefs and
  // RestructureIndexDefs since it read them from the table, by Open or UpdateDefs, and keeps the
  // data. Columns and indexes that the program hasn't seen stay, as those that others have added
  // since. Definitions from elsewhere, or put together by the program, are matched by name; what
  // they leave out is deleted if this component has read it from the table, and nobody has renamed
  // it since. But those that the program has put together only add and change columns, unless the
  // table's first one is among them. Those of a query delete none, nor do those that were read partly
  // before and partly after the table changed.
  // DefinitionsOutdated when others have rebuilt the table, and it isn't certain which column to
  // delete, to rename or to change.
  // The table is copied even if nothing changes, and nobody else may have it open. So a program that brings its
  // tables up to date at each start only calls this when a column is missing.
  bool RestructureTable(std::string& log);
  // Makes the table a copy of any other data set. `sourceIndexes`: the indexes of a source that
  // isn't of this engine. An existing table is replaced once the copy is complete, as by
  // CreateTable; it stays when records are left out. From a query come no indexes and,
  // unless it is live, no counter.
  bool ImportTable(TDataSet& source, std::string& log, const TIndexDefs& sourceIndexes = {});
  // Copies the table into its own database when `fileName` is empty, else into that file or into
  // "MEMORY".
  bool CopyTable(std::string_view newName, const std::string& fileName,
                 const TKRVPassword& password, TKRVTableCopyOptions options, std::string& log);

  TKRVNotifyEvent BeforeCopy, AfterCopy, BeforeImport, AfterImport, BeforeRestructure,
      AfterRestructure;
  TKRVProgressEvent OnCopyProgress, OnImportProgress, OnRestructureProgress;

  // Kept for applications that set them: nothing here stores forms, exports or moves batches.
  bool StoreDefs = false;
  TKRVExportToSqlOptions ExportToSqlOptions;
  TKRVNotifyEvent BeforeExport, AfterExport, BeforeBatchMove, AfterBatchMove;
  TKRVProgressEvent OnExportProgress, OnBatchMoveProgress;

  // The current index, else the primary one, else a unique one.
  std::optional<TIndexDef> PSGetDefaultOrder() override;
  std::string PSGetKeyFields();  // of a unique index, else all
  TIndexDefs PSGetIndexDefs(bool onlyUnique);
  std::string PSGetTableName() const override { return tableName_; }
  void PSSetCommandText(std::string_view text) override;
  // Shows only the records with these values: in the fields that the parameters name, or in the
  // index fields at their places.
  void PSSetParams(const TParams& params) override;

 protected:
  void Connect() override;
  TKRVLocalCursor* CreateHandle() override;
  void DestroyHandle() override;
  void AbandonHandle() override { LeaveToOtherProcess(ownCursor_); }
  void CursorOpened() override;
  void InternalRefresh() override;
  void InternalEdit() override;
  void InternalDelete() override;
  std::byte* GetActiveRecBuf() const override;
  void DoOnNewRecord() override;
  void FollowMaster() override { MasterChanged(); }
  std::vector<TKRVVariant> MasterValues() const override;

 private:
  struct KeyBuffer {
    TRecordBuffer Data;          // null: no bound
    std::vector<size_t> Fields;  // that were given a value or NULL
    bool IsExclusive = false;
  };
  struct AppliedKey {  // as the cursor has it
    TRecordBuffer Data;
    int32_t FieldCount = 0;  // up to the last index field that was given a value or NULL
    bool IsExclusive = false;
  };

  void CheckTableName() const;
  TKRVTableStructure CompleteDefs();  // the structure for CreateTable
  void NoteLook(bool isThere);
  void OpenToLook(TKRVLocalCursor& cursor);
  bool MayReplace() const;  // the table of this name
  void CheckNoTransaction(int32_t code, std::string_view operation) const;
  TKRVLocalCursor MakeCursor() const;
  void SetIndex(std::string_view name, std::string_view fields);
  void SelectIndex();
  bool IsOrderInForce() const;
  void SortByParams(const TParams& params);
  std::string FindIndexName() const;
  void ReadIndexDefs(const TKRVLocalCursor& cursor);
  void NoteReading(const TKRVLocalCursor& cursor);
  void ForgetReading();
  void UpdateIndexDefs();
  bool HasFieldsOf(const TIndexDef& index) const;

  void ForgetRange();
  void EditKey(KeyBuffer& key);
  bool LeaveKey();
  AppliedKey KeyForIndex(const KeyBuffer& key) const;
  void ShowRange(AppliedKey start, AppliedKey end);
  bool SetCursorRange();
  void RequireRange() const;
  bool CheckMasterRange();
  bool HasMasterRecord() const;
  void MasterChanged();
  void TakeMasterKey();
  void MasterDisabled();

  std::string tableName_, indexName_, indexFieldNames_;
  bool isOrderTemporary_ = false;              // the index that these stand for isn't stored
  std::vector<std::string> temporaryIndexes_;  // made by CreateTemporaryIndex
  bool temporary_ = false;
  std::optional<bool> isThere_;  // the last look for the table; false if it failed
  std::shared_ptr<const TKRVReadStructure> read_;  // the structure that was read last
  std::unique_ptr<TKRVLocalCursor> ownCursor_;
  int32_t indexDefsVersion_ = -1;  // the cursor's, when IndexDefs were read
  KeyBuffer rangeStart_, rangeEnd_;
  AppliedKey appliedStart_, appliedEnd_;  // the keys of the cursor's range
  bool isRangeMissing_ = false;           // ApplyRange has found no index on fields of the keys
  bool isRangeCancelled_ = false;         // the next key to be filled in begins a new range
  KeyBuffer* editedKey_ = nullptr;
  TMasterDataLink masterLink_;
};

}  // namespace krv
