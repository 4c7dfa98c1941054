// One user's place in one table: records are read and written through it and nothing else.
//
//   TKRVLocalCursor people(session, "People");
//   people.Open();
//   OwnedRecord record = people.AllocRecordBuffer();
//   people.RecordBuffer = record.get();              // reads fill it, writes take it
//   while (people.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok) ...
//
// Stepping allocates nothing. A cursor is used by one thread at a time; different cursors of a
// database may be used by different threads, which take turns but for testing records.
//
// Failures are EKRVException, but for what another user may cause: Edit, Post, Delete and Cancel
// leave that in StatusCode.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base_expression.h"
#include "blob_stream.h"
#include "constraint_definitions.h"
#include "field_definitions.h"
#include "index_definitions.h"
#include "record_buffer.h"
#include "record_place.h"
#include "retry.h"
#include "session.h"
#include "table_lock_type.h"

namespace krv {

class TKRVDatabaseData;
class TKRVIndexPositionCache;
class TKRVScan;
class TKRVTableData;

// The results of Edit, Post, Delete and Cancel, in StatusCode.
enum TKRVCursorStatus : int32_t {
  csOk = 0,
  csAddFailed = -1,
  csUpdateFailed = -2,
  csDeleteFailed = -3,
  csUpdateOfModified = -4,
  csDeleteOfModified = -5,
  csUpdateOfDeleted = -6,
  csDeleteOfDeleted = -7,
  csPostFailed = -8,  // the message is in StatusText
  csUpdateOfTemporary = -9,
  csDeleteOfTemporary = -10,
  csCancelOfTemporary = -11,
  csRecordLocked = -12,
  csTableLocked = -13,
  csEditsAnother = -14,
  csEditedHere = -15,
};
std::string_view GetCursorStatusText(int32_t status);  // of 0 and -8: empty

// One end of a range of keys: the first `FieldCount` columns of the cursor's index, as fields of a
// record buffer.
struct TKRVRangeBound {
  const std::byte* Key = nullptr;  // the caller's; null: no bound
  bool Exclusive = false;
  int32_t FieldCount = 0;
};

// Hints of the caller about what it will read, for the choice of an index. They may change at any time.
struct TKRVReadingPurpose {
  int64_t WantedRecords = 0;  // expected to be read; 0: all

  // For callers of GetNextRecords that need only some fields of the records, those of filters included, and accept
  // the records in any order. The keys of an index may then be read in place of the records.
  struct NeededFields {
    std::vector<size_t> Fields;
    bool SkipsRepeats = false;  // records that equal another in these fields may be left out
  };
  const NeededFields* Needed = nullptr;

  bool operator==(const TKRVReadingPurpose&) const = default;
};

// The cursor's state, which its table works on, and access to fields.
class TKRVCursor : public TKRVReadingPurpose {
 public:
  TKRVCursor(const TKRVCursor&) = delete;
  TKRVCursor& operator=(const TKRVCursor&) = delete;

  // Set before Open.
  TKRVLocalSession* Session = nullptr;
  std::string TableName;
  bool Exclusive = false;  // nobody else may have the table open
  // With Exclusive: a copy will replace the table. Until the cursor is closed, other sessions that share this one's
  // changes can't begin any. This avoids a deadlock: they would wait for the table, and the copy for the end of their
  // changes.
  bool IsReplaced = false;
  bool InMemory = false;     // temporary data of the table never goes to files
  bool IsTemporary = false;  // no defaults, no constraints from indexes
  // For a cursor that outlives statements: it notices indexes that others create and delete. If its own index is
  // created anew, it continues with that.
  bool FollowsIndexes = false;

  // The caller's buffers: the current record, and the record as it was when editing began.
  std::byte* RecordBuffer = nullptr;
  std::byte* OldRecordBuffer = nullptr;

  TKRVFieldDefs TableFieldDefs;
  TKRVFieldDefs FieldDefs;  // those the cursor shows; TableFieldNo says which of the table's
  TKRVIndexDefs IndexDefs;
  TKRVConstraintDefs ConstraintDefs;

