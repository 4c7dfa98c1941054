// Which table each record page of a file says it is of. Whoever copies a damaged database asks this: a table's
// own list of its pages may be older than the pages, or name those of others.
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

  // What a page says with its header: that it is of this table, or of none that there is. Those of old files may
  // not tell, and are taken for the table's.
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
