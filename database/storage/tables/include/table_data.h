// One table of one database, shared by all cursors that have it open. This class has what the tables of all engines
// share: navigation, changes in their right order, indexes, constraints and BLOB values. An engine gives it a record
// manager and a BLOB store, and implements the virtual functions.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "blob_store.h"
#include "constraint_manager.h"
#include "cursor.h"
#include "database_data.h"
#include "field_manager.h"
#include "index_manager.h"
#include "page_manager.h"
#include "record_manager.h"
#include "table_locks.h"

namespace krv {

struct TKRVBlobDescriptor;

class TKRVTableData {
 public:
  virtual ~TKRVTableData();
  TKRVTableData(const TKRVTableData&) = delete;
  TKRVTableData& operator=(const TKRVTableData&) = delete;

  TKRVDatabaseData& Database;
  std::string Name;

  TKRVBaseFieldManager Fields;
  TKRVBaseConstraintManager Constraints;
  std::unique_ptr<TKRVBaseIndexManager> Indexes;
  std::unique_ptr<TKRVBaseRecordManager> Records;

  // The table as a whole. A cursor passed to these is not open.
  virtual void CreateTable(TKRVCursor& cursor, const TKRVFieldDefs& fields,
                           const TKRVIndexDefs& indexes, const TKRVConstraintDefs& constraints) = 0;
  virtual void DeleteTable(TKRVCursor& cursor) = 0;
  virtual void EmptyTable(TKRVCursor& cursor) = 0;
  virtual void RenameTable(TKRVCursor& cursor, std::string_view newName) = 0;

  // The first cursor may have to load the table, the last one to unload it. When the cursor wants exclusive use, but
  // this thread or session has the table open, throws ExclusiveAccessRefused. While others are in the way, throws a
  // TKRVTableInUse or, if waiting for them is useless, another exception (see AwaitOthers).
  virtual void OpenCursor(TKRVCursor& cursor);
  virtual void CloseCursor(TKRVCursor& cursor);
  bool HasCursors() const { return !cursors_.empty(); }
  virtual bool EndsWithLastCursor() const = 0;  // the object, not the table

  // Changes of the structure. For a table that processes share, they throw a TKRVTableInUse while another process or
  // thread has it open. That doesn't apply to temporary indexes.
  void RenameField(std::string_view oldName, std::string_view newName);
  void CreateIndex(TKRVCursor& cursor,
                   const TKRVIndexDef& index);  // IndexNameTaken when the name is taken
  void DropIndex(TKRVCursor& cursor, std::string_view name);  // DropIndexUnknown when there is none
  void DropAllIndexes(TKRVCursor& cursor);
  std::string CreateTemporaryIndex(TKRVCursor& cursor, std::span<const TKRVIndexColumn> columns);

  // Calls the handler of the cursor's filter for a record. The handler may run any code, and wait for other threads,
  // so the locks of databases are released meanwhile. But the scan goes on afterwards, so nobody may change this
  // table: if the handler's own thread tries to, it gets ChangeWhileFiltering.
  bool AskHandler(TKRVCursor& cursor, const std::byte* record);
  void RequireNoHandler() const;

  // Runs `test`, which tests copies of the table's records, while others may use the database. That is sound since the
  // scan has a lock of the table that keeps everybody from changing what it reads, and holds no page. The test must not
  // touch what the lock of the database protects, but for what takes that lock itself: large values, subqueries. Where
  // callers of the scan hold the lock, it is kept.
  void TestCopies(const TKRVCursor& cursor, const std::function<void()>& test);
  // For scans that can't do that: lets a thread that waits for the lock have it for a moment.
  void LetOthersIn(const TKRVCursor& cursor);

  // A cursor's cached results about records are valid for one version of the table, and those about indexes for one
  // epoch. An epoch ends when an index is removed, and with a rollback.
  int32_t Epoch() const { return epoch_; }
  void StartEpoch() { ++epoch_; }
  int64_t Version() const {
    return int64_t{epoch_} << 32 | static_cast<uint32_t>(Records->ChangeCounter);
  }

  // Reading. All of it goes through the cursor's filters, range and index.
  TKRVGetResult GetRecord(TKRVCursor& cursor, TKRVGetMode mode);
  size_t GetNextRecords(TKRVCursor& cursor, std::byte* records, size_t count, bool forward);
  bool Locate(TKRVCursor& cursor, TKRVBaseExpression& condition);
  bool FindKey(TKRVCursor& cursor, TKRVKeyRelation relation, const std::byte* key,
               int32_t fieldCount);
  int64_t GetRecordCount(TKRVCursor& cursor);
  int64_t EstimateRecordCount(TKRVCursor& cursor);
  std::optional<int64_t> CountInIndex(TKRVCursor& cursor);
  size_t CountColumnsInOrder(TKRVCursor& cursor, const std::byte* record, size_t columns);
  int64_t GetRecNo(TKRVCursor& cursor);
  void SetRecNo(TKRVCursor& cursor, int64_t number);