  // The size of a record buffer (record_buffer.h): up to the record ID, and in all. Data sets that keep calculated
  // fields behind the record raise BufferSize.
  size_t DataSize = 0;
  size_t BufferSize = 0;
  size_t RecordSize() const { return DataSize + TKRVRecordID::kSize + 1; }
  size_t FullRecordSize() const { return DataSize + TKRVRecordID::kSize; }  // also of a key buffer

  // The place: on a record, before the first one or after the last one.
  TKRVRecordID CurrentRecordID;
  bool Bof = true;
  bool Eof = false;
  TKRVBookmark GetBookmark() const { return {CurrentRecordID, Bof, Eof}; }
  void SetBookmark(const TKRVBookmark& mark) {
    CurrentRecordID = mark.RecordID;
    Bof = mark.Bof;
    Eof = mark.Eof;
  }
  // Moves to a record that was read before, with its ID behind it. In the order of an index, steps go on from its
  // key, even if another user has deleted or changed the record since.
  void StandOn(const std::byte* record);

  int32_t StatusCode = csOk;
  std::string StatusText;

  OwnedRecord AllocRecordBuffer() const { return AllocBytes(BufferSize); }

  // Fields are counted in FieldDefs, or in TableFieldDefs when `byTableField` is set. Throws
  // EKRVException when the field number is out of range.
  //
  // GetFieldValue gives the bytes in RecordBuffer: valid until they change. SetFieldValue converts
  // to the field's type.
  void GetFieldValue(TKRVVariant& value, size_t field, bool byTableField = false) const;
  void SetFieldValue(const TKRVVariant& value, size_t field, std::byte* record = nullptr,
                     bool byTableField = false);

  // Access a field in the format of data sets, in which SHORTINT has 2 bytes, CARDINAL 8, and SINGLE and EXTENDED are
  // 8-byte numbers. GetFieldData returns false for NULL; without `value`, and for a BLOB, it does nothing else.
  // Setting no value, or empty text, makes the field NULL. For bad field numbers, they throw ReadFieldBeyondEnd and
  // WriteFieldBeyondEnd.
  bool GetFieldData(size_t field, std::byte* value, const std::byte* record) const;
  void SetFieldData(size_t field, const std::byte* value, std::byte* record);

  // Shows only these fields of the table, in this order. An alias, unless empty, renames its field;
  // one that is taken gets "_1", "_2" ... behind it.
  void SetProjection(std::span<const std::string> names, std::span<const std::string> aliases);

  // The order of the records. An empty name is storage order.
  void SetIndexName(std::string_view name);
  const std::string& IndexName() const { return indexName_; }
  int32_t IndexID() const { return indexID_; }  // -1: storage order
  bool IsIndexSelected() const { return indexID_ != -1; }
  // Whether others have deleted the current index. Reading raises IndexMissing until another order is set.
  bool IsIndexGone() const { return FollowsIndexes && !IsIndexSelected() && !indexName_.empty(); }
  void RequireIndex() const;  // IndexMissing when it is gone

  // The cursor shows the records that pass all of these filters.
  void SetFilter(std::unique_ptr<TKRVBaseExpression> filter);  // null: none
  // This filter belongs to the caller, who must set it again when one of its values has changed; null: none.
  void SetSQLFilterExpression(TKRVBaseExpression* filter);
  void SetFilterCallback(std::function<bool(const std::byte* record)> accepts);
  void SetRange(TKRVRangeBound low, TKRVRangeBound high);  // on the current index
  void CancelRange() { SetRange({}, {}); }
  void SetDistinctKeyCount(int32_t columns);  // only the first record of those that are equal in so
                                              // many columns of the index; 0: all
  int32_t DistinctKeyCount() const { return distinctKeyCount_; }

  bool IsFiltered() const { return filter_ || sqlFilter_ || filterCallback_; }
  bool IsRangeSet() const { return low_.Key || high_.Key; }
  bool NeedsRecordBitmap() const { return IsFiltered() || IsRangeSet() || distinctKeyCount_ > 0; }

