#include "file_end.h"

#include <utility>

#include "commit_journal.h"
#include "free_space.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

// Trims the page count to the file's size: a process may have died between truncating the file and
// updating the header.
void TKRVFileEnd::LimitPageCount() {
  if (header_.pageCount <= seenPages_) return;
  seenPages_ = pages_.Count();
  const int64_t pages = std::max<int64_t>(seenPages_, header_.lastUsedPage + int64_t{1});
  header_.pageCount = static_cast<int32_t>(std::min<int64_t>(header_.pageCount, pages));
}

// Otherwise, a damaged header that counts billions of pages would make the file grow to that size.
void TKRVFileEnd::RequireLastPage() const {
  if (!HasLastPage())
    throw EKRVException(errors::DatabaseFormatInvalid,
                        "The database is damaged: its file ends before the last page. A repair of "
                        "the database saves what is there");
}

void TKRVFileEnd::Extend(int64_t pages, int64_t spare) {
  const int64_t pagesInFile = seenPages_ = pages_.Count();
  RequireLastPage();
  const int64_t count = header_.pageCount + pages;
  if (count > INT32_MAX) throw EKRVException(errors::PageNotAllocated, "Invalid page number");
  if (count + spare > pagesInFile) {
    file_.SetSize(pages_.PositionOf(count + spare));
    newPages_ = std::min(newPages_, pagesInFile);
  }
  seenPages_ = std::max(pagesInFile, count);
  header_.pageCount = static_cast<int32_t>(count);
}

void TKRVFileEnd::RemovePages(int64_t pages) {
  if (pages <= 0 || pages > header_.pageCount) return;
  const int64_t last = FindLastInUse(header_.pageCount - pages, header_.pageCount);
  if (last >= 0) {
    header_.lastUsedPage = std::max(header_.lastUsedPage, static_cast<int32_t>(last));
    return;
  }
  header_.pageCount -= static_cast<int32_t>(pages);
  isToCut_ = true;
}

// Pages of maps don't count: they are needed only where there are other pages.
bool TKRVFileEnd::SaysItIsInUse(int64_t pageNo) const {
  const auto number = static_cast<size_t>(pageNo);
  if (pageNo >= std::min(newPages_, seenPages_) || header_.IsOldFormat() ||
      (number < wasFreedHere_.size() && wasFreedHere_[number]) ||
      freeSpace_.IsFreeSpacePage(static_cast<int32_t>(pageNo)))
    return false;
  return PageHeader::IsInUse(pages_.ReadHeader(static_cast<int32_t>(pageNo)).data());
}

// The last page in use from `first` to `end`, or -1.
int64_t TKRVFileEnd::FindLastInUse(int64_t first, int64_t end) const {
  while (end > first)
    if (SaysItIsInUse(--end)) return end;
  return -1;
}

bool TKRVFileEnd::CountPagesInUse() {
  const int64_t end = seenPages_ = pages_.Count();
  // Mostly the file ends behind the counted pages, or has the journal of another process's commit
  // there.
  if (end <= header_.pageCount ||
      TKRVCommitJournal::IsAt(file_, pages_.PositionOf(header_.pageCount)))
    return false;
  const int64_t last = FindLastInUse(header_.pageCount, end);
  if (last < 0) return false;
  header_.lastUsedPage = static_cast<int32_t>(last);
  header_.pageCount = header_.lastUsedPage + 1;
  return true;
}

// Cuts off the pages behind the last one that the header counts. This comes after the header is
// saved: a header that promises missing pages is worse than pages without use. For the same reason,
// a failure is ignored.
void TKRVFileEnd::Cut() {
  if (header_.journal != 0 || !std::exchange(isToCut_, false)) return;
  try {
    const int64_t end = pages_.PositionOf(header_.pageCount);
    if (file_.GetSize() > end) file_.SetSize(end);
  } catch (const EKRVException&) {
  }
}

void TKRVFileEnd::NoteFreed(int32_t pageNo) {
  const auto number = static_cast<size_t>(pageNo);
  if (number >= wasFreedHere_.size()) wasFreedHere_.resize(number + 1);
  wasFreedHere_[number] = true;
}

}  // namespace krv
