// Which pages of a shared file results still read, though no lock of a table keeps them as they are: all processes
// show each other theirs, and leave those of others alone.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

#include "database_file.h"

namespace krv {

struct TKRVPageRun {
  int32_t first, count;

  // Neighbours that follow each other become one run.
  static std::vector<TKRVPageRun> Join(std::span<const int32_t> pages);
};

// Any thread may use it.
class TKRVLentPageLocks {
 public:
  explicit TKRVLentPageLocks(TKRVDatabaseFile& file) : file_(file) {}

  // All or none. False where others can't be told, or when that would take too many locks: the system looks at each of
  // them whenever anybody locks something in the file.
  bool Lock(std::span<const TKRVPageRun> runs);
  void Unlock(std::span<const TKRVPageRun> runs);

  // Those that any process has locked, this one included, in rising order.
  std::vector<int32_t> FindAmong(std::span<const int32_t> pages) const;

 private:
  bool IsLocked(int64_t page) const {
    return page >= 0 && page < std::ssize(isLocked_) && isLocked_[static_cast<size_t>(page)];
  }
  void Note(TKRVPageRun run, bool isLocked);

  TKRVDatabaseFile& file_;
  mutable std::mutex mutex_;    // of what follows
  std::vector<bool> isLocked_;  // by this process, by page number
  int ranges_ = 0;              // for the system, neighbouring runs are one
};

}  // namespace krv