  // Whether many changes follow one another: a table in a file may then store its counters only at EndChanges.
  bool IsInChanges() const { return isInChanges_; }
  int64_t ChangeCount = 0;  // of records through this cursor, also those that failed
  // Changes outside a session's transaction wait for CommitImplicitTransaction.
  bool InImplicitTransaction() const { return inImplicitTransaction_; }
  // For the table: the lock that it took for this cursor, and the thread that opened it.
  std::optional<TKRVTableLockType> OpenLock;
  int Opener = 0;

 protected:
  TKRVCursor();
  ~TKRVCursor();

 private:
  friend class TKRVTableData;
  friend class TKRVScan;

  void SelectIndex(const TKRVIndexDef* index);

  std::string indexName_;
  int32_t indexID_ = -1;
  std::vector<TKRVIndexColumn> indexColumns_;  // to recognise it when it is created anew
  std::unique_ptr<TKRVBaseExpression> filter_;
  TKRVBaseExpression* sqlFilter_ = nullptr;
  std::function<bool(const std::byte*)> filterCallback_;
  TKRVRangeBound low_, high_;
  int32_t distinctKeyCount_ = 0;

 protected:
  void InvalidateRecordBitmap();
  void TakeIndexDefs(const TKRVTableData& table);

  int32_t indexDefsVersion_ = -1;  // the table's
  bool projectionSet_ = false;
  bool inImplicitTransaction_ = false;
  bool isInChanges_ = false;
  std::optional<TKRVRecordID> edited_;  // the record that Edit has locked
  std::unique_ptr<TKRVScan> scan_;
  std::unique_ptr<TKRVIndexPositionCache> positionCache_;
};

class TKRVLocalCursor : public TKRVCursor {
 public:
  TKRVLocalCursor(TKRVLocalSession& session, std::string_view tableName);
  ~TKRVLocalCursor();  // closes

  // Operations on whole tables; the cursor ends closed. CreateTable returns false when there is a table of that name,
  // which stays. The others throw when there is none (DeleteTableUnknown, EmptyTableUnknown, TableUnknown), and when
  // another cursor has it open (DeleteTableInUse, TableInUse). Before that, they wait for others to close it.
  static constexpr std::chrono::milliseconds kTimeToClose{5000};
  bool CreateTable(const TKRVFieldDefs& fields, const TKRVIndexDefs& indexes = {},
                   const TKRVConstraintDefs& constraints = {});
  void DeleteTable(std::chrono::milliseconds limit = kTimeToClose);
  void EmptyTable();
  // Throws TableExists or RenameTableTaken for a name that is taken.
  void RenameTable(std::string_view newName);
  // Exchanges the names of two tables, so that a rebuilt one replaces the old one in one step. Both cursors have
  // their tables open exclusively, and end closed. If this cursor is closed, the other's table just gets its name.
  // False when the disk may not have the exchange yet, so that the old table must stay.
  bool ExchangeNames(TKRVLocalCursor& other);

  void Open();         // before the first record; CursorTableMissing when there is no such table
  bool OpenIfThere();  // the same, but false then
  void Close();
  bool IsOpen() const { return tableData_ != nullptr; }

  // Copies the table's definitions, and works out the sizes of buffers. Open does so too.
  void InitFieldDefs();

  // Drops all results that are cached for the records, conditions and definitions. Needed when a condition depends on
  // more than the table's records, such as the time, or the state of a filter's handler.
  void Refresh();
  void UpdateIndexDefs();
  int32_t IndexDefsVersion() const { return indexDefsVersion_; }  // changes with the indexes

  void RenameField(std::string_view oldName, std::string_view newName);
  void AddIndex(const TKRVIndexDef& index);  // IndexNameTaken when the name is taken
  void DeleteIndex(std::string_view name);   // DropIndexUnknown when there is none
  void DeleteAllIndexes();

  // Finds or makes an index that sorts by these columns and returns its name. It lasts as long as
  // some cursor has the table open.
  std::string CreateTemporaryIndex(std::span<const TKRVIndexColumn> columns);
  // Makes such an index the current one, and shows only the first record of equal ones.
  void ActivateTemporaryIndex(std::span<const TKRVIndexColumn> columns);

