// Two kinds of maps lie among the pages that they describe. With D bytes of data in a page and E
// pages in an extent:
//
//   free-space map k   page k * 8D; bit i of its data tells about page k * 8D + i: 1 = used
//   extent map k       page k * 4D * E, or the one behind it where a free-space map stands;
//                      two bits for each of 4D extents: 3 = all pages used, 1 = some free, 0 = not
//                      looked yet
//
// A search reads an extent map for an extent with free pages, then takes the first free page of the
// free-space map that covers it. Bits of pages behind the last used one mean nothing: a process may
// have ended between writing a map and the header.

#include "free_space.h"

#include <algorithm>
#include <bit>

#include "database_header.h"
#include "disk_page_manager.h"
#include "file_end.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"

namespace krv {

namespace {

// The position of the first byte that isn't 0xFF, or `size`.
size_t SkipFull(const std::byte* data, size_t size) {
  size_t at = 0;
  while (at + 8 <= size && Load<uint64_t>(data + at) == ~uint64_t{0}) at += 8;
  while (at < size && data[at] == std::byte{0xFF}) ++at;
  return at;
}

}  // namespace

TKRVDatabaseFreeSpaceManager::TKRVDatabaseFreeSpaceManager(TKRVDiskPageManager& manager,
                                                           TKRVFileEnd& end, DatabaseHeader& header)
    : manager_(manager),
      end_(end),
      header_(header),
      pagesPerExtent_(header.pagesPerExtent),
      pagesPerMap_(static_cast<int64_t>(manager.PageDataSize()) * 8),
      extentsPerMap_(static_cast<int64_t>(manager.PageDataSize()) * 4),
      pagesPerExtentMap_(extentsPerMap_ * pagesPerExtent_),
      pagesPerList_(static_cast<int64_t>(manager.PageDataSize()) * 4) {}

// The maps

bool TKRVDatabaseFreeSpaceManager::Map::IsSet(int64_t bit) const {
  return (Data()[bit / 8] >> (bit % 8) & std::byte{1}) != std::byte{0};
}

void TKRVDatabaseFreeSpaceManager::Map::Set(int64_t bit, size_t width, unsigned value) {
  std::byte& byte = Data()[bit / 8];
  const std::byte mask = std::byte((1u << width) - 1) << (bit % 8);
  const std::byte wanted = (byte & ~mask) | std::byte(value) << (bit % 8);
  changed |= byte != wanted;
  byte = wanted;
}

int64_t TKRVDatabaseFreeSpaceManager::ExtentMapPage(int64_t index) const {
  const int64_t page = index * pagesPerExtentMap_;
  return page % pagesPerMap_ == 0 ? page + 1 : page;
}

bool TKRVDatabaseFreeSpaceManager::IsFreeSpacePage(int32_t pageNo) const {
  return pageNo % pagesPerMap_ == 0 || pageNo == ExtentMapPage(pageNo / pagesPerExtentMap_);
}

void TKRVDatabaseFreeSpaceManager::CheckNotFreeSpacePage(int32_t pageNo) const {
  if (IsFreeSpacePage(pageNo))
    throw EKRVException::CreateFmt(errors::MapPageDeleted,
                                   "Cannot delete PFS or EAM page. PageNo=%d", pageNo);
}

TKRVDatabaseFreeSpaceManager::Map& TKRVDatabaseFreeSpaceManager::Load(int64_t pageNo, PageType type,
                                                                      int32_t errorCode) {
  if (const auto known = maps_.find(pageNo); known != maps_.end()) return known->second;
  Map map;
  map.page.PageNo = static_cast<int32_t>(pageNo);
  manager_.ReadMapPage(map.page);
  CheckPageType(PageHeader::ReadType(map.page.Buffer), type, errorCode);
  return maps_.emplace(pageNo, std::move(map)).first->second;
}

void TKRVDatabaseFreeSpaceManager::CreateMap(int64_t pageNo, PageType type) {
  Map map;
  map.page.PageNo = static_cast<int32_t>(pageNo);
  manager_.InitPage(map.page, type);
  map.Data()[0] = std::byte{1};  // the map itself is used; or: its first extent has free pages
  map.changed = true;
  maps_.insert_or_assign(pageNo, std::move(map));
}

TKRVDatabaseFreeSpaceManager::Map& TKRVDatabaseFreeSpaceManager::FreeSpaceMapOf(int64_t pageNo,
                                                                                int32_t errorCode) {
  return Load(pageNo / pagesPerMap_ * pagesPerMap_, PageType::FreeSpaceMap, errorCode);
}

TKRVDatabaseFreeSpaceManager::Map& TKRVDatabaseFreeSpaceManager::ExtentMapOf(int64_t pageNo,
                                                                             int32_t errorCode) {
  return Load(ExtentMapPage(pageNo / pagesPerExtentMap_), PageType::ExtentMap, errorCode);
}

// Maps behind the last used page went with the end of the file, and are made anew when it grows.
bool TKRVDatabaseFreeSpaceManager::IsInFile(int64_t map) const {
  return map <= header_.lastUsedPage;
}

std::vector<int32_t> TKRVDatabaseFreeSpaceManager::ListMaps(std::span<const int32_t> pages) {
  std::vector<int32_t> maps;
  const auto add = [&](int64_t page) {
    if (IsInFile(page) && std::ranges::find(maps, page) == maps.end())
      maps.push_back(static_cast<int32_t>(page));
  };
  for (const auto& [pageNo, map] : maps_)
    if (map.changed) add(pageNo);
  for (const Map& list : lists_)
    if (list.changed) add(list.page.PageNo);
  for (const int32_t page : pages) {
    add(page / pagesPerMap_ * pagesPerMap_);
    add(ExtentMapPage(page / pagesPerExtentMap_));
    if (const Map* const list = FindList(page)) add(list->page.PageNo);
  }
  return maps;
}

void TKRVDatabaseFreeSpaceManager::WriteMaps(int64_t behind) {
  for (auto& [pageNo, map] : maps_)
    if (map.changed && pageNo > behind && IsInFile(pageNo)) {
      manager_.WriteMapPage(map.page);
      map.changed = false;
    }
  if (behind < 0) WriteLists();
}

// Taking pages

int32_t TKRVDatabaseFreeSpaceManager::AllocatePage() {
  end_.RequireLastPage();
  for (;;) {
    int64_t page = FindFreePage();
    if (page < 0) page = AllocateNewPages();
    // If maps or header are damaged, the page may be in use, or be a map itself. Then it is left alone,
    // and counts as used from now on.
    if (!IsFreeSpacePage(static_cast<int32_t>(page)) && !end_.SaysItIsInUse(page))
      return static_cast<int32_t>(page);
  }
}

int64_t TKRVDatabaseFreeSpaceManager::GrowCount() const {
  return header_.pageCount == 0 ? 6 : std::max(header_.pageCount / int64_t{10}, pagesPerExtent_);
}

// On a nearly full disk, the file grows by less, and only where that leaves room for the journals of later commits:
// without one, a commit that is interrupted can't be taken back.
void TKRVDatabaseFreeSpaceManager::Grow() {
  constexpr int64_t kForJournals = 1024;
  const int64_t usual = GrowCount();
  for (int64_t pages = usual;; pages /= 2) {
    try {
      return end_.Extend(pages, pages < usual ? kForJournals : 0);
    } catch (const EKRVDiskFull&) {
      if (pages <= kForJournals) throw;
    }
  }
}

// Searches from the front, so that the end becomes free in the long run and can be cut off.
int64_t TKRVDatabaseFreeSpaceManager::FindFreePage() {
  if (header_.lastUsedPage < 0) return -1;
  const int64_t last = header_.lastUsedPage / pagesPerExtentMap_;
  int64_t found = -1;
  for (int64_t index = 0; index <= last && found < 0; ++index)
    if (!IsKnownFull(index) && (found = SearchExtentMap(index)) < 0)
      fullSince_.insert_or_assign(index, header_.commitCounter);
  if (found >= 0) {
    SetUsed(found, true);
    header_.lastUsedPage = std::max(header_.lastUsedPage, static_cast<int32_t>(found));
    UpdateExtent(found);
  }
  return found;
}

// Whether to skip the search of an extent map because it had no free page lately. Pages that other
// processes have freed since are found some commits later.
bool TKRVDatabaseFreeSpaceManager::IsKnownFull(int64_t extentMap) const {
  constexpr uint32_t kTrustedCommits = 64;
  const auto full = fullSince_.find(extentMap);
  return full != fullSince_.end() &&
         static_cast<uint32_t>(header_.commitCounter) - static_cast<uint32_t>(full->second) <
             kTrustedCommits;
}

int64_t TKRVDatabaseFreeSpaceManager::SearchExtentMap(int64_t index) {
  Map& extents = Load(ExtentMapPage(index), PageType::ExtentMap, errors::ExtentMapDamaged);
  const size_t size = manager_.PageDataSize();
  for (;;) {
    int64_t extent = -1;
    for (size_t at = SkipFull(extents.Data(), size); at < size && extent < 0; ++at)
      for (int64_t i = 0; i < 4 && extent < 0; ++i)
        if (!extents.IsSet(static_cast<int64_t>(at) * 8 + 2 * i + 1))
          extent = index * extentsPerMap_ + static_cast<int64_t>(at) * 4 + i;
    if (extent < 0) return -1;

    const int64_t first = extent * pagesPerExtent_ / pagesPerMap_;
    const int64_t last = ((extent + 1) * pagesPerExtent_ - 1) / pagesPerMap_;
    for (int64_t k = first; k <= last && k * pagesPerMap_ < header_.lastUsedPage; ++k) {
      const std::byte* used =
          Load(k * pagesPerMap_, PageType::FreeSpaceMap, errors::ExtentMapDamaged).Data();
      const size_t at = SkipFull(used, size);
      if (at == size) continue;
      const int bit = std::countr_one(std::to_integer<uint8_t>(used[at]));
      const int64_t page = k * pagesPerMap_ + static_cast<int64_t>(at) * 8 + bit;
      return page < header_.pageCount ? page : -1;
    }
    if (last * pagesPerMap_ >= header_.lastUsedPage) return -1;
    // Some process ended between writing the two maps.
    extents.Set(extent % extentsPerMap_ * 2, 2, 3);
  }
}

int64_t TKRVDatabaseFreeSpaceManager::AllocateNewPages() {
  const int64_t old = header_.lastUsedPage;
  int64_t page = old + 1;
  while (IsFreeSpacePage(static_cast<int32_t>(page))) ++page;
  while (header_.pageCount <= page) Grow();

  // The maps that the new page is the first to need.
  const auto countUpTo = [](int64_t last, int64_t each) { return last < 0 ? 0 : last / each + 1; };
  for (int64_t k = countUpTo(old, pagesPerMap_); k < countUpTo(page, pagesPerMap_); ++k)
    CreateMap(k * pagesPerMap_, PageType::FreeSpaceMap);
  for (int64_t k = countUpTo(old, pagesPerExtentMap_); k < countUpTo(page, pagesPerExtentMap_);
       ++k) {
    CreateMap(ExtentMapPage(k), PageType::ExtentMap);
    SetUsed(ExtentMapPage(k), true);
  }
  SetUsed(page, true);
  header_.lastUsedPage = static_cast<int32_t>(page);
  for (int64_t touched = old + 1; touched <= page; ++touched) UpdateExtent(touched);
  return page;
}

// Giving pages back

void TKRVDatabaseFreeSpaceManager::FreePage(int32_t pageNo) {
  SetUse(pageNo, Use::Lasting);
  if (!IsPageUsed(pageNo)) return;
  SetUsed(pageNo, false);
  UpdateExtent(pageNo);
  if (pageNo != header_.lastUsedPage) return;
  header_.lastUsedPage = static_cast<int32_t>(FindLastUsedPage());

  const int64_t step = GrowCount();
  const int64_t free = header_.pageCount - header_.lastUsedPage - int64_t{1};
  if (free >= step) end_.RemovePages(free / step * step);
}

int64_t TKRVDatabaseFreeSpaceManager::FindLastUsedPage() {
  int64_t page = header_.lastUsedPage - int64_t{1};
  while (page >= 0) {
    const Map& map = FreeSpaceMapOf(page, errors::FreeSpaceMapUnreadable);
    int64_t bit = page % pagesPerMap_;
    page -= bit;
    while (bit >= 0 && !map.IsSet(bit))
      bit -= bit % 8 == 7 && map.Data()[bit / 8] == std::byte{0} ? 8 : 1;
    page += bit;
    if (bit >= 0) {
      if (!IsFreeSpacePage(static_cast<int32_t>(page))) return page;
      --page;
    }
  }
  return -1;
}

// One page in the maps

void TKRVDatabaseFreeSpaceManager::SetUsed(int64_t pageNo, bool used) {
  if (pageNo < 0 || pageNo >= header_.pageCount)
    throw EKRVException::CreateFmt(errors::PageBeyondMaps,
                                   "Page: %d cannot be addressed. TotalPageCount=%d", pageNo,
                                   header_.pageCount);
  FreeSpaceMapOf(pageNo, errors::FreeSpaceMapDamaged).Set(pageNo % pagesPerMap_, 1, used);
}

void TKRVDatabaseFreeSpaceManager::UpdateExtent(int64_t pageNo) {
  const int64_t extent = pageNo / pagesPerExtent_;
  int64_t used = 0;
  while (used < pagesPerExtent_ && IsPageUsed(extent * pagesPerExtent_ + used)) ++used;
  ExtentMapOf(pageNo, errors::ExtentMapUpdateDamaged)
      .Set(extent % extentsPerMap_ * 2, 2, used == pagesPerExtent_ ? 3 : 1);
  if (used < pagesPerExtent_) fullSince_.erase(pageNo / pagesPerExtentMap_);
}

bool TKRVDatabaseFreeSpaceManager::IsPageUsed(int64_t pageNo) {
  return pageNo <= header_.lastUsedPage &&
         FreeSpaceMapOf(pageNo, errors::PageBeyondMaps).IsSet(pageNo % pagesPerMap_);
}

}  // namespace krv
