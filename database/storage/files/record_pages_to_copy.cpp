#include "record_pages_to_copy.h"

#include <algorithm>
#include <array>

#include "krv_exception.h"

namespace krv {

// Whether the page may hold records of the table. Unreadable pages count, too, so that copying them
// reports the damage.
bool TKRVRecordPagesToCopy::MayHoldRecords(int32_t pageNo) const {
  std::array<std::byte, PageHeader::kSize> header;
  try {
    pages_.ReadPagePart(pageNo, 0, header);
  } catch (const EKRVException&) {
    return true;
  }
  return PageHeader::ReadType(header.data()) == PageType::Records
             ? owners_.IsOf(tableID_, header.data()) || owners_.IsOfNone(header.data())
             : PageHeader::ReadChangeCounter(header.data()) != PageHeader::kFreed;
}

// Whether the list agrees with the number of records and with the pages themselves. If not, found_ has what could be
// read of it.
bool TKRVRecordPagesToCopy::ReadList(TKRVSessionID session, int64_t recordCount) {
  found_.clear();
  int64_t records = 0;
  bool isRight = true;
  try {
    list_.ForEachPage(session, [&](TKRVBTreePageIndex::Entry entry) {
      isRight &= found_.empty() || entry.PageNo > found_.back();
      found_.push_back(entry.PageNo);
      records += static_cast<int64_t>(entry.Used);
    });
    if (!isRight || records != recordCount) return false;
    list_.CheckIntegrity(session);
    pages_.ForEachHeader(session, found_, [&](int32_t, const std::byte* header) {
      isRight &= owners_.IsOf(tableID_, header);
    });
    return isRight;
  } catch (const EKRVException&) {
    return false;
  }
}

// If the list is damaged, these are all pages whose headers name this table, and those in the list that don't belong to
// another one.
void TKRVRecordPagesToCopy::Find(TKRVSessionID session, int64_t recordCount) {
  if (ReadList(session, recordCount)) return;
  std::erase_if(found_, [this](int32_t page) { return !MayHoldRecords(page); });
  const std::span<const int32_t> own = owners_.PagesOf(tableID_);
  found_.insert(found_.end(), own.begin(), own.end());
  std::ranges::sort(found_);
  found_.erase(std::unique(found_.begin(), found_.end()), found_.end());
}

bool TKRVRecordPagesToCopy::Has(int32_t pageNo) const {
  return std::ranges::binary_search(found_, pageNo);
}

std::optional<int32_t> TKRVRecordPagesToCopy::GetNext(int32_t pageNo) const {
  const auto next = std::ranges::upper_bound(found_, pageNo);
  return next == found_.end() ? std::nullopt : std::optional(*next);
}

}  // namespace krv
