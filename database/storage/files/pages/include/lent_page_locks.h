// Which pages of a shared file results still read, though no lock of a table keeps them as they are: all processes
// show each other theirs, and leave those of others alone.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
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

  // All or none, and none twice. False where others can't be told.
  bool Lock(std::span<const TKRVPageRun> runs);
  void Unlock(std::span<const TKRVPageRun> runs);

  // Those that any process has locked, this one included, in rising order.
  std::vector<int32_t> FindAmong(std::span<const int32_t> pages) const;

 private:
  using Runs = std::map<int32_t, int32_t>;  // the end of each by its first page

  bool Add(TKRVPageRun run);
  void Remove(TKRVPageRun run);
  void SetGap(int32_t first, int32_t end, bool isThere);
  void SetGapsBeside(Runs::const_iterator run, bool isThere);
  void SetGapAround(Runs::const_iterator run, bool isThere);
  void CloseMoreGaps();
  bool IsLent(int32_t page) const;

  TKRVDatabaseFile& file_;
  mutable std::mutex mutex_;  // of what follows
  Runs runs_;                 // that this process has lent
  int32_t widestClosed_ = 0;  // of the gaps between them that are locked, too
  int openGaps_ = 0;
};

}  // namespace krv
