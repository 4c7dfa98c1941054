// Pages that were allocated beforehand. Allocating one takes the lock that all processes share, so a
// session that adds many finds some here. What is left of them goes back with the next commit or
// rollback.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "page_header.h"

namespace krv {

class TKRVDatabaseFreeSpaceManager;

// What the file has at the beginning of a page that is marked as used, until a transaction writes the
// page with its commit. When the transaction's process has ended, the page is free by that.
std::span<const std::byte, PageHeader::kSize> GetUncommittedMark();

// The same for a page of a value that a commit has given up while results still read it (lent_pages.h): the header
// that it had, changed so that the page is known by it, and free once nobody reads it.
struct GivenUpMark {
  static void Make(std::span<std::byte, PageHeader::kSize> header);
  static bool IsAt(const std::byte* header);
  // Whether that was done since the system's start.
  static bool IsRecentAt(const std::byte* header);
  // The change counter by which the page was known before.
  static int32_t ReadFormerCounter(const std::byte* header);
};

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
