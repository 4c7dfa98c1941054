// The commit of a database file: what its header says of it, and what this process has yet to do.
//
//   None ── Begin ──> Writing ── Finish ──> None
//                        └── Fail ──> Failed ── Begin, Finish ──────────────> None
//                                        └── BeginRollback, EndRollback ──> None
//
// All of it happens under the database lock. The page manager writes the pages in between.
#pragma once

#include <cstdint>

#include "database_file.h"
#include "file_header.h"
#include "session_ids.h"

namespace krv {

class TKRVDiskCommit {
 public:
  // The database begins at `start` of the file.
  TKRVDiskCommit(TKRVDatabaseFile& file, int64_t start, TKRVFileHeader& header);

  // Marks the file as being written. `journal` is the place of the old content, or 0. The rest of a
  // commit that failed keeps the journal that it has.
  void Begin(TKRVSessionID session, int64_t journal);
  void Finish(TKRVSessionID session);  // counts the commit, and marks the file as it was before
  void Fail();                         // others see that the commit will be finished or rolled back

  // Whether the session's commit has begun, and isn't finished or rolled back.
  bool IsPending(TKRVSessionID session) const {
    return state_ != State::None && session_ == session;
  }
  bool IsAnyPending() const { return state_ != State::None; }
  // Whether a failed commit can be rolled back. On a full disk there may be no journal for that.
  bool CanRollBack() const { return state_ == State::None || header_.journal != 0; }
  void BeginRollback() { state_ = State::BeingTakenBack; }
  bool IsBeingTakenBack() const { return state_ == State::BeingTakenBack; }
  void EndRollback() { End(); }

  // Puts back what an interrupted commit has overwritten, and saves the header. False when it did
  // nothing: somebody else was quicker or may yet finish the commit, or the journal isn't whole.
  bool Restore();

  // Accepts the file in its present state: one that needs repair may be used all the same. If another process leaves
  // half a commit later, nothing may be written any more, as the pages in memory don't match those in the file.
  void AcceptFile() { isKnownDamaged_ = header_.commitState != DatabaseHeader::Consistent; }
  bool IsKnownDamaged() const { return isKnownDamaged_; }
  // Whether another process has since ended in the middle of a commit.
  bool IsLeftByOthers() const;

  // To be called before a change. RequireNoneLeftByOthers throws (CommitUnfinished) when another
  // process left half a commit. RequireNoRollbackOfOthers does when a failed commit of another
  // session of this process may yet be rolled back: that would undo what others changed since.
  void RequireNoneLeftByOthers() const;
  void RequireNoRollbackOfOthers(TKRVSessionID session) const;

 private:
  enum class State {
    None,            // all commits of this process are whole
    Writing,         // pages are on their way to the file
    Failed,          // some are there: the session has to commit once more, or to roll back
    BeingTakenBack,  // a rollback has begun: nothing may change before it is done
  };

  void End();
  void CountCommit();

  TKRVDatabaseFile& file_;
  const int64_t start_, failedCommitLock_;
  TKRVFileHeader& header_;
  bool isKnownDamaged_;
  State state_ = State::None;
  TKRVSessionID session_ = kNoSession;  // whose commit that is
  uint8_t fileStateBefore_ = 0;         // to which the header returns with its end
};

}  // namespace krv
