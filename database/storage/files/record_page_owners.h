// Finds the table of each record page by the page's header. A copy of a damaged database needs this: a table's own list
// of its pages may be older than the pages, or name those of other tables.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

namespace krv {

class TKRVDiskPageManager;
class TKRVTableListFile;

class TKRVRecordPageOwners {
 public:
  // The headers of all pages are read when somebody asks, and again only after a commit.
  TKRVRecordPageOwners(TKRVDiskPageManager& pages, const TKRVTableListFile& tables)
      : pages_(pages), tables_(tables) {}

  // Whether the header of a page names this table (IsOf), or one that doesn't exist (IsOfNone). Pages of old files may
  // name none, and count as the table's.
  bool IsOf(int32_t tableID, const std::byte* header) const;
  bool IsOfNone(const std::byte* header);

  std::span<const int32_t> PagesOf(int32_t tableID);  // rising; none in old files

 private:
  void Read();

  TKRVDiskPageManager& pages_;
  const TKRVTableListFile& tables_;
  std::map<int32_t, std::vector<int32_t>> pagesOf_;  // of each table that there is
  std::optional<int32_t> readAt_;                    // the last commit then
};

}  // namespace krv
