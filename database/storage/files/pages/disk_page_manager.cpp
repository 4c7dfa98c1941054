// Header and free-space maps belong to whoever holds the database lock, a byte in the file. Under
// it they are read once, changed in memory and written once. A sole writer keeps them in memory for
// good and writes them with its commits, so that its file always shows the last commit whole.
//
// In a file with a password, the data of a page is encrypted, but never its header. Each page stays
// plain in memory.

#include "disk_page_manager.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>
#include <random>
#include <utility>

#include "code_page.h"
#include "crc32.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "memory_manager.h"
#include "retry.h"
#include "stream.h"
#include "termination_delay.h"
#include "thread_number.h"

namespace krv {
namespace {

constexpr size_t kCounterOffset = 4;  // of the change counter in a page

// Who gives up a page that others have lent writes its header. Read at that moment, it may be half old, half new.
constexpr std::chrono::milliseconds kHeaderWrite{20};

// Throws unless `accepts` takes the text as the file has it. Older programs have given it in code page 1252.
void RequirePassword(const std::string& text, auto accepts) {
  const auto older = TextFromUtf8(text);
  if (!accepts(text) && !(older && *older != text && accepts(*older)))
    throw EKRVException(errors::PasswordWrong, "Cannot open database because incorrect password");
}

bool IsWriteProtected(const std::string& fileName) {
  struct stat status;
  return stat(fileName.c_str(), &status) == 0 &&
         (status.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH)) == 0;
}

void CheckCipherType(TKRVCipherType type) {
  if (!IsCipherType(type))
    throw EKRVException(errors::DatabaseFormatInvalid, "Invalid database format");
}

}  // namespace

// Scope guard for the database lock, under which header and maps are used. Finish() writes what
// changed; without it the changes are dropped. Nested guards join the outermost.
class TKRVDiskPageManager::HeaderUse {
 public:
  enum Lock { ForOthers, Always, ForCommit };

  HeaderUse(TKRVDiskPageManager& manager, int32_t errorCode, Lock lock = ForOthers)
      : manager_(manager),
        locked_(manager.headerUses_ == 0 && (lock != ForOthers || !manager.soleWriter_)),
        isShown_(locked_ && !manager.areOthersKeptOut_),
        isForCommit_(lock == ForCommit) {
    if (locked_) {
      TKRVDatabaseFile& file = *manager.file_;
      const int64_t byte = manager.start_ + DatabaseLayout::kDatabaseLock;
      if (isShown_ && !file.LockByte(byte) && !WaitForLock(byte))
        throw EKRVException(errorCode, "Database is locked");
      try {
        if (!manager.soleWriter_) manager.ReadHeader();
        manager.TakeBackWhatOthersLeft();
        // Not before: what a killed process has left would look like a commit that goes on.
        if (isForCommit_ && isShown_ &&
            !file.LockByte(manager.start_ + DatabaseLayout::kCommitLock))
          throw EKRVException(errorCode, "Database is locked");
      } catch (...) {
        if (isShown_) file.UnlockByte(byte);
        throw;
      }
    }
    ++manager.headerUses_;
  }

  ~HeaderUse() {
    --manager_.headerUses_;
    if (!isShown_) return;
    if (isForCommit_) manager_.file_->UnlockByte(manager_.start_ + DatabaseLayout::kCommitLock);
    manager_.file_->UnlockByte(manager_.start_ + DatabaseLayout::kDatabaseLock);
    manager_.releaseNotices_.Send(DatabaseLayout::kDatabaseLock);
  }

  void Finish() {
    if (!locked_) return;
    manager_.WriteFreeSpace();
    manager_.CutTail();
  }

 private:
  bool WaitForLock(int64_t byte) const {
    TKRVDatabaseFile& file = *manager_.file_;
    const int64_t request = manager_.start_ + DatabaseLayout::kCommitRequest;
    const bool isTold = isForCommit_ && file.LockByte(request);
    const bool isLocked = RetryWithSleep(kLongestWait, [&] {
      if (file.LockByte(byte)) return true;
      manager_.releaseNotices_.Expect(DatabaseLayout::kDatabaseLock);
      return false;
    });
    if (isTold) file.UnlockByte(request);
    return isLocked;
  }

  TKRVDiskPageManager& manager_;
  const bool locked_, isShown_;
  const bool isForCommit_;
};

TKRVDiskPageManager::NoCommits::NoCommits(TKRVDiskPageManager& manager)
    : use_(std::make_unique<HeaderUse>(manager, errors::HeaderLocked)) {
  manager.CheckForCommitsOfOthers();
}
TKRVDiskPageManager::NoCommits::~NoCommits() = default;

// Whoever opens the file says so before he takes the database's lock, and reads nothing until he has it.
bool TKRVDiskPageManager::KeepOthersOut() {
  using std::chrono::steady_clock;
  if (areOthersKeptOut_) return true;
  if (readOnly_ || headerUses_ > 0 || !file_->HasLocks()) return false;
  // Mostly they stay for longer, and each try has its cost.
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

bool TKRVDiskPageManager::HoldOffCommits() {
  const int64_t lock = start_ + DatabaseLayout::kDatabaseLock;
  const int thread = ThisThread();
  if (std::ranges::find(holdCommitsOff_, thread) == holdCommitsOff_.end() &&
      file_->IsLockedElsewhere(start_ + DatabaseLayout::kCommitRequest, 1))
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
  return true;
}

void TKRVDiskPageManager::AllowCommits() {
  if (holdCommitsOff_.empty()) return;
  // It may be another thread that ends what one has begun.
  const auto own = std::ranges::find(holdCommitsOff_, ThisThread());
  holdCommitsOff_.erase(own == holdCommitsOff_.end() ? holdCommitsOff_.begin() : own);
  if (!holdCommitsOff_.empty()) return;
  --headerUses_;
  file_->UnlockByte(start_ + DatabaseLayout::kDatabaseLock);
}

// The file is copied while others go on, and has its last commit if there was none meanwhile. Otherwise what differs is
// copied again, in the end with commits held off: comparing takes a fraction of the time that writing does.
void TKRVDiskPageManager::SaveLastCommit(TKRVStream& copy) {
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
    try {
      for (int64_t at = start_ + kTogether; at < end; at += kTogether) save(at, end);
    } catch (const EKRVWriteFailure&) {
      throw;
    } catch (const EKRVException&) {
      if (unchanged) throw;
      continue;  // somebody has made the file shorter
    }
    if (unchanged) return;
    const NoCommits now(*this);
    if (isWhole && header_.commitCounter == lastCommit &&
        header_.commitState == DatabaseHeader::Consistent)
      return;
  }
}

