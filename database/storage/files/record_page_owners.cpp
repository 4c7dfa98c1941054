/*
 * Groups the record pages of a file by the table that their headers name, in one pass over all
 * headers. IsOf judges a header by itself, while IsOfNone and PagesOf first call Read, which fills
 * the map again only when the last known commit is another one.
 */
#include "record_page_owners.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "disk_page_manager.h"
#include "system_files.h"

namespace krv {

namespace {

// The table that a record page names; nothing for a page that isn't one, or was freed.
std::optional<int32_t> TableOf(const std::byte* header) {
  if (PageHeader::ReadType(header) != PageType::Records ||
      PageHeader::ReadChangeCounter(header) == PageHeader::kFreed)
    return {};
  return PageHeader::ReadOwnerTable(header);
}

}  // namespace

bool TKRVRecordPageOwners::IsOf(int32_t tableID, const std::byte* header) const {
  return pages_.IsOldFormat() || TableOf(header) == tableID;
}

bool TKRVRecordPageOwners::IsOfNone(const std::byte* header) {
  const auto table = TableOf(header);
  if (!table) return false;
  Read();
  return !pagesOf_.contains(*table);
}

void TKRVRecordPageOwners::Read() {
  const int32_t commit = pages_.LastKnownCommit();
  if (readAt_ == commit) return;
  pagesOf_.clear();
  // Tables without pages get an entry, too, since IsOfNone takes a missing key to mean that the
  // table doesn't exist.
  for (const TKRVTableInfo& table : tables_.Tables()) pagesOf_[table.tableID];
  // In a shared file, the session that copies has locked the tables.
  std::optional<TKRVDiskPageManager::NoCommits> noCommits;
  if (!pages_.IsShared()) noCommits.emplace(pages_);
  std::vector<int32_t> all(static_cast<size_t>(std::max<int64_t>(pages_.PagesInFile(), 0)));
  std::iota(all.begin(), all.end(), 0);
  pages_.ForEachHeader(kSystemSession, all, [this](int32_t page, const std::byte* header) {
    const auto table = TableOf(header);
    const auto owner = table ? pagesOf_.find(*table) : pagesOf_.end();
    // Pages of a table that isn't in the list are left out here.
    if (owner != pagesOf_.end()) owner->second.push_back(page);
  });
  // Set last, so that the next call repeats a pass that ended with an exception.
  readAt_ = commit;
}

std::span<const int32_t> TKRVRecordPageOwners::PagesOf(int32_t tableID) {
  if (pages_.IsOldFormat()) return {};
  Read();
  const auto found = pagesOf_.find(tableID);
  return found == pagesOf_.end() ? std::span<const int32_t>() : found->second;
}

}  // namespace krv
