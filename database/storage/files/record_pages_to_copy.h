// The record pages of one table, for a session that copies a file which may be damaged. The table's list of its pages
// may be older than the pages, lack some, or name those of other tables. Then the pages' own headers tell which ones
// belong to the table.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "btree_page_index.h"
#include "disk_page_manager.h"
#include "record_page_owners.h"

namespace krv {

class TKRVRecordPagesToCopy {
 public:
  TKRVRecordPagesToCopy(TKRVDiskPageManager& pages, const TKRVBTreePageIndex& list,
                        TKRVRecordPageOwners& owners, int32_t tableID)
      : pages_(pages), list_(list), owners_(owners), tableID_(tableID) {}

  // Looks for the pages. The table's list is good only if it has `recordCount` records.
  void Find(TKRVSessionID session, int64_t recordCount);

  // The pages that the last Find() has found.
  const std::vector<int32_t>& Found() const { return found_; }  // rising
  std::optional<int32_t> GetNext(int32_t pageNo) const;
  bool Has(int32_t pageNo) const;

 private:
  bool ReadList(TKRVSessionID session, int64_t recordCount);
  bool MayHoldRecords(int32_t pageNo) const;

  TKRVDiskPageManager& pages_;
  const TKRVBTreePageIndex& list_;
  TKRVRecordPageOwners& owners_;
  const int32_t tableID_;
  std::vector<int32_t> found_;
};

}  // namespace krv
