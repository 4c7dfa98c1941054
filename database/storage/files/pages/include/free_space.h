// Which pages of a database file are used, and where the next one comes from. free_space.cpp tells
// how the file keeps that.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "page_manager.h"

namespace krv {

struct DatabaseHeader;
class TKRVDiskPageManager;
class TKRVFileEnd;

// Works under the database lock of its page manager, whose header it keeps: pageCount and
// lastUsedPage. Both the header and the maps change in memory; the page manager says when they go
// to the file and when another process may have changed them.
class TKRVDatabaseFreeSpaceManager {
 public:
  TKRVDatabaseFreeSpaceManager(TKRVDiskPageManager& manager, TKRVFileEnd& end,
                               DatabaseHeader& header);

  int32_t AllocatePage();  // growing the file when it is full

  // Also cuts off the end of the file when enough pages there are free. Ignores a page that is free
  // already: a damaged table may name one twice, which is no reason to leave a commit half done.
  void FreePage(int32_t pageNo);

  // Throws (MapPageDeleted) when the page is one of the free-space maps.
  void CheckNotFreeSpacePage(int32_t pageNo) const;
  bool IsFreeSpacePage(int32_t pageNo) const;

  bool IsPageUsed(int64_t pageNo);

  // Why a page counts as used. The file lists pages that are used only for a while (page_uses.cpp).
  enum class Use : unsigned {
    Lasting,
    Taken,    // by a transaction that has yet to commit
    GivenUp,  // by a commit, while results still read it
  };
  // Makes the list that SetUse needs for other uses than Lasting. Without it, the page is lost when
  // its user ends.
  void MakeList(int32_t pageNo);
  void SetUse(int32_t pageNo, Use use);
  std::vector<int32_t> FindPages(Use use);
  void FreeEmptyLists();
  static bool NamesList(const std::byte* firstPage);  // whether there is a list, by page 0

  // The maps and lists that WriteMaps may write when the use of these pages has changed.
  std::vector<int32_t> ListMaps(std::span<const int32_t> pages);

  void WriteMaps(int64_t behind = -1);  // only maps behind this page
  void WriteLists();
  void ForgetMaps() {
    maps_.clear();
    lists_.clear();
  }

 private:
  struct Map {
    TKRVPage page;
    bool changed = false;

    std::byte* Data() const { return page.Buffer + PageHeader::kSize; }
    bool IsSet(int64_t bit) const;
    void Set(int64_t bit, size_t width, unsigned value);
  };

  Map& Load(int64_t pageNo, PageType type, int32_t errorCode);
  void CreateMap(int64_t pageNo, PageType type);
  Map& FreeSpaceMapOf(int64_t pageNo, int32_t errorCode);
  Map& ExtentMapOf(int64_t pageNo, int32_t errorCode);
  int64_t ExtentMapPage(int64_t index) const;
  bool IsInFile(int64_t map) const;

  int64_t GrowCount() const;
  void Grow();
  int64_t FindFreePage();
  bool IsKnownFull(int64_t extentMap) const;
  int64_t SearchExtentMap(int64_t index);
  int64_t AllocateNewPages();
  void SetUsed(int64_t pageNo, bool used);
  void UpdateExtent(int64_t pageNo);
  int64_t FindLastUsedPage();

  bool IsUnused(const Map& list) const;
  Map* LoadNextList();
  Map* FindList(int32_t pageNo);

  TKRVDiskPageManager& manager_;
  TKRVFileEnd& end_;
  DatabaseHeader& header_;
  const int64_t pagesPerExtent_;
  const int64_t pagesPerMap_;    // of one free-space map
  const int64_t extentsPerMap_;  // of one extent map
  const int64_t pagesPerExtentMap_;
  const int64_t pagesPerList_;
  std::map<int64_t, Map> maps_;  // by page number
  std::vector<Map> lists_;       // the first ones of the file, in its order
  // Extent maps in which no page was free: by index, the commit counter at that time.
  std::map<int64_t, int32_t> fullSince_;
};

}  // namespace krv
