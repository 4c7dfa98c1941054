#include "record_page_owners.h"

#include <array>
#include <optional>

#include "disk_page_manager.h"
#include "krv_exception.h"
#include "system_files.h"

namespace krv {

void TKRVRecordPageOwners::Read() {
  if (isRead_) return;
  for (const TKRVTableInfo& table : tables_.Tables()) pagesOf_[table.tableID];
  // Among several users, whoever copies has locked the tables.
  std::optional<TKRVDiskPageManager::NoCommits> noCommits;
  if (!pages_.IsMultiUser()) noCommits.emplace(pages_);
  const int64_t end = pages_.PagesInFile();
  for (int32_t page = 0; page < end; ++page) {
    std::array<std::byte, PageHeader::kSize> header;
    try {
      pages_.ReadPagePart(page, 0, header);
    } catch (const EKRVException&) {
      continue;  // a bad place of the disk
    }
    if (PageHeader::ReadType(header.data()) != PageType::Records ||
        PageHeader::ReadChangeCounter(header.data()) == PageHeader::kFreed)
      continue;
    const auto owner = pagesOf_.find(PageHeader::ReadOwnerTable(header.data()));
    if (owner != pagesOf_.end()) owner->second.push_back(page);
  }
  isRead_ = true;
}

std::span<const int32_t> TKRVRecordPageOwners::PagesOf(int32_t tableID) {
  Read();
  const auto found = pagesOf_.find(tableID);
  return found == pagesOf_.end() ? std::span<const int32_t>() : found->second;
}

bool TKRVRecordPageOwners::HasTable(int32_t tableID) {
  Read();
  return pagesOf_.contains(tableID);
}

void TKRVRecordPageOwners::Forget() {
  pagesOf_.clear();
  isRead_ = false;
}

}  // namespace krv