  // All fields NULL, then defaults.
  void InitRecord(std::byte* record, bool applyDefaults = true);
  void FreeRecordBuffer(OwnedRecord& record);  // with the BLOB values that it alone holds

  // Reading and moving. After a success the record is in RecordBuffer.
  TKRVGetResult GetRecord(TKRVGetMode mode);
  // Reads the next records, up to `count`, and goes to the last of them: quicker than one by one. The records are
  // stored one behind the other, each in RecordSize() bytes. Returns how many there were. With `forward` false, reads
  // the prior records.
  size_t GetNextRecords(std::byte* records, size_t count, bool forward = true);
  void SetToBegin();
  void SetToEnd();
  int64_t GetRecordCount();
  // Count by the indexes, without reading records. EstimateRecordCount estimates how many may pass the filters.
  // CountInIndex returns the exact number if the SQL filter asks for just a range of an index.
  int64_t EstimateRecordCount();
  std::optional<int64_t> CountInIndex();
  // How many of the first `columns` of the current index sort the records around this one. Mostly that is all of them.
  // But in an index on (price, name), records of one price may not be sorted by name, when an older version has stored
  // the price with rounding errors (TKRVIndexColumn::MayHaveTraces): the result is 1 there.
  size_t CountColumnsInOrder(const std::byte* record, size_t columns);
  int64_t GetRecNo();  // from 1; -1 when on no record
  void SetRecNo(int64_t number);

  // The first record in which all these fields have these values; the place stays when there is
  // none. `fields` are separated by semicolons.
  struct LocateOptions {
    bool CaseInsensitive = false;
    bool PartialKey = false;  // text may go on
  };
  bool Locate(std::string_view fields, std::span<const TKRVVariant> values, LocateOptions options);
  bool Locate(TKRVBaseExpression& condition);
  bool LocateByComparison(std::string_view field, TKRVKeyRelation relation,
                          const TKRVVariant& value);
  // Moves to the nearest record whose key in the current index has this relation to `key`: the first `fieldCount`
  // columns of the index (0: all), as fields of a record buffer. Throws KeyBufferWithoutIndex without an index.
  bool FindKey(TKRVKeyRelation relation, const std::byte* key, int32_t fieldCount);

  // Editing, in the terms of data sets. The stored record is compared with what the user saw, so
  // that nobody's change is lost; a multi-user database locks record and table from Edit to Post or
  // Cancel. `isInsert`: RecordBuffer is a new record.
  void Edit();
  void Post(bool isInsert);
  void Delete();  // goes to the next record, else the prior one
  void Cancel();

  // For many changes in a row, while LockTable keeps all others from writing. Add posts a new record, Replace edits
  // and posts one, and Remove deletes one, without a lock for each record. Records that others are editing are
  // respected. Remove leaves the cursor where the record was. Between BeginChanges and EndChanges, GoTo reads a
  // record that is to change; false when it is gone.
  bool GoTo(TKRVRecordID id);
  void Add();
  void Replace();
  void Remove();
  int64_t RemoveAll();  // whatever the filters say; nobody may be editing. Returns how many
  bool CheckConstraints(bool isInsert);
  // For filling an empty table that nobody else has open: new records are in no index until MakeKeys puts
  // all of them there at once. That fails as Post does, for records that a unique index refuses. `onFilled` is called
  // after each index, and may commit what is there.
  void PostponeKeys();
  void MakeKeys(const std::function<void()>& onFilled);
  // For a table whose records come from `source`: autoincrement counters continue from those of `source`. Its field n
  // became field `fields[n]`, or none when that is -1.
  void ContinueCounters(const TKRVLocalCursor& source, std::span<const int> fields);
  // The last value that this session drew for the field. Throws AutoincFieldUnknown when there is none.
  int64_t GetLastAutoincValue(size_t field);

