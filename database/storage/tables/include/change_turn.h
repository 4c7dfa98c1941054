// The turn to change a database whose sessions all see each other's changes, committed or not: one of them has
// it at a time, from the beginning of its changes to their commit or rollback. Others wait in a line.
//
// All of it happens under the lock of the database. Sessions are named by their LockID.
#pragma once

#include <cstdint>
#include <vector>

#include "thread_waits.h"
#include "waiting_line.h"

namespace krv {

class TKRVChangeTurn {
 public:
  // Elsewhere each session has changes of its own, and everyone's turn is always.
  void SetNeeded(bool isNeeded) { isNeeded_ = isNeeded; }

  enum class Use : uint8_t { Transaction, TableLock };
  // Whether nobody else has it. A thread that locks tables through several sessions has it with all of them, but
  // other sessions of its own may not come into its transaction.
  bool IsFree(int32_t session) const;
  bool IsAnyFirst(int32_t session) const;  // of those who have waited longer
  bool IsInTransactionBesides(int32_t session) const;

  // Counted.
  void Take(int32_t session, Use use);
  void Release(int32_t session, Use use);
  void EndSession(int32_t session);
  void NoteWork(int32_t session);  // by this thread, if the session has it

  // Between the tries of a session that waits, and at the end.
  TKRVThreadWaits::Answer Await(int32_t session);
  void EndWait(int32_t session);

 private:
  struct Holder {
    int32_t session;
    int firstThread, lastThread;
    int transactions = 0, tableLocks = 0;
  };
  Holder* Find(int32_t session);

  bool isNeeded_ = false;
  std::vector<Holder> holders_;
  TKRVWaitingLine line_;
};

}  // namespace krv