// Creating and opening

struct TKRVDiskPageManager::OpenedFile {
  std::unique_ptr<TKRVDatabaseFile> file = std::make_unique<TKRVDatabaseFile>();
  int64_t start = 0;
  int64_t nextObjectID = DatabaseLayout::kNextObjectID;
  bool readOnly = false, multiUser = false, exclusive = false;
  DatabaseHeader header;
  TKRVPassword password;
};

TKRVDiskPageManager::TKRVDiskPageManager(OpenedFile opened)
    : TKRVPageManager(opened.header.pageSize, PageHeader::kSize),
      file_(std::move(opened.file)),
      start_(opened.start),
      nextObjectID_(opened.start + opened.nextObjectID),
      firstPage_(nextObjectID_ + 4),
      readOnly_(opened.readOnly),
      multiUser_(opened.multiUser),
      exclusive_(opened.exclusive),
      password_(std::move(opened.password)),
      cipher_(password_.Text),
      mappedCommit_(multiUser_
                        ? file_->Map(start_ + DatabaseHeader::kCommitCounterOffset, kLastCommitSize)
                        : nullptr),
      releaseNotices_(*file_,
                      mappedCommit_ ? mappedCommit_->Bytes() : std::span<const std::byte>()),
      header_(*file_, start_, opened.header),
      commit_(*file_, start_, header_),
      journal_(*file_),
      oldContent_(*file_, start_),
      knownCommits_(opened.header.commitCounter),
      encrypted_(opened.header.encrypted ? kPreparedPages * opened.header.pageSize : 0),
      freeSpace_(*this, header_) {
  LimitPageCount();
  // Little for one file; the system keeps the rest of it in memory anyway.
  const int64_t affordable = MemoryManager.GetFreeMemorySize() / (16 * header_.pageSize);
  SetMaxCachedPages(std::clamp<int64_t>(affordable, 10, 1000));
  spareCachePages_ = std::min<int64_t>(affordable, kLargestCache / header_.pageSize);
}

std::unique_ptr<TKRVDiskPageManager> TKRVDiskPageManager::CreateDatabaseFile(
    const std::string& fileName, const TKRVPassword& password, int32_t pagesPerExtent,
    int32_t pageSize, bool isComplete) {
  if (!DatabaseHeader::AreSizesPossible(pageSize, pagesPerExtent))
    throw EKRVException::CreateFmt(
        errors::DatabaseFormatInvalid,
        "Cannot create a database with %d bytes in a page and %d pages in an extent. There may be "
        "256 to 65535 bytes and 2 to 65535 pages",
        pageSize, pagesPerExtent);
  OpenedFile created;
  created.exclusive = true;
  created.password = password;
  created.header.encrypted = !password.Text.empty();
  if (!isComplete) created.header.commitState = DatabaseHeader::Writing;
  created.header.pageSize = static_cast<uint16_t>(pageSize);
  created.header.pagesPerExtent = static_cast<uint16_t>(pagesPerExtent);

  PasswordCheck check;
  if (created.header.encrypted) {
    CheckCipherType(password.CipherType);
    DatabaseCipher cipher(password.Text);
    check = PasswordCheck::Make(cipher, password.CipherType);
  }

  std::array<std::byte, DatabaseLayout::kFirstPage> bytes = {};
  const std::span all(bytes);
  created.header.Write(all.first<DatabaseHeader::kSize>());
  check.Write(all.subspan<DatabaseLayout::kPasswordCheck, PasswordCheck::kSize>());
  Store(all, DatabaseLayout::kLockArea, static_cast<int16_t>(DatabaseLayout::kLockAreaSize));
  created.file->CreateFile(fileName);
  created.file->WriteBuffer(bytes, errors::SaveNewDatabase, 0);

  std::unique_ptr<TKRVDiskPageManager> manager(new TKRVDiskPageManager(std::move(created)));
  manager->soleWriter_ = true;
  return manager;
}

std::unique_ptr<TKRVDiskPageManager> TKRVDiskPageManager::OpenDatabaseFile(
    const std::string& fileName, const TKRVPassword& password, OpenMode& mode) {
  using Access = TKRVDatabaseFile::Access;
  using Others = TKRVDatabaseFile::Others;
  if (!mode.readOnly) {
    if (IsWriteProtected(fileName)) {
      mode.readOnly = true;
      mode.multiUser = false;
    } else {
      // A single user may write only when nobody else has the file open.
      mode.isInUse = !mode.multiUser && platform::SharedFile::IsInUse(fileName);
      mode.readOnly = mode.isInUse || access(fileName.c_str(), W_OK) != 0;
    }
  }

  OpenedFile opened;
  opened.readOnly = mode.readOnly;
  opened.exclusive = mode.exclusive && !mode.readOnly;
  opened.multiUser = mode.multiUser && !opened.exclusive;
  TKRVDatabaseFile& file = *opened.file;
  file.OpenFile(fileName, mode.readOnly ? Access::Read : Access::ReadWrite,
                opened.exclusive ? Others::Nothing : Others::ReadWrite);

  opened.start = file.FindSignature();
  const int64_t lock = opened.start + DatabaseLayout::kDatabaseLock;
  if (!RetryWithSleep(kLongestWait, [&] { return file.LockByte(lock); }))
    throw EKRVException(errors::DatabaseLocked, "Database is locked");
  if (file.GetSize() < opened.start + static_cast<int64_t>(DatabaseLayout::kFirstPage))
    throw EKRVException::CreateFmt(errors::SignatureMissing,
                                   "Invalid file format. '%s' is not a database", fileName);
  std::array<std::byte, DatabaseLayout::kFirstPage> bytes;
  file.ReadBuffer(bytes, errors::LoadDatabaseHeader, opened.start);
  const int64_t fileSize = file.GetSize();
  file.UnlockByte(lock);

  const std::span all(bytes);
  opened.header = DatabaseHeader::Read(all.first<DatabaseHeader::kSize>());
  mode.isUnfinished = opened.header.commitState != DatabaseHeader::Consistent;
  mode.needsRepair = opened.header.IsOldFormat();
  const auto check =
      PasswordCheck::Read(all.subspan<DatabaseLayout::kPasswordCheck, PasswordCheck::kSize>());
  if (opened.header.encrypted) {
    CheckCipherType(check.cipherType);
    const auto accepts = [&](const std::string& text) {
      DatabaseCipher cipher(text);
      opened.password = {text, check.cipherType};
      return check.Accepts(cipher);
    };
    RequirePassword(password.Text, accepts);
  }
  const auto lockAreaSize = Load<int16_t>(all, DatabaseLayout::kLockArea);
  if (lockAreaSize < 5)
    throw EKRVException(errors::DatabaseFormatInvalid, "Invalid database format");
  opened.nextObjectID = DatabaseLayout::kLockArea + lockAreaSize;
  const int64_t usedPages = opened.header.lastUsedPage + int64_t{1};
  const int64_t firstPage = opened.start + opened.nextObjectID + 4;
  mode.isCutShort = fileSize < firstPage + usedPages * opened.header.pageSize;
  mode.needsRepair |= mode.isCutShort;
  return std::unique_ptr<TKRVDiskPageManager>(new TKRVDiskPageManager(std::move(opened)));
}

