// One user of one database: the unit of connection and of transactions.
//
//   TKRVLocalSession session;
//   session.DatabaseName = "orders";
//   session.DatabaseFileName = "orders.krv";
//   session.SetConnected(true);
//   session.StartTransaction();
//   ...                                             // cursors of the session work
//   session.Commit();
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "connection_lock.h"
#include "password.h"
#include "session_ids.h"

namespace krv {

class TKRVDatabaseData;
class TKRVStream;

// The part of a session that tables see.
class TKRVBaseSession {
 public:
  // "MEMORY" and "TEMP", exactly so, are the databases of the process: they have no file. With IsAlone, "TEMP" is one of
  // this session alone, so that its tables need no lock that other threads want.
  std::string DatabaseName;
  std::string DatabaseFileName;
  bool ReadOnly = false;  // asked for; after connecting also when the file can't be written
  bool Exclusive = false;
  bool IsAlone =
      false;  // not even another session of this program may connect: for replacing the file
  bool MultiUser = false;  // other processes may have the file open; after connecting: they may
  // Found when connecting: the file was not closed properly, or comes from an old version.
  bool NeedsRepair = false;
  bool IsCutShort = false;  // then it needs repair too
  bool IsOldFormat = false;
  int32_t MaxConnections = 500;

  TKRVSessionID SessionID = kNoSession;  // both are given by the database
  TKRVLockID LockID{-1};
  std::atomic<bool> InTransaction = false;  // set by the thread that has the connection
  bool HasHalfChange = false;  // of a statement that failed: the transaction can't be committed

  // The last value that this session drew for an autoincrement field, by the field's ObjectID.
  std::map<int32_t, int64_t> SequenceValues;
};

class TKRVLocalSession : public TKRVBaseSession {
 public:
  TKRVLocalSession() = default;
  TKRVLocalSession(const TKRVLocalSession&) = delete;
  TKRVLocalSession& operator=(const TKRVLocalSession&) = delete;
  ~TKRVLocalSession();  // disconnects; a transaction is rolled back

  // The lock of the connection, which each statement of this session holds. Callers of the session's own operations,
  // and of cursors, take it themselves. It outlives the session, for threads that still wait for it. In a forked
  // process, a session that was connected before the fork can only be disconnected, which just forgets it.
  std::shared_ptr<TKRVConnectionLock> Turn = std::make_shared<TKRVConnectionLock>();
  bool IsInherited() const { return Turn->IsInherited(); }

  // Properties of a file to be created; after connecting, those of the open file.
  TKRVPassword Password;
  int32_t PageSize = 4096;
  int32_t ExtentPageCount = 8;

  // All sessions of a process that name the same file share it. Throws when one is multi-user and
  // the other is not (OtherUserMode), and for a wrong password (PasswordWrong).
  void SetConnected(bool connected);
  bool GetConnected() const { return databaseData_ != nullptr; }

  // Creates the file; the session stays disconnected. Throws (DatabaseAlreadyOpen) when the
  // database is open. One that starts incomplete asks for a repair until it is marked as complete:
  // a copy that was interrupted is no backup.
  void CreateDatabase();
  bool StartsIncomplete = false;
  void MarkComplete();

  // Names that begin with this character are of tables that are still being built. They aren't
  // listed; one whose builder died may be deleted.
  static constexpr char kUnfinishedTable = '\1';
  std::vector<std::string> GetTablesList();
  bool TableExists(std::string_view name);

  // Without a transaction, each change is committed by itself. With `flushBuffers`, a commit
  // returns when the data is on the disk. NotInTransaction without a transaction,
  // CommitUnfinished with HasHalfChange.
  // ChangedByOtherConnection when another session of this process, to whom the file belongs alone,
  // is in a transaction and doesn't end it.
  void StartTransaction();
  void Commit(bool flushBuffers = false);
  void Rollback();
  void FlushBuffers();

  // The operations below do nothing for databases without a file.
  //
  // SaveLastCommit copies the file as it was after the last commit, without changes in progress. For callers that
  // take longer to read all of it: others can commit while the copy is read. `goesOn` is called between portions,
  // while nothing is locked. If it returns false, the copy ends, and so does SaveLastCommit, with false.
  bool SaveLastCommit(TKRVStream& copy, const std::function<bool()>& goesOn);
  void TruncateDatabaseFile();  // gives unused pages at its end back
  // Set this before connecting, for a session that only copies. It reads all that can be read of a damaged file, also
  // records from pages that seem to be another table's. It can connect while others have the file open, with
  // MultiUser or without. If it is exclusive, it opens the file even without the pages that only help to find or
  // share the others.
  bool GetIgnorePageOwner() const { return ignorePageOwner_; }
  void SetIgnorePageOwner(bool ignore) { ignorePageOwner_ = ignore; }

  TKRVDatabaseData* DatabaseData() const { return databaseData_; }

 private:
  void RequireTransaction() const;

  TKRVDatabaseData* databaseData_ = nullptr;
  bool ignorePageOwner_ = false;
};

}  // namespace krv
