// Pages that live in the memory of this process, without page headers. A HeldPage gives access to
// the stored bytes themselves: changes take effect at once, and CancelChanges can't undo them; a
// PageSavepoint can.
#pragma once

#include <vector>

#include "page_manager.h"

namespace krv {

class TKRVMemoryPageManager : public TKRVPageManager {
 public:
  static constexpr size_t kPageSize = 4096;

  TKRVMemoryPageManager() : TKRVPageManager(kPageSize, 0) { SetMaxCachedPages(SIZE_MAX); }

 protected:
  void InternalAddPage(TKRVPage& page) override;
  void InternalRemovePage(int32_t pageNo) override;
  void InternalReadPage(TKRVPage& page) override;
  void InternalWritePage(TKRVPage&) override {}

 private:
  struct StoredPage {
    EngineBytes bytes;
    bool used = false;
  };
  bool IsUsed(int32_t pageNo) const {
    return pageNo >= 0 && static_cast<size_t>(pageNo) < pages_.size() && pages_[pageNo].used;
  }

  std::vector<StoredPage> pages_;
  size_t lowestFree_ = 0;  // no page before it is free
};

}  // namespace krv