  // Writing. Either everything changes (record, keys, BLOB values) or nothing does. `stored` is the
  // cursor's record as it is stored.
  void InsertRecord(TKRVCursor& cursor);
  // Whether a unique index with this field has the key of the cursor's new record already.
  bool HasKeyWith(const TKRVCursor& cursor, size_t field);
  void AppendRecord(TKRVCursor& cursor, const std::byte* record);
  void AppendWithBlobs(TKRVCursor& cursor);
  void UpdateRecord(TKRVCursor& cursor, const std::byte* stored);
  void DeleteRecord(TKRVCursor& cursor, const std::byte* stored);  // the cursor stays in the gap
  int64_t DeleteAllRecords(TKRVCursor& cursor);                    // returns how many there were
  // See TKRVLocalCursor.
  void ContinueCounters(TKRVCursor& cursor, const TKRVTableData& source,
                        std::span<const int> fields);
  // Where a cursor should go when its record is deleted: to the next one, else the prior one, else
  // before all.
  TKRVBookmark FindNeighbour(TKRVCursor& cursor);

  // Whether a data set of the same connection or thread is editing the record, or any record. Its lock doesn't
  // exclude this session. A change would lose the user's input, and waiting for the edit would be useless.
  bool IsEditedHere(const TKRVCursor& besides, std::optional<TKRVRecordID> record = {}) const;

  // Runs `read` while nobody changes the table. It first runs without a lock, if memory may have all that it reads,
  // and then perhaps a second time.
  void WhileUnchanged(const TKRVCursor& cursor, const std::function<void()>& read);

  // BLOB fields of the cursor's record buffer, by their number in the table.
  std::unique_ptr<TKRVLocalBLOBStream> OpenBlob(TKRVCursor& cursor, size_t field,
                                                TKRVBlobOpenMode mode);
  // The whole value of a field of any type; of a large object by its bytes in a record buffer.
  void ReadField(TKRVCursor& cursor, const std::byte* record, size_t field, TKRVVariant& value);
  void ReadLargeObject(TKRVCursor& cursor, const std::byte* slot, size_t field, TKRVVariant& value);
  // For a new record, or one that is being edited: see TKRVLocalCursor.
  void SetBlob(std::byte* record, size_t field, std::span<const std::byte> value);
  bool CopyStoredBlob(std::byte* record, size_t field, TKRVCursor& source, size_t sourceField,
                      const std::byte* slot);
  bool HasPendingBlob(const std::byte* record, size_t field);  // written, but not posted
  bool HasSameBlob(const std::byte* record, const std::byte* stored, size_t field) const;
  // Whether `stored` is the record that was read as `record`, perhaps changed since, and not another
  // one that has its place now. `blobField` is what the record is wanted for.
  bool IsSameRecord(const TKRVLocalSession& session, const std::byte* record,
                    const std::byte* stored, size_t blobField);
  void CloseBlob(std::byte* record, TKRVLocalBLOBStream& stream);
  void DropPendingBlobs(std::byte* record);
  void ApplyBlobDefaults(TKRVCursor& cursor, std::byte* record);

  virtual void CommitChanges(TKRVSessionID session, bool inTransaction);
  virtual void RollbackChanges(TKRVSessionID session, bool inTransaction);

  // Engines may refuse changes of records, and keep temporary data in memory.
  virtual bool IsAppendOnly() const { return false; }

  TKRVTableLocks& Locks() const { return *locks_; }

  // ---- What tables of files do besides; the others do nothing. ----

  // Takes over what other processes changed: record count and autoincrement counters.
  virtual void ReadMostUpdated(TKRVSessionID session);

  // Stores the counters that changes between BeginChanges and EndChanges have left in memory.
  virtual void StoreDeferredCounters() {}

  // After a rollback of the session.
  virtual void AfterRollback(TKRVSessionID session);

 protected:
  static constexpr std::string_view kNotAlone =
      "Cannot access table '%s' in exclusive mode. Probably the table is open by another user";

  TKRVTableData(TKRVDatabaseData& database, std::string_view name);

  // Gives all definitions their object IDs, takes copies and binds them to one another.
  void TakeDefinitions(const TKRVFieldDefs& fields, const TKRVIndexDefs& indexes,
                       const TKRVConstraintDefs& constraints);

  // The pages of the table's indexes; those of temporary ones may be elsewhere.
  virtual TKRVPageManager& Pages() = 0;