  // Adds a record, as it is, to a temporary table without indexes and BLOB fields. The cursor stays
  // where it is.
  void AppendRecord(const std::byte* record);
  // AppendRecord for RecordBuffer, with the large objects that SetBlob and CopyStoredBlob gave it.
  void AppendWithBlobs();

  // A BLOB field of RecordBuffer, counted in FieldDefs. The cursor owns the stream until CloseBlob,
  // which stores what was written in RecordBuffer. BlobRecordGone when another user has deleted the
  // record, BlobStreamReadOnly when the field is already open for writing.
  TKRVLocalBLOBStream* OpenBlob(size_t field, TKRVBlobOpenMode mode, bool isInsert = false,
                                bool isEdit = false);
  // When others have changed the field since the record was read, OpenBlob and ReadBlob read the whole record anew.
  // Then this is the record as it was before, and otherwise empty.
  std::vector<std::byte> ReadBefore;
  // Reads a whole value. NULL is empty.
  void ReadBlob(size_t field, bool isInsert, bool isEdit, TKRVVariant& value);
  // Writes a whole value, which a new record gets or one that is being edited. Empty: NULL.
  void SetBlob(size_t field, std::span<const std::byte> value);
  // Gives such a record a value of the source's table in its stored form, without compressing it anew. `slot` are the
  // bytes of the table's field `sourceField` in a record that nobody changes meanwhile. False when the fields store
  // values differently.
  bool CopyStoredBlob(size_t field, TKRVLocalCursor& source, size_t sourceField,
                      const std::byte* slot);
  // Reads a value during a scan, which keeps the record from changing. The field is one of the table's, and `slot`
  // are its bytes in any record.
  void ReadScannedBlob(size_t fieldNo, const std::byte* slot, TKRVVariant& value);
  void CloseBlob(TKRVLocalBLOBStream* stream);
  void CloseBlob(size_t field);  // all streams of the field
  void CloseAllBlobs(bool onlyWritable = false);

  // Call these around many changes, inside a transaction of either kind, while LockTable keeps others from writing.
  void BeginChanges();
  void EndChanges();

  // A transaction for a single operation, outside a session's transaction.
  void BeginImplicitTransaction();
  void CommitImplicitTransaction();
  void RollbackImplicitTransaction();

  // Locks the table against other processes and sessions, for several reads that must be consistent. False when their
  // locks exclude it.
  bool LockTable(TKRVTableLockType type, std::chrono::milliseconds limit = kLongestWait);
  void UnlockTable(TKRVTableLockType type);
  // The type of lock for a statement or a record that changes the table: Write or, in a transaction whose changes
  // others don't see before its end, Transaction.
  TKRVTableLockType LockForChange() const;

  // Holds the database for several operations in a row. Also saves taking its lock for each.
  void LockTableData();
  void UnlockTableData();

  TKRVTableData* TableData() const { return tableData_; }

 private:
  TKRVDatabaseData& Database() const;
  TKRVTableData& Table(int32_t code) const;
  void RequireTable(int32_t code) const;
  void WaitForOthers(auto work, std::chrono::milliseconds limit = kTimeToClose);
  void ChangeIndexes(auto change);
  static void FreeIfUnused(TKRVTableData& table);
  void ChangeTable(auto change);
  void Rename(std::string_view newName);
  void EndImplicitTransaction(TKRVDatabaseData& database);
  const std::byte* ReadStored();
  void EndEdit();
  bool WaitForEditor(TKRVCursorStatus ofTemporary);
  void PostRecord(bool isInsert);
  void DeleteRecord();
  void UseBlob(size_t field, TKRVBlobOpenMode mode, bool isInsert, bool isEdit, auto use);
  void CloseBlobs(auto matches);

  TKRVTableData* tableData_ = nullptr;
  // The cache of ReadStored: the record, its ID and the table's version. So one change reads a record only once.
  OwnedRecord stored_;
  TKRVRecordID storedID_;
  std::optional<int64_t> storedVersion_;
  bool isOnlyEditor_ = false;  // until EndChanges
  std::vector<std::unique_ptr<TKRVLocalBLOBStream>> blobStreams_;
};

}  // namespace krv
