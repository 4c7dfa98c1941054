/*
 * Hands out pointers to the stored buffers themselves; a removed page leaves its buffer behind, to
 * be zeroed for the next page that takes its number.
 */
#include "memory_page_manager.h"

#include <cstring>

#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

void TKRVMemoryPageManager::InternalAddPage(TKRVPage& page) {
  while (lowestFree_ < pages_.size() && pages_[lowestFree_].used) ++lowestFree_;
  if (lowestFree_ == pages_.size()) pages_.emplace_back();
  StoredPage& stored = pages_[lowestFree_];
  if (stored.bytes)
    std::memset(stored.bytes.get(), 0, kPageSize);
  else
    stored.bytes = AllocBytes(kPageSize);
  // Set only after the allocation: if that throws, the entry stays free for the next call.
  stored.used = true;
  page.PageNo = static_cast<int32_t>(lowestFree_);
  page.Buffer = stored.bytes.get();
  ++pageCount_;
}

void TKRVMemoryPageManager::InternalRemovePage(int32_t pageNo) {
  if (!IsUsed(pageNo))
    throw EKRVException(errors::MemoryPageInUse, "Not released page is allocated");
  pages_[pageNo].used = false;
  // With only pages 0 to 2 stored, all used, freeing 1 makes the next add take 1 and the one after
  // append 3.
  lowestFree_ = std::min(lowestFree_, static_cast<size_t>(pageNo));
  --pageCount_;
}

void TKRVMemoryPageManager::InternalReadPage(TKRVPage& page) {
  if (!IsUsed(page.PageNo))
    throw EKRVException(errors::MemoryPagesLeft, "Not released page is allocated");
  page.Buffer = pages_[page.PageNo].bytes.get();
}

}  // namespace krv
