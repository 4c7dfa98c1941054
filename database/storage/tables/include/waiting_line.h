// Sessions that wait for what others take again and again: to read a table, to write it, or to change the
// database. Whoever ends such work could always begin anew before the others look, as they do every few
// milliseconds. So a newcomer lets those go first who have waited for a while.
//
// Asking changes nothing. A session is in the line once it has said so between two of its tries.
#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "session_ids.h"

namespace krv {

class TKRVWaitingLine {
 public:
  enum class Purpose : uint8_t { Read, Write, Change };

  void Join(TKRVLockID session, Purpose purpose);  // again with each try
  void Leave(TKRVLockID session);                  // if it is there

  bool AreOthersFirst(TKRVLockID session, Purpose purpose) const {
    return !waiting_.empty() && FindFirst(session, purpose);
  }

 private:
  using Clock = std::chrono::steady_clock;
  struct Waiting {
    TKRVLockID session;
    Purpose purpose;
    Clock::time_point since, seen;
  };

  static bool IsFirst(const Waiting& other, Purpose newcomer, Clock::time_point now);
  bool FindFirst(TKRVLockID session, Purpose purpose) const;

  std::vector<Waiting> waiting_;
};

}  // namespace krv
