// A table of a database file. disk_table.cpp draws the two files that belong to it besides its
// records, BLOB values, indexes and locks.
//
// The first cursor loads the table, the last one unloads it. When the table is deleted or renamed
// the object loses its name, so that it is never found again.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "disk_blob_manager.h"
#include "disk_database.h"
#include "disk_record_manager.h"
#include "internal_file.h"
#include "table_data.h"
#include "temporary_page_manager.h"

namespace krv {

class TKRVDiskTableData : public TKRVTableData {
 public:
  TKRVDiskTableData(TKRVDiskDatabaseData& database, std::string_view name);
  ~TKRVDiskTableData() override;

  void CreateTable(TKRVCursor& cursor, const TKRVFieldDefs& fields, const TKRVIndexDefs& indexes,
                   const TKRVConstraintDefs& constraints) override;
  void DeleteTable(TKRVCursor& cursor) override;
  void EmptyTable(TKRVCursor& cursor) override;
  void RenameTable(TKRVCursor& cursor, std::string_view newName) override;

  // Throws also OpenTableMissing.
  void OpenCursor(TKRVCursor& cursor) override;
  void CloseCursor(TKRVCursor& cursor) override;
  bool EndsWithLastCursor() const override { return true; }
  TKRVDiskPageManager& DiskPages() const { return database_.Pages(); }

  // Whether the table that was loaded still exists. Table locks ensure that, but the single user of a file takes none.
  // An onlooker therefore has to check it; if the definitions have changed, as with a new index, it loads them.
  bool IsCurrent();
  bool IsCurrent(std::string_view name);  // and whether it is the one of that name

  void CommitChanges(TKRVSessionID session, bool inTransaction) override;
  void AfterRollback(TKRVSessionID session) override;

  void ReadMostUpdated(TKRVSessionID session) override;
  void StoreDeferredCounters() override;

 protected:
  TKRVPageManager& Pages() override { return database_.Pages(); }
  TKRVBlobStore* Blobs() override { return Fields.HasBlobFields() ? &*blobs_ : nullptr; }
  void AfterChange(TKRVCursor& cursor) override;
  bool CanRollBack() const override { return true; }
  bool HasToLock() const override;
  void StructureChanged(TKRVSessionID session) override;

 private:
  class ExclusiveOpening;
  using TablesLock = TKRVDiskDatabaseData::TablesLock;

  void Prepare(bool inMemory, int32_t tableID);
  void LoadTable(const TKRVTableInfo& table, TKRVCursor& cursor);
  void Unload();
  void OpenLocks(const TKRVTableInfo& table, TKRVSessionID session);
  void ReadMetadata(TKRVSessionID session);
  void WriteMetadata(TKRVSessionID session);
  void EndStructureChange();
  bool IsListed() const;
  void ReadCounters(TKRVSessionID session);
  void WriteMostUpdated(TKRVSessionID session);
  void DeleteAllBlobs(TKRVSessionID session);
  TKRVDiskRecordManager& DiskRecords() { return static_cast<TKRVDiskRecordManager&>(*Records); }

  TKRVDiskDatabaseData& database_;
  std::optional<TKRVTemporaryPageManager> temporaryPages_;
  std::optional<TKRVDiskBlobManager> blobs_;
  std::optional<TKRVInternalDBTransactedAccessFile> metadata_, mostUpdated_;

  bool hasLocksInFile_ = false;
  TKRVSessionID structureChangedBy_ = kNoSession;  // has yet to commit new definitions
  TKRVSessionID deferredBy_ = kNoSession;          // its counters are only in memory
  TKRVSessionID countersOf_ = kNoSession;          // its view of the counters is in memory
  int32_t countersAt_ = 0;                         // and the change counter of their file then
  int32_t definitionsAt_ = 0;    // the change counter of their file when they were read
  uint32_t knownCurrentAt_ = 0;  // the last commit of others after which they were looked at
};

}  // namespace krv
