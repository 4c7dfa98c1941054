// The turn to change a database: an exclusive lock, from the beginning of a session's changes to their commit or
// rollback. It is needed where all sessions see each other's changes, committed or not. Other sessions wait in the
// database's queue (waiting_line.h).
//
// Callers hold the lock of the database.
#pragma once

#include <cstdint>
#include <vector>

#include "thread_waits.h"
#include "waiting_line.h"

namespace krv {

class TKRVChangeTurn {
 public:
  explicit TKRVChangeTurn(TKRVWaitingLine& line) : line_(line) {}

  // Where each session has changes of its own, no turn is needed: Take does nothing then, and IsFree is true.
  void SetNeeded(bool isNeeded) { isNeeded_ = isNeeded; }

  enum class Use : uint8_t { Transaction, TableLock };
  // Whether the session can take the turn. A thread that locks tables through several sessions has the turn with all
  // of them, but its other sessions can't come into its transaction.
  bool IsFree(TKRVLockID session) const;
  bool IsAnyFirst(TKRVLockID session) const;  // a session that has waited longer goes first
  bool IsInTransactionBesides(TKRVLockID session) const;
  // Whether the session has the turn, or this thread through another session.
  bool IsOwn(TKRVLockID session) const;

  // Take and Release are counted for each use.
  void Take(TKRVLockID session, Use use);
  void Release(TKRVLockID session, Use use);
  void EndSession(TKRVLockID session);
  void NoteWork(TKRVLockID session);  // by this thread, if the session has it

  // For a waiting session: call Await after each failed try, and EndWait at the end.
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
