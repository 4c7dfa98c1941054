// Pages that were allocated beforehand. Allocating one takes the lock that all processes share, so a
// session that adds many finds some here. What is left of them goes back with the next commit or
// rollback.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace krv {

class TKRVDatabaseFreeSpaceManager;

class TKRVReservedPages {
 public:
  bool IsEmpty() const { return pages_.empty(); }
  std::span<const int32_t> Numbers() const { return pages_; }
  int32_t Take();

  // How many to allocate at once: the more, the more were taken since the last commit.
  size_t CountWanted() const;
  void Add(std::span<const int32_t> pages);  // to be taken in this order

  void GiveBack(TKRVDatabaseFreeSpaceManager& freeSpace);  // under the database lock
  void Forget();                                           // they stay marked as used

 private:
  std::vector<int32_t> pages_;  // the next one last
  size_t taken_ = 0;            // since the last commit
};

}  // namespace krv
