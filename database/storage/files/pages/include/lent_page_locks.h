// Locks on the pages of a shared file that query results still read (lent_pages.h), when no table lock protects these
// any more. With them, each process shows the others which pages it has lent, so that they don't reuse them.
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

  // Joins neighbouring pages that follow each other into one run.
  static std::vector<TKRVPageRun> Join(std::span<const int32_t> pages);
};

// Any thread may use it.
class TKRVLentPageLocks {
 public:
  explicit TKRVLentPageLocks(TKRVDatabaseFile& file) : file_(file) {}

  // Locks all runs, or none and returns false: where this object has locked one of their pages
  // already, or the file system has no locks.
  bool Lock(std::span<const TKRVPageRun> runs);
  void Unlock(std::span<const TKRVPageRun> runs);

  // The ones among `pages` that any process has locked, this one included, in rising order.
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
