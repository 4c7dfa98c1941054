// The file of one table's locks, which all processes see. Its start page names the table.
#pragma once

#include <cstdint>
#include <vector>

#include "internal_file.h"
#include "record_buffer.h"
#include "table_lock_type.h"

namespace krv {

class TKRVTableLocksFile {
 public:
  explicit TKRVTableLocksFile(TKRVDiskPageManager& manager)
      : file_(manager, PageType::TableLocks) {}

  int32_t CreateFile(int32_t maxConnections);  // by the system session, which has yet to commit
  void OpenFile(int32_t startPage) { file_.OpenFile(startPage); }
  void DeleteFile() { file_.DeleteFile(); }
  int32_t StartPage() const { return file_.StartPage(); }
  TKRVDiskPageManager& Pages() const { return file_.Manager(); }
  int32_t Sessions() const {
    return file_.GetSize() / kBytesPerSession;
  }  // for which there is room

  // Locks that a session shows to other processes. Each call tries once. `type` is a TKRVTableLockType other than
  // Exclusive, or kRecordLock.
  bool Lock(size_t type, int32_t session) const { return file_.LockBytes(ByteOf(type, session)); }
  bool Unlock(size_t type, int32_t session) const {
    return file_.UnlockBytes(ByteOf(type, session));
  }
  void WriteRecord(int32_t session,
                   TKRVRecordID record) const;  // the record that its kRecordLock means

  // The lock of the whole file. It is held while locks are tested and shown, and as long as a
  // session has an exclusive lock.
  bool LockFile() const { return file_.LockFile(); }
  bool UnlockFile() const { return file_.UnlockFile(); }

  // A request that newcomers wait. A writer makes it to new readers (Read); a session that wants the table exclusively
  // makes it to those that are about to open it (Open).
  bool LockRequest(TKRVTableLockType newcomers) const {
    return file_.LockRequest(KindOf(newcomers));
  }
  bool UnlockRequest(TKRVTableLockType newcomers) const {
    return file_.UnlockRequest(KindOf(newcomers));
  }
  bool IsRequestedElsewhere(TKRVTableLockType newcomers) const {
    return file_.IsRequestedElsewhere(KindOf(newcomers));
  }

  // Locks that sessions of other processes show.
  bool IsLockedElsewhere(size_t firstType, size_t lastType) const;
  std::vector<int32_t> FindSessionsElsewhere(size_t type) const;
  std::vector<int32_t> FindEditorsElsewhere(TKRVRecordID record) const;  // sessions that locked it
  bool IsExcludedElsewhere(TKRVTableLockType type) const;  // by a lock that doesn't go with it
  bool HasWriterElsewhere() const;          // or a writer's request, or an exclusive lock
  bool HasReaderOrWriterElsewhere() const;  // true also where the locks don't fit into one page
  bool IsExclusiveOrRequestedElsewhere() const {
    return file_.IsFileLockedOrRequestedElsewhere(kRequestKinds);
  }
  // Tests all these locks at once. False also where they don't fit into one page.
  bool IsUnusedElsewhere() const;

 private:
  static constexpr int32_t kBytesPerSession = 12;
  enum RequestKind : size_t { kToReaders, kToOpeners, kRequestKinds };

  static RequestKind KindOf(TKRVTableLockType newcomers) {
    return newcomers == TKRVTableLockType::Open ? kToOpeners : kToReaders;
  }
  int32_t ByteOf(size_t type, int32_t session) const {
    return static_cast<int32_t>(type) * Sessions() + session;
  }

  TKRVInternalDBDirectAccessFile file_;
};

}  // namespace krv
