// Pages that are used for a while only: a transaction has taken them and has yet to commit, or a commit has given them
// up while results still read them (lent_pages.h). The file lists them, so that after a killed program or a restart
// they are found without a look at all pages.
//
// A list page is one of type PageUses. Its data has two bits for each of 4D pages, where D is the number of its bytes:
// 1 = taken, 2 = given up, 0 = none of both. The list pages are linked:
//
//   free-space map 0   30  4  the first list page, or 0
//   list page          10  4  the next one, or 0
//                      14  4  CRC32 of the data, begun with n. A list page that was damaged, or never reached the
//                             disk, is none
//                      22  4  n, where it describes the 4D pages that begin with n * 4D
//
// A program may be killed, or the power go, between any two writes. So:
// - A page is on the list before its map calls it used, and until its map calls it free. One that is free may be on the
//   list, too: for a moment only as "taken", and whoever takes it puts it there anyway.
// - A commit takes its new pages off the list, and puts those there that it gives up. It can be taken back with all of
//   that (commit_journal.h).
// - After a loss of power, or beside an older version, which doesn't know the list, a page that counts as taken may
//   belong to a table. Its header says so, and it stays: FreeLostPages.
// - After a loss of power, the list may be older than what was stored in a page that counts as given up. So the header of
//   the page says that it was given up, too, until something is stored there. Without that, the page stays.
// - The disk may also have both, but not the deletion of the value. As after any commit that wasn't flushed, such a value
//   can be read until its room is used anew.
// - What is lost with the list itself is room, never data.

#include <algorithm>

#include "crc32.h"
#include "disk_page_manager.h"
#include "free_space.h"
#include "little_endian.h"
#include "native_errors.h"

