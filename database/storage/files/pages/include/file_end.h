// The end of a database file: how many pages it has room for. It grows when no page is free, and is cut when its last
// ones are. Behind the pages that the header counts, there may be the journal of a commit.
//
// A page whose own header says that it is in use is neither overwritten nor cut off: the file's header and its maps may
// be damaged, or older than the page.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "database_file.h"
#include "database_header.h"
#include "stored_pages.h"

namespace krv {

class TKRVDatabaseFreeSpaceManager;

// Used under the database lock, like the header, whose page count it changes in memory.
class TKRVFileEnd {
 public:
  TKRVFileEnd(TKRVDatabaseFile& file, const TKRVStoredPages& pages, DatabaseHeader& header,
              const TKRVDatabaseFreeSpaceManager& freeSpace)
      : file_(file), pages_(pages), header_(header), freeSpace_(freeSpace) {}

  // To be called whenever the header was read.
  void LimitPageCount();
  // Corrects a page count that is too small. False when it is right.
  bool CountPagesInUse();

  // Whether the file has the last page that the header calls used. RequireLastPage throws (DatabaseFormatInvalid).
  bool HasLastPage() const { return header_.lastUsedPage < seenPages_; }
  void RequireLastPage() const;

  // The file then has room for `spare` pages more, which aren't counted.
  void Extend(int64_t pages, int64_t spare);
  void RemovePages(int64_t pages);  // which are free, as far as the maps know

  // Cut takes off what the header no longer counts, once the header is saved. It does nothing unless pages were removed,
  // or CutLater called.
  void CutLater() { isToCut_ = true; }
  void Cut();

  bool SaysItIsInUse(int64_t pageNo) const;
  void NoteFreed(int32_t pageNo);  // by this process
  bool IsNew(int64_t pageNo) const { return pageNo >= newPages_; }

 private:
  int64_t FindLastInUse(int64_t first, int64_t end) const;

  TKRVDatabaseFile& file_;
  const TKRVStoredPages& pages_;
  DatabaseHeader& header_;
  const TKRVDatabaseFreeSpaceManager& freeSpace_;
  bool isToCut_ = false;
  int64_t seenPages_ = 0;           // in the file, when its size was last read
  int64_t newPages_ = INT64_MAX;    // from here on, the file has grown since it was opened
  std::vector<bool> wasFreedHere_;  // by page number
};

}  // namespace krv
