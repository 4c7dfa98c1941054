// The record pages of one table for whoever copies the file, which may be damaged. The table's list of its pages may
// be older than these, have lost some, or name those of others: then each page tells whose it is.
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

  // Looks for them. A good list has as many records as the table is said to have.
  void Find(TKRVSessionID session, int64_t recordCount);

  // As they were found the last time.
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