  // Null for a table without BLOB fields.
  virtual TKRVBlobStore* Blobs() = 0;

  // The session is about to change the table in a transaction.
  void NoteChange(const TKRVLocalSession& session) {
    if (notedIn_ == Database.TransactionNo()) return;
    Database.NoteChange(session, Name);
    notedIn_ = Database.TransactionNo();
  }

  // Called at the end of every change of records. A failure undoes the change.
  virtual void AfterChange(TKRVCursor&) {}

  // Moves to the next record. The caller holds the lock that this needs.
  TKRVGetResult Step(TKRVCursor& cursor, bool forward, std::byte* record);

  // Whether a rollback takes back what a session has changed.
  virtual bool CanRollBack() const { return false; }

  // Whether a reader needs the lock of the table, though memory may have all pages: counters have yet to be
  // stored, or nobody has looked whether the table is still there.
  virtual bool HasToLock() const { return false; }

  // Take the lock of an open table before a cursor is added, and release it after the cursor is gone.
  void LockForCursor(TKRVCursor& cursor);
  void UnlockForCursor(TKRVCursor& cursor);
  // Throws while cursors have the table open: a TKRVTableInUse if they may soon be closed, since they
  // are those of other threads. `format` has a place for the table's name.
  void RequireNoCursors(const TKRVCursor& cursor, int32_t code, std::string_view format) const;
  // For a session that wants exclusive use of the table, and will try again. Throws `inUse` as a TKRVTableInUse; as a
  // TKRVTableWantedByOthers if the session has to close the table first; or unchanged if waiting is useless.
  [[noreturn]] void AwaitOthers(const TKRVCursor& cursor, const EKRVException& inUse) const;

  // Definitions changed: a table of a file stores them, and keeps the lock under which they were changed until
  // they are committed.
  virtual void StructureChanged(TKRVSessionID /*session*/) {}

  void DeleteRecordBlobs(TKRVSessionID session, const std::byte* record);
  bool HasPendingBlobs(const std::byte* record);

  std::vector<TKRVCursor*> cursors_;
  std::unique_ptr<TKRVTableLocks> locks_;  // of the process, unless the engine puts others there

 private:
  struct WrittenBlob {
    std::byte* slot;
    TKRVBlobReference before, now;
  };
  class BlobChange {
   public:
    BlobChange(TKRVTableData& table, TKRVSessionID session, std::byte* record,
               const std::byte* stored);
    ~BlobChange();
    void Finish();

   private:
    void Store(size_t fieldNo, const std::byte* stored);
    void Undo();

    TKRVTableData& table_;
    TKRVSessionID session_;
    std::byte* record_;
    std::vector<WrittenBlob>& written_;
    std::vector<TKRVBlobReference>& obsolete_;
  };

  bool ReadInMemory(const TKRVCursor& cursor, auto read);
  auto WhileReading(TKRVCursor& cursor, int32_t refusal, auto read);
  TKRVGetResult ReadCurrent(TKRVCursor& cursor);

  TKRVBlobDescriptor DescribeBlob(size_t field) const;
  std::unique_ptr<TKRVLocalBLOBStream> OpenBlob(TKRVCursor& cursor, size_t field,
                                                TKRVBlobOpenMode mode, const std::byte* slot);

  // Takes over the changes of others, before the cursor does something.
  void TakeOver(TKRVCursor& cursor);
  void TakeOverToRead(TKRVCursor& cursor);  // IndexMissing when its order is gone

  int64_t Change(TKRVCursor& cursor, auto change);
  TKRVTableLockType LockToStoreDefinitions() const;  // DatabaseReadOnly
  TKRVTableLockType LockToDropIndexes(bool areTemporary) const;
  void ChangeStructure(TKRVCursor& cursor, TKRVTableLockType type, auto change);
  bool RemoveIndex(TKRVSessionID session, const TKRVIndexDef& index);
  void SettleAmounts(TKRVSessionID session);
  bool FindFirst(TKRVCursor& cursor, TKRVScan& scan, bool forward);
  void StandOnRecord(TKRVCursor& cursor, TKRVRecordID id);

  int32_t notedIn_ = 0;       // the last transaction that NoteChange told of this table
  bool isExclusive_ = false;  // the cursor that has the table open has it alone
  PendingBlobs pendingBlobs_;
  std::vector<WrittenBlob> writtenBlobs_;  // by the current change
  std::vector<TKRVBlobReference> obsoleteBlobs_;
  int32_t epoch_ = 0;
  std::vector<int> handlers_;              // threads that run a filter's handler
  int failedReads_ = 0, readsToSkip_ = 0;  // see ReadInMemory
};

}  // namespace krv