TKRVDiskPageManager::~TKRVDiskPageManager() {
  lentPages_.SaveAll();  // while the file is known to have them
  FreeGivenUpPages();
  for (size_t rest = givenUp_.size(), done; rest > 0; rest -= done)
    if ((done = std::min(rest, FreeLastGivenUpPages())) == 0) break;
  if (hasJournalRoom_ || !reserved_.IsEmpty()) {
    try {
      HeaderUse use(*this, errors::HeaderLocked);
      ReturnReservedPages();
      isTailToCut_ |= hasJournalRoom_;
      use.Finish();
    } catch (const EKRVException&) {
      // They stay marked as used: space is lost, no data.
    }
  }
  if (!HasChanges(kOnlySession) && !HasChanges(kSystemSession)) SetSoleWriter(false);
}

void TKRVDiskPageManager::CheckPassword(const std::string& text) const {
  if (header_.encrypted)
    RequirePassword(text, [&](const std::string& given) { return given == password_.Text; });
}

void TKRVDiskPageManager::SetSoleWriter(bool sole) {
  if (soleWriter_ && !sole) {
    try {
      HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
      use.Finish();
    } catch (const EKRVException&) {
      // The file shows the last commit: some free pages may count as used.
    }
  }
  if (sole && !soleWriter_ && !readOnly_) {
    // From here on the header in memory counts, and others may have written since it was read.
    CheckForCommitsOfOthers();
    const HeaderUse readsIt(*this, errors::HeaderLocked, HeaderUse::Always);
  }
  soleWriter_ = sole && !readOnly_;
}

// Header

void TKRVDiskPageManager::ReadHeader() {
  header_.Load();
  LimitPageCount();
  freeSpace_.ForgetMaps();
  if (readOnly_ || oldContent_.IsNeeded()) oldContent_.Follow(header_);
}

// Trims the page count to the file's size: a process may have died between truncating the file and
// updating the header.
void TKRVDiskPageManager::LimitPageCount() {
  if (header_.pageCount <= seenPages_) return;
  seenPages_ = PagesInFile();
  const int64_t pages = std::max<int64_t>(seenPages_, header_.lastUsedPage + int64_t{1});
  header_.pageCount = static_cast<int32_t>(std::min<int64_t>(header_.pageCount, pages));
}

// Ordered for a crash between the writes of maps and header. Bits of pages behind the last used one
// mean nothing, so the header is written first when the file grows, and last when it shrinks. Only
// new maps must be there before the header counts them.
void TKRVDiskPageManager::WriteFreeSpace() {
  if (header_.lastUsedPage > header_.Stored().lastUsedPage) {
    freeSpace_.WriteMaps(header_.Stored().lastUsedPage);
    header_.Save();
  }
  freeSpace_.WriteMaps();
  if (header_.IsChanged()) header_.Save();
}

int32_t TKRVDiskPageManager::GetPageCount() {
  const HeaderUse use(*this, errors::StateHeaderLocked);
  return header_.pageCount;
}

void TKRVDiskPageManager::TruncateFreeTail() {
  HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
  commit_.RequireNoneLeftByOthers();
  RemoveTailPages(header_.pageCount - header_.lastUsedPage - int64_t{1});
  use.Finish();
  const int64_t end = GetPagePosition(header_.pageCount);
  if (file_->GetSize() > end) file_->SetSize(end);  // failed, and now says why
}

int64_t TKRVDiskPageManager::PagesInFile() const {
  return (file_->GetSize() - firstPage_) / static_cast<int64_t>(PageSize());
}

// A header that promises pages which the file doesn't have would make it grow beyond all measure.
void TKRVDiskPageManager::RequireLastPage() const {
  if (header_.lastUsedPage >= seenPages_)
    throw EKRVException(errors::DatabaseFormatInvalid,
                        "The database is damaged: its file ends before the last page. A repair of "
                        "the database saves what is there");
}

void TKRVDiskPageManager::ExtendFile(int64_t pages) {
  const int64_t pagesInFile = seenPages_ = PagesInFile();
  RequireLastPage();
  const int64_t count = header_.pageCount + pages;
  if (count > INT32_MAX) throw EKRVException(errors::PageNotAllocated, "Invalid page number");
  if (count > pagesInFile) {
    file_->SetSize(GetPagePosition(count));
    newPages_ = std::min(newPages_, pagesInFile);
  }
  seenPages_ = std::max(pagesInFile, count);
  header_.pageCount = static_cast<int32_t>(count);
}

void TKRVDiskPageManager::RemoveTailPages(int64_t pages) {
  if (pages <= 0 || pages > header_.pageCount) return;
  const int64_t last = FindLastInUse(header_.pageCount - pages, header_.pageCount);
  if (last >= 0) {
    header_.lastUsedPage = std::max(header_.lastUsedPage, static_cast<int32_t>(last));
    return;
  }
  header_.pageCount -= static_cast<int32_t>(pages);
  isTailToCut_ = true;
}

// Header and maps may be damaged, or older than the pages, whose own headers then know better. Maps themselves
// are needed only where another page is.
bool TKRVDiskPageManager::SaysItIsInUse(int64_t pageNo) const {
  const auto number = static_cast<size_t>(pageNo);
  if (pageNo >= std::min(newPages_, seenPages_) || IsOldFormat() ||
      (number < wasFreedHere_.size() && wasFreedHere_[number]) ||
      freeSpace_.IsFreeSpacePage(static_cast<int32_t>(pageNo)))
    return false;
  return PageHeader::IsInUse(ReadStoredHeader(static_cast<int32_t>(pageNo)).data());
}

// -1 when none is.
int64_t TKRVDiskPageManager::FindLastInUse(int64_t first, int64_t end) const {
  while (end > first)
    if (SaysItIsInUse(--end)) return end;
  return -1;
}

