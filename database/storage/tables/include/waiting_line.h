// Sessions that wait for what others take again and again: to read a table, to write it, or to change the
// database. Whoever ends such work could always begin anew before the others look, as they do every few
// milliseconds. So a newcomer lets those go first who have waited for a while.
//
// Asking changes nothing. A session is in the line once it has said so between two of its tries.
#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

namespace krv {

class TKRVWaitingLine {
 public:
  enum class Purpose : uint8_t { Read, Write, Change };

  void Join(int32_t session, Purpose purpose);  // again with each try
  void Leave(int32_t session);                  // if it is there

  bool AreOthersFirst(int32_t session, Purpose purpose) const {
    return !waiting_.empty() && FindFirst(session, purpose);
  }

 private:
  using Clock = std::chrono::steady_clock;
  struct Waiting {
    int32_t session;
    Purpose purpose;
    Clock::time_point since, seen;
  };

  static bool IsFirst(const Waiting& other, Purpose newcomer, Clock::time_point now);
  bool FindFirst(int32_t session, Purpose purpose) const;

  std::vector<Waiting> waiting_;
};

}  // namespace krv
