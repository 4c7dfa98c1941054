#include "disk_commit.h"

#include <random>

#include "commit_journal.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "termination_delay.h"

namespace krv {

TKRVDiskCommit::TKRVDiskCommit(TKRVDatabaseFile& file, int64_t start, TKRVFileHeader& header)
    : file_(file),
      start_(start),
      failedCommitLock_(start + DatabaseLayout::kFailedCommitLock),
      header_(header),
      isKnownDamaged_(header.commitState != DatabaseHeader::Consistent && header.journal == 0) {}

void TKRVDiskCommit::Begin(TKRVSessionID session, int64_t journal) {
  const uint8_t fileState = header_.commitState;
  if (!IsPending(session)) header_.journal = journal;
  header_.commitState = DatabaseHeader::Writing;
  try {
    header_.Save();
  } catch (...) {
    header_.commitState = header_.Stored().commitState;
    header_.journal = header_.Stored().journal;
    throw;
  }
  // Where there is no journal, another session may commit while one has yet to finish.
  if (state_ != State::None) return;
  state_ = State::Writing;
  session_ = session;
  fileStateBefore_ = fileState;
}

void TKRVDiskCommit::Finish(TKRVSessionID session) {
  const DatabaseHeader begun = header_;
  CountCommit();
  // A file that an interrupted commit left damaged stays marked so, unless this session finishes that commit.
  header_.commitState = DatabaseHeader::Writing;
  if (IsPending(session)) header_.commitState = fileStateBefore_;
  header_.journal = 0;
  try {
    header_.Save();
  } catch (...) {
    static_cast<DatabaseHeader&>(header_) = begun;
    throw;
  }
  if (IsPending(session)) End();
}

void TKRVDiskCommit::Fail() {
  state_ = State::Failed;
  file_.LockByte(failedCommitLock_);
}

void TKRVDiskCommit::End() {
  if (state_ != State::Writing) file_.UnlockByte(failedCommitLock_);
  state_ = State::None;
}

// The first commit of a database has a random number. If somebody writes a copy over the file while programs have it
// open, these notice that by the number, and read their pages again.
void TKRVDiskCommit::CountCommit() {
  const auto last = static_cast<uint32_t>(header_.commitCounter);
  header_.commitCounter = static_cast<int32_t>((last == 0 ? std::random_device{}() / 4 : last) + 1);
}

bool TKRVDiskCommit::Restore() {
  const platform::TerminationDelay untilDone;
  using enum TKRVCommitJournal::Result;
  // Without locks, nobody can tell whether the commit goes on.
  if (header_.commitState == DatabaseHeader::Consistent || !file_.HasLocks() ||
      file_.IsLockedElsewhere(failedCommitLock_, 1))
    return false;
  const DatabaseHeader interrupted = header_;
  try {
    const auto result = TKRVCommitJournal::Restore(file_, start_, header_);
    if (result == NotWhole) return false;
    header_.pageSize = interrupted.pageSize;  // that of the pages in memory
    header_.pagesPerExtent = interrupted.pagesPerExtent;
    // Counts as a commit, so that processes that may have read pages of the interrupted one read
    // them again.
    CountCommit();
    if (result == AfterRestart) header_.commitState = DatabaseHeader::Writing;
    header_.Save();
  } catch (...) {
    static_cast<DatabaseHeader&>(header_) = interrupted;
    throw;
  }
  return true;
}

bool TKRVDiskCommit::IsLeftByOthers() const {
  return header_.commitState != DatabaseHeader::Consistent && !isKnownDamaged_ &&
         state_ == State::None;
}

void TKRVDiskCommit::RequireNoneLeftByOthers() const {
  if (!IsLeftByOthers()) return;
  if (file_.IsLockedElsewhere(failedCommitLock_, 1))
    throw EKRVException(errors::CommitUnfinished,
                        "Another program couldn't write its last change of the database whole, as "
                        "on a full disk. It has to commit it again or to roll it back first");
  throw EKRVException(errors::CommitUnfinished,
                      "A program ended while it changed the database, which now needs repair. "
                      "Close the database everywhere and open it again");
}

void TKRVDiskCommit::RequireNoRollbackOfOthers(TKRVSessionID session) const {
  if (state_ == State::BeingTakenBack)
    throw EKRVException(
        errors::CommitUnfinished,
        "A change could neither be written to the database nor be taken back. Close "
        "the database and open it again");
  if (state_ != State::None && session_ != session && CanRollBack())
    throw EKRVException(errors::CommitUnfinished,
                        "Another user of this program has a transaction that couldn't be written "
                        "whole. It has to be committed again or rolled back first");
}

}  // namespace krv
