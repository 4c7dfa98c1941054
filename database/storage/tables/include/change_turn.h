// The turn to change a database whose sessions all see each other's changes, committed or not: one of them has
// it at a time, from the beginning of its changes to their commit or rollback. Others wait in the database's line.
//
// All of it happens under the lock of the database.
#pragma once

#include <cstdint>
#include <vector>

#include "thread_waits.h"
#include "waiting_line.h"

namespace krv {

class TKRVChangeTurn {
 public:
  explicit TKRVChangeTurn(TKRVWaitingLine& line) : line_(line) {}

  // Elsewhere each session has changes of its own, and everyone's turn is always.
  void SetNeeded(bool isNeeded) { isNeeded_ = isNeeded; }

  enum class Use : uint8_t { Transaction, TableLock };
  // Whether nobody else has it. A thread that locks tables through several sessions has it with all of them, but
  // other sessions of its own may not come into its transaction.
  bool IsFree(TKRVLockID session) const;
  bool IsAnyFirst(TKRVLockID session) const;  // of those who have waited longer
  bool IsInTransactionBesides(TKRVLockID session) const;
  // Whether the session has the turn, or this thread through another session.
  bool IsOwn(TKRVLockID session) const;

  // Counted.
  void Take(TKRVLockID session, Use use);
  void Release(TKRVLockID session, Use use);
  void EndSession(TKRVLockID session);
  void NoteWork(TKRVLockID session);  // by this thread, if the session has it

  // Between the tries of a session that waits, and at the end.
  TKRVThreadWaits::Answer Await(TKRVLockID session);
  void EndWait(TKRVLockID session);

 private:
  struct Holder {
    TKRVLockID session;
    int firstThread, lastThread;
    int transactions = 0, tableLocks = 0;
  };
  Holder* Find(TKRVLockID session);

  bool isNeeded_ = false;
  std::vector<Holder> holders_;
  TKRVWaitingLine& line_;
};

}  // namespace krv
