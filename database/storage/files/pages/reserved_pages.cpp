/*
 * Hands out page numbers from a stock that others fill; the more were taken since the last
 * GiveBack or Forget, the more it asks for.
 */
#include "reserved_pages.h"

#include <algorithm>

#include "free_space.h"

namespace krv {

int32_t TKRVReservedPages::Take() {
  const int32_t page = pages_.back();
  pages_.pop_back();
  ++taken_;
  return page;
}

size_t TKRVReservedPages::CountWanted() const {
  constexpr size_t kMost = 64;
  return std::clamp<size_t>(taken_ / 2, 1, kMost);
}

void TKRVReservedPages::Add(std::span<const int32_t> pages) {
  // Take works from the back: {9} with 10 and 11 added becomes {11, 10, 9}.
  pages_.insert(pages_.begin(), pages.rbegin(), pages.rend());
}

void TKRVReservedPages::GiveBack(TKRVDatabaseFreeSpaceManager& freeSpace) {
  taken_ = 0;
  std::ranges::reverse(pages_);
  for (; !pages_.empty(); pages_.pop_back()) freeSpace.FreePage(pages_.back());
}

void TKRVReservedPages::Forget() {
  taken_ = 0;
  pages_.clear();
}

}  // namespace krv
