/*
 * Shows the file as it was before a commit that is still being written. Follow takes the list of
 * kept parts from the journal that the header names, and PutInto then lays their old bytes over
 * what was read from the file, so Follow must come first.
 */
#include "old_content.h"

#include <algorithm>

#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

void TKRVOldContent::Follow(const DatabaseHeader& header) {
  // Without locks, nobody can tell whether the commit goes on.
  const int64_t journal =
      header.commitState == DatabaseHeader::Consistent || !file_.HasLocks() ? 0 : header.journal;
  // The same place may hold the journal of a later commit, so the counter must match, too.
  if (journal == journal_ && (journal == 0 || header.commitCounter == counter_)) return;
  parts_.clear();
  if (journal != 0) {
    if (auto content = TKRVCommitJournal::Find(file_, start_, header)) {
      parts_ = std::move(content->parts);
      isFromBeforeRestart_ = content->isFromBeforeRestart;
      std::ranges::sort(parts_, {}, &TKRVCommitJournal::Part::position);
    }
  }
  journal_ = journal;
  counter_ = header.commitCounter;
}

void TKRVOldContent::PutInto(std::span<std::byte> bytes, int64_t position) const {
  const int64_t end = position + std::ssize(bytes);
  // The part before may reach into the range: with parts of 8 bytes at 100 and 108, a read from
  // 104 begins with the one at 100.
  auto part = std::ranges::upper_bound(parts_, position, {}, &TKRVCommitJournal::Part::position);
  if (part != parts_.begin()) --part;
  for (; part != parts_.end() && part->position < end; ++part) {
    const int64_t from = std::max(position, part->position);
    const int64_t to = std::min(end, part->position + part->size);
    if (from < to)
      file_.ReadBuffer(
          bytes.subspan(static_cast<size_t>(from - position), static_cast<size_t>(to - from)),
          errors::LoadPage, part->place + from - part->position);
  }
}

}  // namespace krv