void TKRVDiskPageManager::CountPagesInUse() {
  HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
  const int64_t end = seenPages_ = PagesInFile();
  // Mostly the file ends there, or others of its users keep the journals of their commits there.
  if (end <= header_.pageCount ||
      TKRVCommitJournal::IsAt(*file_, GetPagePosition(header_.pageCount)))
    return;
  const int64_t last = FindLastInUse(header_.pageCount, end);
  if (last < 0) return;
  header_.lastUsedPage = static_cast<int32_t>(last);
  header_.pageCount = header_.lastUsedPage + 1;
  use.Finish();
}

// Once the file's header counts them no more: a header that promises pages which the file doesn't
// have is worse than pages without use. So it is no failure either when they have to stay.
void TKRVDiskPageManager::CutTail() {
  if (header_.journal != 0 || !std::exchange(isTailToCut_, false)) return;
  try {
    const int64_t end = GetPagePosition(header_.pageCount);
    if (file_->GetSize() > end) file_->SetSize(end);
  } catch (const EKRVException&) {
  }
}

// Commits

// Also when all pages have been written, and only the header failed.
bool TKRVDiskPageManager::HasToFinish(TKRVSessionID session) const {
  return HasChanges(session) || commit_.IsPending(session);
}

void TKRVDiskPageManager::ApplyChanges(TKRVSessionID session) {
  if (!HasToFinish(session)) return;
  const platform::TerminationDelay untilDone;
  CheckForCommitsOfOthers();
  FinishRollback();
  const HeaderUse use(*this, errors::NextPageHeaderLocked, HeaderUse::ForCommit);
  commit_.RequireNoneLeftByOthers();
  commit_.RequireNoRollbackOfOthers(session);
  if (header_.commitCounter != knownCommits_) ++generation_;
  NoteLentPages(session);

  const bool needsJournal =
      header_.commitState == DatabaseHeader::Consistent && !commit_.IsPending(session);
  commit_.Begin(session, needsJournal ? KeepOldContent(session) : 0);
  const int32_t uncommitted =
      static_cast<int32_t>(GetPendingCommit(session).added + reserved_.Numbers().size());
  CountTakenPages(-uncommitted);
  const int32_t uncommittedByOthers = header_.uncommittedPages;
  const bool isSecured = std::exchange(isNextSecured_, false) && !commit_.IsKnownDamaged();
  const auto writePages = [&] {
    if (isSecured) file_->FlushFileBuffers();
    ReturnReservedPages();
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
    header_.uncommittedPages = uncommittedByOthers;
    header_.CountUncommittedPages(static_cast<int32_t>(lentRemoved_.size()));
    commit_.Finish(session);
  } catch (...) {
    commit_.Fail();
    throw;
  }
  knownCommits_ = header_.commitCounter;
  givenUp_.insert(givenUp_.end(), lentRemoved_.begin(), lentRemoved_.end());
  lentRemoved_.clear();
  CutTail();
}

// Nobody else can lend them now: the tables are locked. When a commit is tried again, some are given up already.
void TKRVDiskPageManager::NoteLentPages(TKRVSessionID session) {
  if (exclusive_) return;
  if (!commit_.IsAnyPending()) lentRemoved_.clear();
  const std::vector<int32_t> found = lentPageLocks_.FindAmong(GetPendingCommit(session).removed);
  std::vector<int32_t> all;
  std::ranges::set_union(lentRemoved_, found, std::back_inserter(all));
  lentRemoved_ = std::move(all);
}

// What the commit of a session overwrites, without the change counters of pages that it gives up.
std::vector<platform::SharedFile::ByteRange> TKRVDiskPageManager::ListOldContent(
    TKRVSessionID session) {
  constexpr size_t kMostTogether = 64;  // neighbours, which are read at once
  const PendingCommit commit = GetPendingCommit(session);
  std::vector<int32_t> freed(commit.removed.begin(), commit.removed.end());
  freed.insert(freed.end(), reserved_.Numbers().begin(), reserved_.Numbers().end());

  struct ChangedPage {
    int32_t number;
    size_t size;  // up to the last byte that changes
  };
  std::vector<ChangedPage> pages;
  for (const int32_t map : freeSpace_.ListMaps(freed)) pages.push_back({map, PageSize()});
  // Pages that are given up aren't written any more.
  std::vector<int32_t> removed(commit.removed.begin(), commit.removed.end());
  std::ranges::sort(removed);
  for (const TKRVPage* page : commit.changed)
    if (!page->IsNew && !std::ranges::binary_search(removed, page->PageNo))
      pages.push_back({page->PageNo, header_.encrypted ? PageSize() : page->ChangedEnd});
  std::ranges::sort(pages, {}, &ChangedPage::number);

  std::vector<platform::SharedFile::ByteRange> parts;
  for (size_t first = 0, last = 0; first < pages.size(); first = ++last) {
    while (last + 1 < pages.size() && pages[last + 1].number == pages[last].number + 1 &&
           last + 1 - first < kMostTogether)
      ++last;
    parts.push_back({GetPagePosition(pages[first].number),
                     GetPagePosition(pages[last].number, pages[last].size)});
  }
  return parts;
}

