// Pages that live as long as the process needs them: in memory, and in a temporary file once they
// have taken a tenth of the free memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "memory_page_manager.h"
#include "stream.h"

namespace krv {

class TKRVTemporaryPageManager : public TKRVMemoryPageManager {
 public:
  explicit TKRVTemporaryPageManager(bool inMemoryOnly) : inMemoryOnly_(inMemoryOnly) {}

  // How many pages stay in memory, instead of a share of the free memory.
  void SetMemoryLimit(size_t pages);

 protected:
  void InternalAddPage(TKRVPage& page) override;
  void InternalRemovePage(int32_t pageNo) override;
  void InternalReadPage(TKRVPage& page) override;
  void InternalWritePage(TKRVPage& page) override;

 private:
  void Seek(const TKRVPage& page, int32_t errorCode);

  const bool inMemoryOnly_;
  size_t memoryLimit_ = 0;  // pages from this number on are in the file; 0: not yet known
  size_t memoryPages_ = 0;
  std::unique_ptr<TKRVFileStream> file_;
  std::vector<int32_t> freeInFile_;
  int32_t filePages_ = 0;
};

}  // namespace krv