namespace krv {
namespace {

constexpr size_t kFirstList = 30, kCrc = 14;  // in page headers

uint32_t CrcOf(const std::byte* page, size_t size) {
  return CRC32(static_cast<uint32_t>(PageHeader::ReadOwnerTable(page)),
               {page + PageHeader::kSize, size});
}

}  // namespace

bool TKRVDatabaseFreeSpaceManager::NamesList(const std::byte* firstPage) {
  return krv::Load<int32_t>(firstPage + kFirstList) > 0;
}

// Reads the next list page. Null behind the last one.
TKRVDatabaseFreeSpaceManager::Map* TKRVDatabaseFreeSpaceManager::LoadNextList() {
  if (header_.lastUsedPage < 0) return nullptr;
  const int32_t pageNo =
      lists_.empty() ? krv::Load<int32_t>(
                           FreeSpaceMapOf(0, errors::FreeSpaceMapDamaged).page.Buffer + kFirstList)
                     : PageHeader::ReadNextPage(lists_.back().page.Buffer);
  const auto isKnown = [=](const Map& list) { return list.page.PageNo == pageNo; };
  // After a loss of power, the links may form a cycle. FreeEmptyLists ends there, as it has freed that page.
  if (pageNo <= 0 || !IsPageUsed(pageNo) || std::ranges::any_of(lists_, isKnown)) return nullptr;
  Map list;
  list.page.PageNo = pageNo;
  manager_.ReadMapPage(list.page);
  const std::byte* const header = list.page.Buffer;
  if (PageHeader::ReadType(header) != PageType::PageUses ||
      krv::Load<uint32_t>(header + kCrc) != CrcOf(header, manager_.PageDataSize()))
    return nullptr;
  return &lists_.emplace_back(std::move(list));
}

// The list page that describes this page, or null.
TKRVDatabaseFreeSpaceManager::Map* TKRVDatabaseFreeSpaceManager::FindList(int32_t pageNo) {
  const auto describesIt = [=, this](const Map& list) {
    return PageHeader::ReadOwnerTable(list.page.Buffer) == pageNo / pagesPerList_;
  };
  const auto known = std::ranges::find_if(lists_, describesIt);
  if (known != lists_.end()) return &*known;
  Map* list = LoadNextList();
  while (list && !describesIt(*list)) list = LoadNextList();
  return list;
}

// Whether the list page is empty, and is so in the file: after a loss of power, it may come back as it was last written.
bool TKRVDatabaseFreeSpaceManager::IsUnused(const Map& list) const {
  return !list.changed && std::ranges::all_of(std::span(list.Data(), manager_.PageDataSize()),
                                              [](std::byte byte) { return byte == std::byte{0}; });
}

// All lists are read with each use of the file's header, so there should be few: an empty one is made to describe these
// pages. On a full disk, no new list page is made: whatever needs no new page must still be possible.
void TKRVDatabaseFreeSpaceManager::MakeList(int32_t pageNo) {
  Map* known = FindList(pageNo);
  if (!known) {
    const auto unused =
        std::ranges::find_if(lists_, [&](const Map& list) { return IsUnused(list); });
    if (unused != lists_.end()) known = &*unused;
  }
  if (known) {
    PageHeader::WriteOwnerTable(known->page.Buffer, static_cast<int32_t>(pageNo / pagesPerList_));
    known->changed = true;  // now it is no longer unused
    return;
  }
  Map list;
  try {
    list.page.PageNo = AllocatePage();
  } catch (const EKRVDiskFull&) {
    return;
  }
  SetUse(list.page.PageNo, Use::Lasting);  // a program that was killed may have left it as "taken"
  manager_.InitPage(list.page, PageType::PageUses);
  list.changed = true;
  Map& map = FreeSpaceMapOf(0, errors::FreeSpaceMapDamaged);
  PageHeader::WriteNextPage(list.page.Buffer, krv::Load<int32_t>(map.page.Buffer + kFirstList));
  PageHeader::WriteOwnerTable(list.page.Buffer, static_cast<int32_t>(pageNo / pagesPerList_));
  Store(map.page.Buffer + kFirstList, list.page.PageNo);
  map.changed = true;
  lists_.insert(lists_.begin(), std::move(list));
}

void TKRVDatabaseFreeSpaceManager::SetUse(int32_t pageNo, Use use) {
  if (Map* const list = FindList(pageNo))
    list->Set(pageNo % pagesPerList_ * 2, 2, static_cast<unsigned>(use));
}

std::vector<int32_t> TKRVDatabaseFreeSpaceManager::FindPages(Use use) {
  while (LoadNextList()) {
  }
  std::vector<int32_t> pages;
  for (const Map& list : lists_) {
    const int64_t first = PageHeader::ReadOwnerTable(list.page.Buffer) * pagesPerList_;
    for (int64_t i = 0; i < pagesPerList_; ++i) {
      const auto four = std::to_integer<unsigned>(list.Data()[i / 4]);
      if (four == 0)
        i |= 3;
      else if ((four >> i % 4 * 2 & 3) == static_cast<unsigned>(use))
        pages.push_back(static_cast<int32_t>(first + i));
    }
  }
  return pages;
}

void TKRVDatabaseFreeSpaceManager::WriteLists() {
  for (Map& list : lists_) {
    if (!list.changed) continue;
    Store(list.page.Buffer + kCrc, CrcOf(list.page.Buffer, manager_.PageDataSize()));
    manager_.WriteMapPage(list.page);
    list.changed = false;
  }
}

void TKRVDatabaseFreeSpaceManager::FreeEmptyLists() {
  while (!lists_.empty() || LoadNextList()) {
    const Map& first = lists_.front();
    if (!IsUnused(first)) return;
    const int32_t pageNo = first.page.PageNo;
    Map& map = FreeSpaceMapOf(0, errors::FreeSpaceMapDamaged);
    Store(map.page.Buffer + kFirstList, PageHeader::ReadNextPage(first.page.Buffer));
    map.changed = true;
    lists_.erase(lists_.begin());
    FreePage(pageNo);
  }
}

}  // namespace krv
