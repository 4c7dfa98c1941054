/*
 * Keeps pages in memory up to a limit and puts further ones into a temporary file. The page number
 * alone tells where a page is: below memoryLimit_ it is in memory, otherwise it is at place PageNo
 * - memoryLimit_ in the file. The limit must therefore not change once pages exist.
 */
#include "temporary_page_manager.h"

#include <algorithm>
#include <cstring>

#include "krv_exception.h"
#include "memory_manager.h"
#include "native_errors.h"

namespace krv {

void TKRVTemporaryPageManager::SetMemoryLimit(size_t pages) {
  memoryLimit_ = std::clamp<size_t>(pages, 1, INT32_MAX);
  // Pages in memory count, but cost nothing to drop.
  SetMaxCachedPages(memoryLimit_ + 1000);
}

void TKRVTemporaryPageManager::InternalAddPage(TKRVPage& page) {
  // Many managers never get a page: asking for the free memory waits for the first one.
  if (memoryLimit_ == 0)
    SetMemoryLimit(inMemoryOnly_
                       ? INT32_MAX
                       : static_cast<size_t>(MemoryManager.GetFreeMemorySize()) / 10 / kPageSize);
  if (memoryPages_ < memoryLimit_) {
    TKRVMemoryPageManager::InternalAddPage(page);
    ++memoryPages_;
    return;
  }
  if (!file_) file_ = TKRVFileStream::CreateTemporary();
  AllocBuffer(page);
  std::memset(page.Buffer, 0, kPageSize);
  int32_t place = filePages_;
  if (freeInFile_.empty()) {
    ++filePages_;
  } else {
    place = freeInFile_.back();
    freeInFile_.pop_back();
  }
  // With a limit of 100, place 3 in the file is page 103.
  page.PageNo = static_cast<int32_t>(memoryLimit_) + place;
  ++pageCount_;
}

void TKRVTemporaryPageManager::InternalRemovePage(int32_t pageNo) {
  if (static_cast<size_t>(pageNo) < memoryLimit_) {
    TKRVMemoryPageManager::InternalRemovePage(pageNo);
    --memoryPages_;
  } else {
    // The file does not shrink; a later InternalAddPage takes the place again.
    freeInFile_.push_back(pageNo - static_cast<int32_t>(memoryLimit_));
    --pageCount_;
  }
}

void TKRVTemporaryPageManager::Seek(const TKRVPage& page, int32_t errorCode) {
  // In 64 bits, so that the byte offset can pass 2 GB.
  const int64_t place = page.PageNo - static_cast<int64_t>(memoryLimit_);
  if (place >= filePages_) throw EKRVException(errorCode, "Not released page is allocated");
  file_->SetPosition(place * static_cast<int64_t>(kPageSize));
}

void TKRVTemporaryPageManager::InternalReadPage(TKRVPage& page) {
  // Cast to size_t, a negative number would become huge and be looked for in the file, so it goes
  // to the base explicitly.
  if (page.PageNo < 0 || static_cast<size_t>(page.PageNo) < memoryLimit_)
    return TKRVMemoryPageManager::InternalReadPage(page);
  Seek(page, errors::TemporaryPageRead);
  AllocBuffer(page);
  LoadDataFromStream({page.Buffer, kPageSize}, *file_, errors::TemporaryPageRead);
}

void TKRVTemporaryPageManager::InternalWritePage(TKRVPage& page) {
  if (static_cast<size_t>(page.PageNo) < memoryLimit_) return;
  Seek(page, errors::TemporaryPageWrite);
  SaveDataToStream({page.Buffer, kPageSize}, *file_, errors::TemporaryPageWrite);
}

}  // namespace krv
