// The part of TKRVDiskPageManager that is about commits: it writes those of a session, notices those of other
// processes, takes back those that were interrupted, and holds all off while somebody reads without a table lock.

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <vector>

#include "disk_page_manager.h"
#include "header_use.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"
#include "stream.h"
#include "termination_delay.h"
#include "thread_number.h"

namespace krv {

TKRVDiskPageManager::NoCommits::NoCommits(TKRVDiskPageManager& manager)
    : use_(std::make_unique<HeaderUse>(manager, errors::HeaderLocked)) {
  manager.CheckForCommitsOfOthers();
}
TKRVDiskPageManager::NoCommits::~NoCommits() = default;

// A process that opens the file first marks it as open, and then waits for the database lock before it reads more than
// the signature. So if nobody else has marked the file under that lock, others are kept out until it is released.
bool TKRVDiskPageManager::KeepOthersOut() {
  using std::chrono::steady_clock;
  if (areOthersKeptOut_) return true;
  if (readOnly_ || headerUses_ > 0 || !file_->HasLocks()) return false;
  // Other processes mostly keep the file open for longer, and each try has its cost.
  constexpr std::chrono::milliseconds kBetweenTries{5};
  const auto now = steady_clock::now();
  if (now - othersSeenAt_ < kBetweenTries) return false;
  const int64_t lock = start_ + DatabaseLayout::kDatabaseLock;
  const bool isLocked = file_->LockByte(lock);
  areOthersKeptOut_ = isLocked && !file_->IsOpenElsewhere();
  if (areOthersKeptOut_) return true;
  othersSeenAt_ = now;
  if (isLocked) file_->UnlockByte(lock);
  return false;
}

void TKRVDiskPageManager::LetOthersIn() {
  if (std::exchange(areOthersKeptOut_, false))
    file_->UnlockByte(start_ + DatabaseLayout::kDatabaseLock);
}

// Whether to let a waiting commit go first. Where many processes share the file, there may always be one that waits. So
// this process gives way only until it has seen one commit.
bool TKRVDiskPageManager::GivesWayToCommit() {
  if (!file_->IsLockedElsewhere(start_ + DatabaseLayout::kCommitRequest, 1)) return false;
  const int32_t last = ReadLastCommit().counter;
  if (!gaveWayAfter_) gaveWayAfter_ = last;
  return gaveWayAfter_ == last;
}

bool TKRVDiskPageManager::HoldOffCommits() {
  const int64_t lock = start_ + DatabaseLayout::kDatabaseLock;
  const int thread = ThisThread();
  if (std::ranges::find(holdCommitsOff_, thread) == holdCommitsOff_.end() && GivesWayToCommit())
    return false;
  if (holdCommitsOff_.empty()) {
    if (!file_->LockByte(lock)) return false;
    try {
      ReadHeader();
      TakeBackWhatOthersLeft();
    } catch (...) {
      file_->UnlockByte(lock);
      throw;
    }
    ++headerUses_;  // other uses need no lock meanwhile
  }
  holdCommitsOff_.push_back(thread);
  gaveWayAfter_.reset();
  return true;
}

void TKRVDiskPageManager::AllowCommits() {
  if (holdCommitsOff_.empty()) return;
  // Another thread than the one that called HoldOffCommits may end that.
  const auto own = std::ranges::find(holdCommitsOff_, ThisThread());
  holdCommitsOff_.erase(own == holdCommitsOff_.end() ? holdCommitsOff_.begin() : own);
  if (!holdCommitsOff_.empty()) return;
  --headerUses_;
  file_->UnlockByte(start_ + DatabaseLayout::kDatabaseLock);
}

// The file is copied while others go on working. If nobody committed meanwhile, the copy is as the last commit left the
// file. Otherwise the parts that differ are copied again, in the end with commits held off: comparing takes a fraction
// of the time that writing does.
bool TKRVDiskPageManager::SaveLastCommit(TKRVStream& copy, const std::function<bool()>& goesOn) {
  constexpr int64_t kTogether = 1 << 20;
  constexpr int kTriesBesideOthers = 2;
  std::vector<std::byte> bytes, copied;
  const auto save = [&](int64_t at, int64_t end) {
    bytes.resize(static_cast<size_t>(std::min(kTogether, end - at)));
    ReadCommitted(bytes, errors::LoadPage, at);
    copied.resize(bytes.size());
    copy.SetPosition(at - start_);
    if (copy.Read(copied) == copied.size() &&
        std::memcmp(copied.data(), bytes.data(), bytes.size()) == 0)
      return;
    copy.SetPosition(at - start_);
    SaveDataToStream(bytes, copy, errors::SavePage);
  };
  for (int tries = 0;; ++tries) {
    std::optional<NoCommits> unchanged(std::in_place, *this);
    const int32_t lastCommit = header_.commitCounter;
    const bool isWhole = header_.commitState == DatabaseHeader::Consistent;
    const int64_t end = file_->GetSize();
    copy.SetSize(std::min(copy.GetSize(), end - start_));
    save(start_, end);  // the header counts no more pages than there are at this moment
    if (tries < kTriesBesideOthers) unchanged.reset();
    const int64_t betweenQuestions = ((end - start_) / kTogether / 100 + 1) * kTogether;
    try {
      for (int64_t at = start_ + kTogether; at < end; at += kTogether) {
        if (!unchanged && (at - start_) % betweenQuestions == 0 && !goesOn()) return false;
        save(at, end);
      }
    } catch (const EKRVWriteFailure&) {
      throw;
    } catch (const EKRVException&) {
      if (unchanged) throw;
      continue;  // somebody has made the file shorter
    }
    if (unchanged) return true;
    const NoCommits now(*this);
    if (isWhole && header_.commitCounter == lastCommit &&
        header_.commitState == DatabaseHeader::Consistent)
      return true;
  }
}

// Whether the session has something to commit or to roll back: also when all pages were written,
// and only the header failed.
bool TKRVDiskPageManager::HasToFinish(TKRVSessionID session) const {
  return HasChanges(session) || commit_.IsPending(session);
}

void TKRVDiskPageManager::ApplyChanges(TKRVSessionID session) {
  if (!HasToFinish(session)) return;
  file_->RequireName();
  const platform::TerminationDelay untilDone;
  CheckForCommitsOfOthers();
  FinishRollback();
  const HeaderUse use(*this, errors::NextPageHeaderLocked, HeaderUse::ForCommit);
  commit_.RequireNoneLeftByOthers();
  commit_.RequireNoRollbackOfOthers(session);
  if (header_.commitCounter != knownCommits_) ++generation_;
  NoteLentPages(session);
  const std::span<const int32_t> added = GetPendingCommit(session).added;
  const std::vector<int32_t> taken(added.begin(), added.end());

  const bool needsJournal =
      header_.commitState == DatabaseHeader::Consistent && !commit_.IsPending(session);
  commit_.Begin(session, needsJournal ? KeepOldContent(session) : 0);
  const bool isSecured = std::exchange(isNextSecured_, false) && !commit_.IsKnownDamaged();
  const auto writePages = [&] {
    if (isSecured) file_->FlushFileBuffers();
    ReturnReservedPages();
    for (const int32_t pageNo : taken) freeSpace_.SetUse(pageNo, PageUse::Lasting);
    TKRVPageManager::ApplyChanges(session);
    freeSpace_.WriteMaps();
    if (isSecured) file_->FlushFileBuffers();
  };
  try {
    try {
      writePages();
    } catch (const std::exception&) {
      // Try once more: the failure may have been transient, and others must not build on half a
      // commit.
      writePages();
    }
    commit_.Finish(session);
  } catch (...) {
    commit_.Fail();
    throw;
  }
  knownCommits_ = header_.commitCounter;
  lentRemoved_.clear();
  end_.Cut();
}

// Lists what the commit of a session overwrites, without the change counters of pages that it
// removes.
std::vector<platform::SharedFile::ByteRange> TKRVDiskPageManager::ListOldContent(
    TKRVSessionID session) {
  constexpr size_t kMostTogether = 64;  // neighbours, which are read at once
  const PendingCommit commit = GetPendingCommit(session);
  std::vector<int32_t> otherwiseUsed(commit.removed.begin(), commit.removed.end());
  for (const std::span<const int32_t> pages : {commit.added, reserved_.Numbers()})
    otherwiseUsed.insert(otherwiseUsed.end(), pages.begin(), pages.end());

  // Always whole pages: after a loss of power, the disk may still have an older version of a page, and a part of this one
  // over it would make neither.
  std::vector<int32_t> pages = freeSpace_.ListMaps(otherwiseUsed);
  // Removed pages aren't written any more.
  std::vector<int32_t> removed(commit.removed.begin(), commit.removed.end());
  std::ranges::sort(removed);
  for (const TKRVPage* page : commit.changed)
    if (!page->IsNew && !std::ranges::binary_search(removed, page->PageNo))
      pages.push_back(page->PageNo);
  std::ranges::sort(pages);

  std::vector<platform::SharedFile::ByteRange> parts;
  for (size_t first = 0, end = 0; first < pages.size(); first = end) {
    for (end = first + 1; end < pages.size() && end - first < kMostTogether; ++end)
      if (pages[end] != pages[end - 1] + 1) break;
    parts.push_back(
        {stored_.PositionOf(pages[first]), stored_.PositionOf(pages[end - 1], PageSize())});
  }
  return parts;
}

// Writes the journal behind all pages, and returns its place. On a full disk there is no journal, and the result is 0:
// a commit that needs no new page must still be possible. But the commit is refused before it changes anything if
// overwriting takes room that the disk doesn't have, and after any other failure, which may come again in the middle of
// the commit.
int64_t TKRVDiskPageManager::KeepOldContent(TKRVSessionID session) {
  constexpr int64_t kMostRoom = 4 << 20;  // that stays for the next journal
  // Behind pages that are missing, the journal would make the file seem whole.
  if (!end_.HasLastPage()) return 0;
  const PendingCommit commit = GetPendingCommit(session);
  std::vector<platform::SharedFile::ByteRange> parts = ListOldContent(session);
  std::array<std::byte, DatabaseHeader::kSize> header;
  std::array<std::byte, 4> counter;
  int64_t place = stored_.PositionOf(header_.pageCount);
  try {
    journal_.Begin(place, PageSize());
    for (const auto& [start, end] : parts) journal_.Keep(start, static_cast<size_t>(end - start));
    // If the commit is taken back, the pages that it removed get a new change counter. With a former one, other
    // processes could take an older version in their memory for the present one.
    for (const int32_t pageNo : commit.removed) {
      if (std::ranges::binary_search(lentRemoved_, pageNo)) continue;
      Store(counter.data(), RandomChangeCounter());
      journal_.Keep(stored_.PositionOf(pageNo, PageHeader::kCounterOffset), counter);
    }
    // If the commit is taken back, its new pages look freed: they are still listed as taken, or
    // free.
    for (const TKRVPage* page : commit.changed)
      if (page->IsNew) journal_.Keep(stored_.PositionOf(page->PageNo), MakeFreedHeader());
    header_.Stored().Write(header);
    journal_.Keep(start_, header);
    if (journal_.Finish() > kMostRoom) end_.CutLater();
    hasJournalRoom_ = true;
  } catch (const EKRVDiskFull&) {
    place = 0;
    CutJournal();
  } catch (...) {
    CutJournal();
    throw;
  }
  parts.push_back({start_, start_ + std::ssize(header)});
  for (const int32_t pageNo : commit.removed) {
    const int64_t position = stored_.PositionOf(pageNo, PageHeader::kCounterOffset);
    parts.push_back({position, position + std::ssize(counter)});
  }
  try {
    file_->CheckRoomToOverwrite(parts);
  } catch (const EKRVDiskFull&) {
    CutJournal();
    if (place == 0) throw;
    // The room that the journal took may be what is missing.
    file_->CheckRoomToOverwrite(parts);
    place = 0;
  }
  return place;
}

void TKRVDiskPageManager::CutJournal() {
  end_.CutLater();
  end_.Cut();
}

bool TKRVDiskPageManager::TakeBackUnfinishedCommit() {
  const HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
  if (readOnly_ && oldContent_.IsNeeded()) return !oldContent_.IsFromBeforeRestart();
  if (!readOnly_) RestoreFromJournal();
  commit_.AcceptFile();
  return !commit_.IsKnownDamaged();
}

// TakeBackWhatOthersLeft and RestoreFromJournal are called under the database lock.
void TKRVDiskPageManager::TakeBackWhatOthersLeft() {
  if (!readOnly_ && !soleWriter_ && commit_.IsLeftByOthers()) RestoreFromJournal();
}

void TKRVDiskPageManager::RestoreFromJournal() {
  if (!commit_.Restore()) return;
  ReadHeader();
  ForgetCommittedPages();
  ++generation_;
  knownCommits_ = header_.commitCounter;
}

void TKRVDiskPageManager::SetComplete(bool complete) {
  HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
  header_.commitState = complete ? DatabaseHeader::Consistent : DatabaseHeader::Writing;
  commit_.AcceptFile();
  use.Finish();
}

void TKRVDiskPageManager::FinishRollback() {
  if (!commit_.IsBeingTakenBack()) return;
  TakeBackUnfinishedCommit();
  commit_.EndRollback();
}

// Tries again to put the old content back. If the disk refuses that, too, pages are read as if it were done. The next
// change tries once more, or the next process that opens the file.
void TKRVDiskPageManager::TakeBackLater() {
  try {
    FinishRollback();
  } catch (const EKRVWriteFailure&) {
    const HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
    header_.Load();
    oldContent_.Follow(header_);
    ForgetCommittedPages();
    ++generation_;
    throw;
  }
}

void TKRVDiskPageManager::CancelChanges(TKRVSessionID session) {
  if (!HasToFinish(session)) return;
  const platform::TerminationDelay untilDone;
  ForgetChanges(session);
  if (commit_.IsPending(session)) {
    lentRemoved_.clear();
    commit_.BeginRollback();
    try {
      FinishRollback();
    } catch (const EKRVWriteFailure&) {
      TakeBackLater();
    }
  }
  HeaderUse use(*this, errors::CommitStateLocked);
  ReturnReservedPages();
  TKRVPageManager::CancelChanges(session);
  try {
    use.Finish();
  } catch (const EKRVWriteFailure&) {
    // On a full disk, the session's pages stay marked as used until somebody frees lost pages.
  }
}

// Reads from the file's header which commit was the last. While commits are held off, the header in memory is up to
// date.
TKRVDiskPageManager::LastCommit TKRVDiskPageManager::ReadLastCommit() {
  if (AreCommitsHeldOff()) return {header_.commitCounter, header_.commitState, header_.journal};
  std::array<std::byte, kLastCommitSize> bytes = {};
  if (mappedCommit_) std::memcpy(bytes.data(), mappedCommit_->Bytes().data(), kLastCommitSize);
  // When the file was cut short, the mapping has zeros, and reading says what is wrong.
  if (bytes[4] == std::byte{0})
    file_->ReadBuffer(bytes, errors::LoadDatabaseHeader,
                      start_ + DatabaseHeader::kCommitCounterOffset);
  return {Load<int32_t>(bytes.data()), std::to_integer<uint8_t>(bytes[4]),
          Load<int64_t>(&bytes[6])};
}

// Throws (DatabaseFileGone) soon after somebody has put another file in the place of a shared database, as this one is
// out of date from then on. A file that is only read may be replaced: it can be a backup, which the next one follows.
// This is asked with each record that is read, so it looks once a second: time() costs less than other clocks.
void TKRVDiskPageManager::RequirePlace() {
  if (!multiUser_ || readOnly_) return;
  const std::time_t now = std::time(nullptr);
  if (now == lookedForPlace_) return;
  file_->RequirePlace();
  lookedForPlace_ = now;
}

void TKRVDiskPageManager::CheckForCommitsOfOthers() {
  if (soleWriter_ || exclusive_) return;
  RequirePlace();
  LastCommit last = ReadLastCommit();
  // A commit that is being written changes other tables than those that the caller has locked, as
  // long as its process lives.
  const bool holdsCommitsOff = !multiUser_ && headerUses_ > 0;
  if (last.state == DatabaseHeader::Writing && !commit_.IsKnownDamaged() && file_->HasLocks() &&
      (holdsCommitsOff || !file_->IsLockedElsewhere(start_ + DatabaseLayout::kCommitLock, 2))) {
    const HeaderUse takesItBack(*this, errors::HeaderLocked);
    if (!oldContent_.IsNeeded()) commit_.RequireNoneLeftByOthers();
    last = ReadLastCommit();
  }
  const int32_t counter = last.counter;
  if (counter == knownCommits_) return;
  knownCommits_ = counter;
  ++generation_;
}

bool TKRVDiskPageManager::KnowsLastCommit() {
  RequirePlace();
  const LastCommit last = ReadLastCommit();
  return last.counter == knownCommits_ && last.state == DatabaseHeader::Consistent;
}

void TKRVDiskPageManager::RefreshIfChanged(TKRVPage& page) {
  if (memoryOnly_) throw NotInMemory();
  std::array<std::byte, 4> stored;
  ReadCommitted(stored, errors::LoadPageCounter,
                stored_.PositionOf(page.PageNo, PageHeader::kCounterOffset));
  const auto counter = Load<int32_t>(stored.data());
  const bool isReadable = !page.IsDamaged || IsCopying(page.SessionID);
  if (isReadable && counter == PageHeader::ReadChangeCounter(page.Buffer)) return;
  try {
    if (counter != PageHeader::kFreed) return InternalReadPage(page);
  } catch (...) {
    // The page is only half read: invalidate its change counter, so that the next use reads it
    // again.
    Store(page.Buffer + PageHeader::kCounterOffset, PageHeader::kFreed);
    throw;
  }
  Store(page.Buffer + PageHeader::kCounterOffset, counter);
}

}  // namespace krv
