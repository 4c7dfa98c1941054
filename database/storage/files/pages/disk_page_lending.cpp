// Pages that results read without a copy (lent_pages.h), and those among them that commits have given up (page_uses.cpp).

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>
#include <vector>

#include "disk_page_manager.h"
#include "header_use.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"

namespace krv {
TKRVLentPages* TKRVDiskPageManager::Lender(TKRVSessionID session, int32_t firstPage) {
  if (commit_.IsKnownDamaged() || oldContent_.IsNeeded()) return nullptr;
  if (soleWriter_)
    return HasToFinish(kOnlySession) || HasToFinish(kSystemSession) ? nullptr : &lentPages_;
  return IsChangedBy(session, firstPage) ? nullptr : &lentPages_;
}

// Frees pages that commits gave up and nobody reads any more, but never very many: others can't commit meanwhile. True
// when there may be more.
bool TKRVDiskPageManager::FreeGivenUpPages() {
  constexpr size_t kMost = 8192;
  if (readOnly_) return false;
  HeaderUse use(*this, errors::HeaderLocked);
  // A commit that isn't finished may be taken back.
  if (header_.commitState != DatabaseHeader::Consistent) return false;
  std::vector<int32_t> pages = freeSpace_.FindPages(PageUse::GivenUp);
  const std::vector<int32_t> lent = lentPageLocks_.FindAmong(pages);
  std::erase_if(pages, [&](int32_t pageNo) { return std::ranges::binary_search(lent, pageNo); });
  pages.resize(std::min(pages.size(), kMost));
  if (pages.empty()) return false;
  const bool mayBeMore = pages.size() == kMost;
  // After a loss of power, the list may be older than what was stored in a page since: that stays.
  std::erase_if(pages, [&](int32_t pageNo) {
    if (freeSpace_.IsPageUsed(pageNo) && PageHeader::IsGivenUp(stored_.ReadHeader(pageNo).data()))
      return false;
    freeSpace_.SetUse(pageNo, PageUse::Lasting);
    return true;
  });
  // The list says "taken" until the maps have the pages as free. So if another process takes one before the list is
  // updated, it is listed correctly.
  for (const int32_t pageNo : pages) {
    WriteFreed(pageNo);
    freeSpace_.SetUse(pageNo, PageUse::Taken);
  }
  freeSpace_.WriteLists();
  for (const int32_t pageNo : pages) freeSpace_.FreePage(pageNo);
  use.Finish();
  return mayBeMore;
}

// Finds the lent pages that the commit of a session gives up. Nobody can lend more of them now: the tables are locked.
// When a commit is tried again, some are given up already, so those found before are kept.
void TKRVDiskPageManager::NoteLentPages(TKRVSessionID session) {
  if (exclusive_) return;
  if (!commit_.IsAnyPending()) lentRemoved_.clear();
  std::vector<int32_t> found = lentPageLocks_.FindAmong(GetPendingCommit(session).removed);
  // Pages of other kinds are locked only because they lie between those of values. Others must see at once that they
  // are gone, with their records.
  std::erase_if(found, [this](int32_t pageNo) {
    return PageHeader::ReadType(stored_.ReadHeader(pageNo).data()) != PageType::Blobs;
  });
  std::vector<int32_t> all;
  std::ranges::set_union(lentRemoved_, found, std::back_inserter(all));
  lentRemoved_ = std::move(all);
  for (const int32_t pageNo : lentRemoved_) freeSpace_.MakeList(pageNo);
}

}  // namespace krv
