// The locks that the sessions of this process have on one table. Files of a single user and tables
// in memory need no others; where other processes use the file too, files/table_locks.h has them.
//
// A thread never waits for itself: what it has locked through another session isn't in its way.
//
// Sessions are named by their LockID. Callers hold the lock of the database.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string_view>
#include <vector>

#include "record_buffer.h"
#include "table_lock_type.h"
#include "thread_number.h"

namespace krv {

// ChangedByOtherConnection
inline constexpr std::string_view kInTransactionForTooLong =
    "Another connection of this program has been in a transaction for too long: try again later";

class TKRVSessionLocks {
 public:
  // Whether nobody else has a lock that excludes this one.
  bool IsFree(int32_t session, TKRVTableLockType type) const {
    for (const Held& held : held_)
      if (held.session != session &&
          (held.types & kExcludedLocks[static_cast<size_t>(type)]) != 0 &&
          held.thread != ThisThread())
        return false;
    return true;
  }

  // A session may take a lock again and then releases it as often.
  void Add(int32_t session, TKRVTableLockType type);
  bool Remove(int32_t session, TKRVTableLockType type);  // false when it has none
  void RemoveAll(int32_t session);                       // as it ends
  bool HasAny(int32_t session) const;                    // besides those of an open table
  // Whether another thread is changing the table through another session.
  bool IsWrittenBesides(int32_t session) const;

  // Who waits to read or to write, told again with each try. Those who come later to do the opposite let it
  // go first: writers after a moment, readers at once, but by turns of a second, as a writer may wait for
  // something else that they have.
  void Await(int32_t session, TKRVTableLockType type);
  void EndWait(int32_t session);
  bool IsAwaited(int32_t session, TKRVTableLockType type) const {  // by others, whose turn it is
    return !waiting_.empty() && MustYield(session, type);
  }

  // Records in edit.
  void AddRecord(int32_t session, TKRVRecordID record);
  void RemoveRecord(int32_t session, TKRVRecordID record);          // if it is there
  bool IsRecordLocked(int32_t session, TKRVRecordID record) const;  // by another thread
  bool HasEditorBesides(int32_t session) const;

 private:
  struct Held {
    int32_t session;
    int thread;         // the last that took a lock
    uint8_t types = 0;  // those whose count isn't 0, as bits
    std::array<int32_t, kTableLockTypes> counts = {};
  };
  struct Record {
    int32_t session;
    int thread;
    TKRVRecordID id;
  };
  struct Waiting {
    int32_t session;
    TKRVTableLockType type;
    std::chrono::steady_clock::time_point since, seen;
  };

  bool MustYield(int32_t session, TKRVTableLockType type) const;

  std::vector<Held> held_;
  std::vector<Record> records_;
  std::vector<Waiting> waiting_;
};

}  // namespace krv
