// The locks on a table that only sessions of this process use: one in memory, or in a file of a single user.
//
// A thread never waits for itself: locks that it has through another session don't exclude it.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string_view>
#include <vector>

#include "table_locks.h"

namespace krv {

// ChangedByOtherConnection
inline constexpr std::string_view kInTransactionForTooLong =
    "Another connection of this program has been in a transaction for too long: try again later";

class TKRVProcessLocks : public TKRVTableLocks {
 public:
  using TKRVTableLocks::TKRVTableLocks;

  TKRVLockAnswer LockTable(TKRVLockID session, TKRVTableLockType type) override;
  void UnlockTable(TKRVLockID session, TKRVTableLockType type, bool onlyIfHeld) override;
  TKRVCursorStatus BeginEdit(const TKRVBaseSession& session, TKRVRecordID record) override;
  void EndEdit(TKRVLockID session, TKRVRecordID record) override { UnlockRecord(session, record); }
  TKRVLockAnswer LockRecord(TKRVLockID session, TKRVRecordID record) override;
  void UnlockRecord(TKRVLockID session, TKRVRecordID record) override;

  bool IsFree(TKRVLockID session, TKRVTableLockType type) const override;
  std::vector<TKRVHolder> FindEditors(TKRVLockID session, TKRVRecordID record) override;
  bool IsOnlyEditor(TKRVLockID session) override;

  TKRVThreadWaits::Answer Await(TKRVLockID session, TKRVTableLockType type,
                                bool mayGiveUp) override;
  void EndWait(TKRVLockID session) override;

  bool HasLocks(TKRVLockID session) const override;
  void EndSession(TKRVLockID session) override;

 protected:
  void Explain(TKRVLockID session, TKRVTableLockType type) const override;

 private:
  using Clock = std::chrono::steady_clock;
  struct Held {  // by one thread for a session
    TKRVLockID session;
    int thread;
    Clock::time_point since;
    uint8_t types = 0;  // those whose count isn't 0, as bits
    std::array<int32_t, kTableLockTypes> counts = {};
  };
  struct Record {
    TKRVLockID session;
    int thread;
    TKRVRecordID id;
  };

  bool IsOthersTurn(TKRVLockID session, TKRVTableLockType type) const;
  void WakeWaiting(uint8_t types);
  bool IsWantedAlone(TKRVLockID session) const;
  static bool IsInTheWay(const Held& held, TKRVLockID session, TKRVTableLockType type);

  std::vector<Held> held_;
  std::vector<Record> records_;
};

}  // namespace krv
