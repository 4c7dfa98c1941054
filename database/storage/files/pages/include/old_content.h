// The file as it was before an interrupted commit, for programs that may only read it: they can't put the old content
// back, so they look it up in the commit's journal.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "commit_journal.h"
#include "database_file.h"
#include "database_header.h"

namespace krv {

class TKRVOldContent {
 public:
  // The database begins at `start` of the file.
  TKRVOldContent(TKRVDatabaseFile& file, int64_t start) : file_(file), start_(start) {}

  // Takes note of the header, as read under the database lock. Nobody else can commit meanwhile, so if the header says
  // that a commit is being written, it was interrupted.
  void Follow(const DatabaseHeader& header);

  // Whether there is an interrupted commit, and its journal is whole. Then the file may only be read under the database
  // lock, which keeps others from putting the old content back meanwhile.
  bool IsNeeded() const { return !parts_.empty(); }
  // Whether the system has gone down since. Other writes may be lost.
  bool IsFromBeforeRestart() const { return isFromBeforeRestart_; }

  // Puts the old content into what was read from `position` of the file.
  void PutInto(std::span<std::byte> bytes, int64_t position) const;

 private:
  TKRVDatabaseFile& file_;
  const int64_t start_;
  int64_t journal_ = 0;  // of the commit, and the counter before it: they tell it from all others
  int32_t counter_ = 0;
  bool isFromBeforeRestart_ = false;
  std::vector<TKRVCommitJournal::Part> parts_;  // by their position
};

}  // namespace krv
