// The locks on a table that only sessions of this process use: one in memory, or in a file of a single user.
//
// A thread never waits for itself: what it has locked through another session isn't in its way.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "table_locks.h"
#include "thread_number.h"
#include "waiting_line.h"

namespace krv {

// ChangedByOtherConnection
inline constexpr std::string_view kInTransactionForTooLong =
    "Another connection of this program has been in a transaction for too long: try again later";

class TKRVProcessLocks : public TKRVTableLocks {
 public:
  using TKRVTableLocks::TKRVTableLocks;

  TKRVLockAnswer LockTable(int32_t session, TKRVTableLockType type) override;
  void UnlockTable(int32_t session, TKRVTableLockType type, bool onlyIfHeld) override;
  TKRVLockAnswer LockRecord(int32_t session, TKRVRecordID record) override;
  void UnlockRecord(int32_t session, TKRVRecordID record) override;

  bool IsFree(int32_t session, TKRVTableLockType type) const override;
  bool IsRecordLocked(int32_t session, TKRVRecordID record) override;
  bool IsOnlyEditor(int32_t session) override;

  TKRVThreadWaits::Answer Await(int32_t session, TKRVTableLockType type, bool mayGiveUp) override;
  void EndWait(int32_t session) override;

  bool HasLocks(int32_t session) const override;
  void EndSession(int32_t session) override;

 protected:
  void Explain(int32_t session, TKRVTableLockType type) const override;

 private:
  struct Held {  // by one thread for a session
    int32_t session;
    int thread;
    uint8_t types = 0;  // those whose count isn't 0, as bits
    std::array<int32_t, kTableLockTypes> counts = {};
  };
  struct Record {
    int32_t session;
    int thread;
    TKRVRecordID id;
  };

  bool IsOthersTurn(int32_t session, TKRVTableLockType type) const;
  static bool IsInTheWay(const Held& held, int32_t session, TKRVTableLockType type);

  std::vector<Held> held_;
  std::vector<Record> records_;
  TKRVWaitingLine line_;  // of readers and writers
};

}  // namespace krv
