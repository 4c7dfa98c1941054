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

  // What a session shows to the others. One try each. Types are those of TKRVTableLockType, but for an
  // exclusive lock, and kRecordLock.
  bool Lock(size_t type, int32_t session) const { return file_.LockBytes(ByteOf(type, session)); }
  bool Unlock(size_t type, int32_t session) const {
    return file_.UnlockBytes(ByteOf(type, session));
  }
  void WriteRecord(int32_t session,
                   TKRVRecordID record) const;  // the one that kRecordLock is about

  // The whole file: taken before locks are tested and shown, and kept by an exclusive lock.
  bool LockFile() const { return file_.LockFile(); }
  bool UnlockFile() const { return file_.UnlockFile(); }

  // A request to let somebody go first: a writer's to newcomers who Read, or to those who Open the table from
  // who wants it alone.
  bool LockRequest(TKRVTableLockType newcomers) const {
    return file_.LockRequest(KindOf(newcomers));
  }
  bool UnlockRequest(TKRVTableLockType newcomers) const {
    return file_.UnlockRequest(KindOf(newcomers));
  }
  bool IsRequestedElsewhere(TKRVTableLockType newcomers) const {
    return file_.IsRequestedElsewhere(KindOf(newcomers));
  }

  // What sessions of other processes show.
  bool IsLockedElsewhere(size_t firstType, size_t lastType) const;
  std::vector<int32_t> FindSessionsElsewhere(size_t type) const;
  std::vector<int32_t> FindEditorsElsewhere(TKRVRecordID record) const;  // who have locked it
  bool IsExcludedElsewhere(TKRVTableLockType type) const;  // by a lock that doesn't go with it
  bool HasWriterElsewhere() const;          // or a writer's request, or an exclusive lock
  bool HasReaderOrWriterElsewhere() const;  // true also where the locks don't fit into one page
  bool IsExclusiveOrRequestedElsewhere() const {
    return file_.IsFileLockedOrRequestedElsewhere(kRequestKinds);
  }
  // One look at all of that. False also where the locks don't fit into one page.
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
