// Wakes threads of other processes when a lock of the file is released. They sleep between their tries, and would
// notice that late, often when somebody else has the lock.
//
// All processes map the beginning of the file into memory, where each lock has a word as its futex. A notice doesn't
// change that word: it only tells the kernel which sleepers are meant. When a notice is missed, or an older program
// sends none, the sleep soon ends by itself.
#pragma once

#include <chrono>
#include <cstdint>
#include <span>

#include "database_file.h"

namespace krv {

// Used under the lock of the database.
class TKRVReleaseNotices {
 public:
  // `mapped` is a part of the file's beginning, or empty where it can't be mapped.
  TKRVReleaseNotices(TKRVDatabaseFile& file, std::span<const std::byte> mapped);

  // `lock` is any number that tells the locks of a file apart.
  void Expect(int64_t lock) const;  // a notice ends the next nap of this thread
  void Send(int64_t lock);          // wakes one thread that expects it

 private:
  const uint32_t* WordOf(int64_t lock) const;

  TKRVDatabaseFile& file_;
  const uint32_t* const words_;
  bool hasOthers_ = false;
  std::chrono::steady_clock::time_point lookedAt_ = {};  // for others who have the file open
};

}  // namespace krv