// Writes the journal behind all pages, and returns its place. On a full disk there is none: a commit
// that needs no new page must still be possible. But it is refused, while the old content is there,
// where overwriting takes room too, and after any other failure, which may come again in the middle
// of the commit.
int64_t TKRVDiskPageManager::KeepOldContent(TKRVSessionID session) {
  constexpr int64_t kMostRoom = 4 << 20;  // that stays for the next journal
  // Behind pages that are missing, the journal would make the file seem whole.
  if (header_.lastUsedPage >= seenPages_) return 0;
  const PendingCommit commit = GetPendingCommit(session);
  std::vector<platform::SharedFile::ByteRange> parts = ListOldContent(session);
  std::array<std::byte, DatabaseHeader::kSize> header;
  std::array<std::byte, 4> counter;
  int64_t place = GetPagePosition(header_.pageCount);
  try {
    journal_.Begin(place, PageSize());
    for (const auto& [start, end] : parts) journal_.Keep(start, static_cast<size_t>(end - start));
    // They get a counter that nobody knows: with one that they had before, others would take an older
    // version for the present one.
    for (const int32_t pageNo : commit.removed) {
      if (std::ranges::binary_search(lentRemoved_, pageNo)) {
        journal_.Keep(GetPagePosition(pageNo), PageHeader::kSize);
        continue;
      }
      Store(counter.data(), RandomChangeCounter());
      journal_.Keep(GetPagePosition(pageNo, kCounterOffset), counter);
    }
    // Taken back, the new pages are lost pages, or free.
    for (const TKRVPage* page : commit.changed)
      if (page->IsNew) journal_.Keep(GetPagePosition(page->PageNo), GetUncommittedMark());
    header_.Stored().Write(header);
    journal_.Keep(start_, header);
    isTailToCut_ |= journal_.Finish() > kMostRoom;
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
    const int64_t position = GetPagePosition(pageNo, kCounterOffset);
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
  isTailToCut_ = true;
  CutTail();
}

bool TKRVDiskPageManager::TakeBackUnfinishedCommit() {
  const HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
  if (readOnly_ && oldContent_.IsNeeded()) return !oldContent_.IsFromBeforeRestart();
  if (!readOnly_) RestoreFromJournal();
  commit_.AcceptFile();
  return !commit_.IsKnownDamaged();
}

// Both under the database lock.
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

// Where the disk refuses that twice, too, the pages are read as if it were done. The next change tries again,
// or whoever opens the file next.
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

// Between two commits, the header says which one was the last. It stays the same while commits are held off.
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

void TKRVDiskPageManager::CheckForCommitsOfOthers() {
  if (soleWriter_ || exclusive_) return;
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
  const LastCommit last = ReadLastCommit();
  return last.counter == knownCommits_ && last.state == DatabaseHeader::Consistent;
}

void TKRVDiskPageManager::RefreshIfChanged(TKRVPage& page) {
  if (memoryOnly_) throw NotInMemory();
  std::array<std::byte, 4> stored;
  ReadCommitted(stored, errors::LoadPageCounter, GetPagePosition(page.PageNo, kCounterOffset));
  const auto counter = Load<int32_t>(stored.data());
  const bool isReadable = !page.IsDamaged || IsCopying(page.SessionID);
  if (isReadable && counter == PageHeader::ReadChangeCounter(page.Buffer)) return;
  try {
    if (counter != PageHeader::kFreed) return InternalReadPage(page);
  } catch (...) {
    // The page is only half read: invalidate its change counter, so that the next use reads it
    // again.
    Store(page.Buffer + kCounterOffset, PageHeader::kFreed);
    throw;
  }
  Store(page.Buffer + kCounterOffset, counter);
}

// Pages

void TKRVDiskPageManager::SetCopying(TKRVSessionID session, bool isCopying) {
  if (isCopying)
    copying_.push_back(session);
  else if (const auto found = std::ranges::find(copying_, session); found != copying_.end())
    copying_.erase(found);
}

int64_t TKRVDiskPageManager::GetPagePosition(int64_t pageNo, size_t offset) const {
  if (pageNo < 0)
    throw EKRVException::CreateFmt(errors::PageNumberInvalid, "Invalid PageNo = %d", pageNo);
  return firstPage_ + pageNo * static_cast<int64_t>(PageSize()) + static_cast<int64_t>(offset);
}

// Neighbours are read at once, with all that lies between their headers: that costs less than reading each.
void TKRVDiskPageManager::ForEachHeader(
    TKRVSessionID session, std::span<const int32_t> pages,
    const std::function<void(int32_t pageNo, const std::byte* header)>& visit) {
  constexpr size_t kMost = 64;
  std::vector<std::byte> bytes;
  for (size_t first = 0, end; first < pages.size(); first = end) {
    for (end = first + 1;
         end < pages.size() && end - first < kMost && pages[end] == pages[end - 1] + 1;)
      ++end;
    const auto read = [&](size_t from, size_t to) {
      const std::span place = std::span(bytes).subspan(
          (from - first) * PageSize(), (to - 1 - from) * PageSize() + PageHeader::kSize);
      try {
        ReadCommitted(place, errors::LoadPage, GetPagePosition(pages[from]));
        return true;
      } catch (const EKRVException&) {
        std::ranges::fill(place, std::byte{0});
        return false;
      }
    };
    bytes.resize((end - first) * PageSize());
    if (!read(first, end))
      for (size_t i = first; i < end; ++i) read(i, i + 1);
    for (size_t i = first; i < end; ++i) {
      if (IsInMemory(session, pages[i]))
        visit(pages[i], GetPage(session, pages[i], PageType::Any).Header());
      else
        visit(pages[i], &bytes[(i - first) * PageSize()]);
    }
  }
}

void TKRVDiskPageManager::RemovePage(TKRVSessionID session, int32_t pageNo) {
  freeSpace_.CheckNotFreeSpacePage(pageNo);
  lentPages_.SaveBeforeRemoving(pageNo);
  TKRVPageManager::RemovePage(session, pageNo);
}

void TKRVDiskPageManager::InternalAddPage(TKRVPage& page) {
  FinishRollback();
  commit_.RequireNoRollbackOfOthers(page.SessionID);
  AllocBuffer(page);
  std::memset(page.Buffer, 0, PageSize());
  if (reserved_.IsEmpty()) ReservePages();
  page.PageNo = reserved_.Take();
}

void TKRVDiskPageManager::ReadPages(TKRVSessionID session, std::span<const int32_t> pages,
                                    std::span<std::byte> images) {
  const auto isOnlyInFile = [&](size_t i) {
    return !header_.encrypted && !memoryOnly_ && !IsInMemory(session, pages[i]);
  };
  std::optional<HeaderUse> noCommits;
  if (!multiUser_ && headerUses_ == 0) noCommits.emplace(*this, errors::HeaderLocked);
  for (size_t first = 0, end; first < pages.size(); first = end) {
    std::byte* const image = images.data() + first * PageSize();
    end = first + 1;
    if (!isOnlyInFile(first)) {
      std::memcpy(image, GetPage(session, pages[first], PageType::Blobs).Header(), PageSize());
      continue;
    }
    while (end < pages.size() && pages[end] == pages[end - 1] + 1 && isOnlyInFile(end)) ++end;
    ReadCommitted({image, (end - first) * PageSize()}, errors::LoadPage,
                  GetPagePosition(pages[first]));
    for (size_t i = first; i < end; ++i) CheckType(images.data() + i * PageSize(), PageType::Blobs);
  }
}

// Pages that are lent

TKRVLentPages* TKRVDiskPageManager::Lender(TKRVSessionID session, int32_t firstPage) {
  if (commit_.IsKnownDamaged() || oldContent_.IsNeeded()) return nullptr;
  if (soleWriter_)
    return HasToFinish(kOnlySession) || HasToFinish(kSystemSession) ? nullptr : &lentPages_;
  if (IsChangedBy(session, firstPage) || (readOnly_ && AreManyPagesLost())) return nullptr;
  FreeGivenUpPages();
  return &lentPages_;
}

// Who may only read the file can't free what is given up while he has it. Mostly another one does, but some programs write
// the file for a moment only.
bool TKRVDiskPageManager::AreManyPagesLost() const {
  std::array<std::byte, 4> count;
  file_->ReadBuffer(count, errors::LoadDatabaseHeader,
                    start_ + DatabaseHeader::kUncommittedPagesOffset);
  return Load<int32_t>(count.data()) > header_.pageCount / 8;
}

void TKRVDiskPageManager::ReadLentPages(int32_t first, std::span<std::byte> images) const {
  file_->ReadBuffer(images, errors::LoadPage, GetPagePosition(first));
  std::optional<DatabaseCipher> cipher;  // of this thread
  if (header_.encrypted) cipher.emplace(password_.Text);
  const auto isOfValue = [](const std::byte* header) {
    return PageHeader::ReadType(header) == PageType::Blobs || GivenUpMark::IsAt(header);
  };
  for (size_t at = 0; at < images.size(); at += PageSize(), ++first) {
    std::byte* const image = &images[at];
    if (!isOfValue(image) &&
        !RetryWithSleep(kHeaderWrite, [&] { return isOfValue(ReadStoredHeader(first).data()); }))
      CheckType(image, PageType::Blobs);
    if (cipher && !Decrypt(*cipher, image)) FailDecrypted(first);
  }
}

std::array<std::byte, PageHeader::kSize> TKRVDiskPageManager::ReadStoredHeader(
    int32_t pageNo) const {
  std::array<std::byte, PageHeader::kSize> header;
  file_->ReadBuffer(header, errors::LoadPage, GetPagePosition(pageNo));
  return header;
}

std::optional<int32_t> TKRVDiskPageManager::FindValueCounter(int32_t pageNo) const noexcept {
  try {
    const auto header = ReadStoredHeader(pageNo);
    if (PageHeader::ReadType(header.data()) == PageType::Blobs &&
        PageHeader::ReadChangeCounter(header.data()) != PageHeader::kFreed)
      return PageHeader::ReadChangeCounter(header.data());
  } catch (const EKRVException&) {
  }
  return {};
}

void TKRVDiskPageManager::RequireLentPage(int32_t pageNo, int32_t changeCounter) const {
  const auto isAsLent = [&] {
    const auto header = ReadStoredHeader(pageNo);
    return GivenUpMark::IsAt(header.data())
               ? GivenUpMark::ReadFormerCounter(header.data()) == changeCounter
               : PageHeader::ReadChangeCounter(header.data()) == changeCounter;
  };
  if (!RetryWithSleep(kHeaderWrite, isAsLent))
    throw EKRVException(errors::BlobUnreadable,
                        "Cannot read BLOB field value. A program with an older version of the "
                        "database engine has changed or deleted it meanwhile");
}

bool TKRVDiskPageManager::IsGivenUp(int32_t pageNo) const noexcept {
  try {
    return GivenUpMark::IsAt(ReadStoredHeader(pageNo).data());
  } catch (const EKRVException&) {
    return false;
  }
}

// Who gives pages up while others have them lent looks for their end now and then, and so does who returns them. Either may
// be gone by then, and both may find the same.
void TKRVDiskPageManager::FreeGivenUpPages() {
  constexpr std::chrono::milliseconds kPause{100};
  if (headerUses_ > 0 || readOnly_) return;
  const std::vector<int32_t> returned = lentPages_.TakeGivenUp();
  givenUp_.insert(givenUp_.end(), returned.begin(), returned.end());
  const auto now = std::chrono::steady_clock::now();
  if (givenUp_.empty() || now - lookedForGivenUp_ < kPause) return;
  lookedForGivenUp_ = now;
  FreeLastGivenUpPages();
}

// At the end of the list. Those that somebody still has come to its front. Returns how many it has looked at: never many,
// as others can't commit meanwhile.
size_t TKRVDiskPageManager::FreeLastGivenUpPages() {
  constexpr size_t kMost = 8192;
  const size_t rest = givenUp_.size() - std::min(givenUp_.size(), kMost);
  const std::vector<int32_t> pages(givenUp_.begin() + static_cast<ptrdiff_t>(rest), givenUp_.end());
  try {
    HeaderUse use(*this, errors::HeaderLocked);
    // A commit that isn't finished may be taken back.
    if (header_.commitState != DatabaseHeader::Consistent) return 0;
    const std::vector<int32_t> lent = lentPageLocks_.FindAmong(pages);
    for (const int32_t pageNo : pages)
      if (!std::ranges::binary_search(lent, pageNo) && freeSpace_.IsPageUsed(pageNo) &&
          IsGivenUp(pageNo)) {
        freeSpace_.FreePage(pageNo);
        header_.CountUncommittedPages(-1);
      }
    use.Finish();
    givenUp_.resize(rest);
    givenUp_.insert(givenUp_.begin(), lent.begin(), lent.end());
    return pages.size();
  } catch (const EKRVException&) {
    return 0;  // they stay marked as used: until the next time, or until somebody opens the file alone
  }
}

void TKRVDiskPageManager::ReservePages() {
  FreeGivenUpPages();
  HeaderUse use(*this, errors::HeaderLocked);
  commit_.RequireNoneLeftByOthers();
  std::vector<int32_t> pages{freeSpace_.AllocatePage()};
  const size_t wanted = soleWriter_ ? 1 : reserved_.CountWanted();
  // The file doesn't grow for pages that nobody may need.
  while (pages.size() < wanted && header_.lastUsedPage + int64_t{2} < header_.pageCount)
    pages.push_back(freeSpace_.AllocatePage());
  // Alone, the file says so only with a commit.
  if (!soleWriter_) {
    const std::vector<std::byte> empty(PageSize());
    MarkUncommitted(pages, [&](size_t) { return std::span(empty); });
    CountTakenPages(static_cast<int32_t>(pages.size()));
  }
  use.Finish();
  // Before the file says that they are used, another process may take them.
  reserved_.Add(pages);
}

void TKRVDiskPageManager::FreeLostPages() {
  HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
  commit_.RequireNoneLeftByOthers();
  const auto isLost = [&](int32_t pageNo) {
    if (freeSpace_.IsFreeSpacePage(pageNo) || !freeSpace_.IsPageUsed(pageNo)) return false;
    const auto header = ReadStoredHeader(pageNo);
    return std::ranges::equal(header, GetUncommittedMark()) ||
           GivenUpMark::IsRecentAt(header.data());
  };
  // Most are at the end, where the file grew for them.
  for (int32_t pageNo = header_.lastUsedPage; pageNo >= 0 && header_.uncommittedPages > 0; --pageNo)
    if (isLost(pageNo)) {
      freeSpace_.FreePage(pageNo);
      header_.CountUncommittedPages(-1);
    }
  header_.uncommittedPages = 0;
  use.Finish();
}

// Under the database lock.
void TKRVDiskPageManager::ReturnReservedPages() {
  if (commit_.IsLeftByOthers()) return reserved_.Forget();
  CountTakenPages(-static_cast<int32_t>(reserved_.Numbers().size()));
  reserved_.GiveBack(freeSpace_);
}

void TKRVDiskPageManager::InternalRemovePage(int32_t pageNo) {
  HeaderUse use(*this, errors::CommitStateLocked);
  if (commit_.IsLeftByOthers()) return;
  if (std::ranges::binary_search(lentRemoved_, pageNo)) {
    auto header = ReadStoredHeader(pageNo);
    GivenUpMark::Make(header);
    return file_->WriteBuffer(header, errors::SavePageCounter, GetPagePosition(pageNo));
  }
  std::array<std::byte, 4> freed;
  Store(freed.data(), PageHeader::kFreed);
  file_->WriteBuffer(freed, errors::SavePageCounter, GetPagePosition(pageNo, kCounterOffset));
  const auto number = static_cast<size_t>(pageNo);
  if (number >= wasFreedHere_.size()) wasFreedHere_.resize(number + 1);
  wasFreedHere_[number] = true;
  freeSpace_.FreePage(pageNo);
  CountTakenPages(-1);
  use.Finish();
}

// Who has no table locks holds commits off while it reads, be it only one page. So does who reads around
// an interrupted commit, which others may take back.
void TKRVDiskPageManager::ReadCommitted(std::span<std::byte> bytes, int32_t errorCode,
                                        int64_t position) {
  std::optional<HeaderUse> noCommits;
  if ((!multiUser_ || oldContent_.IsNeeded()) && headerUses_ == 0)
    noCommits.emplace(*this, errors::HeaderLocked);
  file_->ReadBuffer(bytes, errorCode, position);
  oldContent_.PutInto(bytes, position);
}

void TKRVDiskPageManager::ReadPlainPage(TKRVPage& page) {
  AllocBuffer(page);
  ReadCommitted({page.Buffer, PageSize()}, errors::LoadPage, GetPagePosition(page.PageNo));
}

// A single pass through a table leaves the cache small; pages that are wanted again make it grow.
void TKRVDiskPageManager::GrowCacheIfReadBefore(int32_t pageNo) {
  if (pageNo < 0 || spareCachePages_ <= 0) return;
  const auto number = static_cast<size_t>(pageNo);
  if (number >= wasRead_.size()) wasRead_.resize(number + 1);
  if (wasRead_[number]) {
    SetMaxCachedPages(MaxCachedPages() + 1);
    --spareCachePages_;
  }
  wasRead_[number] = true;
}

void TKRVDiskPageManager::InternalReadPage(TKRVPage& page) {
  if (memoryOnly_) throw NotInMemory();
  if (page.PageNo >= 0) freeSpace_.CheckNotFreeSpacePage(page.PageNo);
  ReadPlainPage(page);
  GrowCacheIfReadBefore(page.PageNo);
  if (!header_.encrypted) return;
  const PageHeader header = PageHeader::Read(page.Buffer);
  const bool isReadable = IsCipherType(static_cast<TKRVCipherType>(header.cipherType));
  // A process that was killed while it wrote may have left the end of a page as it was. What lists
  // and counts records is checked as it is used, so a copy of a damaged file can make do with it.
  const bool isContent = header.type == PageType::Records || header.type == PageType::Blobs;
  page.IsDamaged = !Decrypt(cipher_, page.Buffer);
  if (page.IsDamaged && (!isReadable || isContent || !IsCopying(page.SessionID)))
    FailDecrypted(page.PageNo);
}

// A page as the file has it. False when it is damaged.
bool TKRVDiskPageManager::Decrypt(DatabaseCipher& cipher, std::byte* page) const {
  const PageHeader header = PageHeader::Read(page);
  const std::span data(page + PageHeader::kSize, PageDataSize());
  return cipher.Decrypt(static_cast<TKRVCipherType>(header.cipherType), data) &&
         CRC32(0, data) == header.dataCrc;
}

void TKRVDiskPageManager::FailDecrypted(int32_t pageNo) {
  throw EKRVException::CreateFmt(errors::PageChecksumWrong,
                                 "Decrypt page error. Check CRC failed. PageNo: %d", pageNo);
}

void TKRVDiskPageManager::CountChange(TKRVPage& page) {
  PageHeader header{.changeCounter = Load<int32_t>(page.Buffer + kCounterOffset)};
  header.CountChange();
  Store(page.Buffer + kCounterOffset, header.changeCounter);
}

// Pages are encrypted side by side: eight take little longer than one.
void TKRVDiskPageManager::PrepareWrites(std::span<TKRVPage* const> pages) {
  prepared_.clear();
  if (!header_.encrypted) return;
  std::array<CodedCopy, kPreparedPages> copies;
  for (TKRVPage* page : pages) {
    if (!page->EncryptOnWrite) continue;
    copies[prepared_.size()] = {
        page->Buffer + PageHeader::kSize,
        encrypted_.data() + prepared_.size() * PageSize() + PageHeader::kSize};
    prepared_.push_back(page);
  }
  if (!cipher_.EncryptPages(password_.CipherType, PageDataSize(),
                            std::span(copies).first(prepared_.size())))
    throw EKRVException(errors::EncryptionFailed, "Cannot encrypt pages");
}

std::array<std::byte, PageHeader::kSize> TKRVDiskPageManager::MakeValueHeader() {
  std::array<std::byte, PageHeader::kSize> bytes;
  PageHeader{.changeCounter = RandomChangeCounter(), .type = PageType::Blobs}.Write(bytes.data());
  return bytes;
}

bool TKRVDiskPageManager::StoreEarly(std::span<TKRVPage* const> pages) {
  if (header_.encrypted) return false;
  std::vector<int32_t> numbers;
  for (const TKRVPage* page : pages) numbers.push_back(page->PageNo);
  const auto dataOf = [&](size_t i) { return std::span(pages[i]->Buffer, PageSize()); };
  // A file that needs a repair, as a copy does until it is complete, is no better for marks.
  const bool isFinal = commit_.IsKnownDamaged();
  try {
    isFinal ? WritePages(numbers, MakeValueHeader(), dataOf) : MarkUncommitted(numbers, dataOf);
  } catch (const EKRVException&) {
    return false;  // the commit will try again, and say why it fails
  }
  if (isFinal)
    for (TKRVPage* page : pages) page->ChangedEnd = 0;
  return true;
}

void TKRVDiskPageManager::MarkUncommitted(std::span<const int32_t> pages, auto dataOf) {
  WritePages(pages, GetUncommittedMark(), dataOf);
}

// `dataOf`(i) is a whole page, and has `header` in place of its own. Neighbours are written at once.
void TKRVDiskPageManager::WritePages(std::span<const int32_t> pages,
                                     std::span<const std::byte, PageHeader::kSize> header,
                                     auto dataOf) {
  constexpr size_t kMost = 64;
  for (size_t first = 0, end; first < pages.size(); first = end) {
    neighbours_.clear();
    for (end = first; end < pages.size() && end - first < kMost &&
                      pages[end] == pages[first] + static_cast<int32_t>(end - first);
         ++end) {
      neighbours_.insert(neighbours_.end(), header.begin(), header.end());
      const std::span<const std::byte> data = dataOf(end).subspan(header.size());
      neighbours_.insert(neighbours_.end(), data.begin(), data.end());
    }
    file_->WriteBuffer(neighbours_, errors::SavePageCounter, GetPagePosition(pages[first]));
  }
}

void TKRVDiskPageManager::InternalWritePage(TKRVPage& page) {
  if (!page.Buffer) {
    if (page.ChangedEnd > 0)
      file_->WriteBuffer(MakeValueHeader(), errors::SavePage, GetPagePosition(page.PageNo));
    return;
  }
  CountChange(page);
  std::span<const std::byte> image(page.Buffer, page.ChangedEnd);
  if (header_.encrypted && page.EncryptOnWrite) {
    const size_t place = std::ranges::find(prepared_, &page) - prepared_.begin();
    const std::span stored = std::span(encrypted_).subspan(place * PageSize(), PageSize());
    PageHeader header = PageHeader::Read(page.Buffer);
    header.cipherType = static_cast<uint8_t>(password_.CipherType);
    header.dataCrc = CRC32(0, {page.Buffer + PageHeader::kSize, PageDataSize()});
    header.Write(stored.data());
    image = stored;
  }
  file_->WriteBuffer(image, errors::EncryptionFailed, GetPagePosition(page.PageNo));
}

void TKRVDiskPageManager::InitPage(TKRVPage& page, PageType type) const {
  AllocBuffer(page);
  std::memset(page.Buffer, 0, PageSize());
  PageHeader{.type = type}.Write(page.Buffer);
}

void TKRVDiskPageManager::WriteMapPage(TKRVPage& page) {
  CountChange(page);
  file_->WriteBuffer({page.Buffer, PageSize()}, errors::EncryptionFailed,
                     GetPagePosition(page.PageNo));
}

void TKRVDiskPageManager::ReadPagePart(int32_t pageNo, size_t offset, std::span<std::byte> buffer) {
  if (offset + buffer.size() > PageSize())
    throw EKRVException::CreateFmt(errors::PageReadOffsetInvalid,
                                   "Error - invalid page offset = %d, page size = %d",
                                   offset + buffer.size(), PageSize());
  ReadCommitted(buffer, errors::LoadPage, GetPagePosition(pageNo, offset));
}

void TKRVDiskPageManager::WritePagePart(int32_t pageNo, size_t offset,
                                        std::span<const std::byte> data) {
  if (offset + data.size() > PageSize())
    throw EKRVException::CreateFmt(errors::PageWriteOffsetInvalid,
                                   "Error - invalid page offset = %d, page size = %d",
                                   offset + data.size(), PageSize());
  file_->WriteBuffer(data, errors::SavePage, GetPagePosition(pageNo, offset));
}

bool TKRVDiskPageManager::LockPageByte(int32_t pageNo, size_t offset, size_t count) {
  return file_->LockByte(GetPagePosition(pageNo, offset), static_cast<int64_t>(count));
}
bool TKRVDiskPageManager::UnlockPageByte(int32_t pageNo, size_t offset, size_t count) {
  return file_->UnlockByte(GetPagePosition(pageNo, offset), static_cast<int64_t>(count));
}
bool TKRVDiskPageManager::IsPageByteLockedElsewhere(int32_t pageNo, size_t offset, size_t count) {
  return file_->IsLockedElsewhere(GetPagePosition(pageNo, offset), static_cast<int64_t>(count));
}
std::vector<size_t> TKRVDiskPageManager::FindPageBytesLockedElsewhere(int32_t pageNo, size_t offset,
                                                                      size_t count) {
  const int64_t page = GetPagePosition(pageNo);
  std::vector<size_t> bytes;
  for (const auto& [start, end] :
       file_->FindLocksElsewhere(page + static_cast<int64_t>(offset), static_cast<int64_t>(count)))
    for (int64_t byte = start; byte < end; ++byte)
      bytes.push_back(static_cast<size_t>(byte - page));
  return bytes;
}

// Object IDs

int32_t TKRVDiskPageManager::GetNextObjectID(int32_t known) {
  if (lastObjectID_) return ++*lastObjectID_;
  if (!RetryWithSleep(kLongestWait, [&] { return file_->LockByte(nextObjectID_); }))
    throw EKRVException(errors::NextObjectIDLocked,
                        "Cannot get NextObjectID. File area is Locked.");
  struct Unlocker {
    TKRVDiskPageManager& manager;
    ~Unlocker() { manager.file_->UnlockByte(manager.nextObjectID_); }
  } const unlocker{*this};

  std::array<std::byte, 4> bytes;
  file_->ReadBuffer(bytes, errors::LoadNextObjectID, nextObjectID_);
  auto last = Load<uint32_t>(bytes.data());
  if (last <= INT32_MAX) last = std::max(last, static_cast<uint32_t>(known));
  const auto id = static_cast<int32_t>(last + 1);
  if (readOnly_)
    return *(lastObjectID_ = id + static_cast<int32_t>(std::random_device{}() % 10000));
  Store(bytes.data(), id);
  file_->WriteBuffer(bytes, errors::SaveNextObjectID, nextObjectID_);
  return id;
}

}  // namespace krv
