// The pages of a database file, shared with other processes.
//
// A commit writes the session's pages between two writes of the header, which say that a commit is
// under way and that it is done. Before, it keeps the old content of the pages in a journal: when a
// process ends in between, the next one that opens the file takes the commit back.
#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <ctime>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "commit_journal.h"
#include "database_file.h"
#include "database_header.h"
#include "disk_commit.h"
#include "file_end.h"
#include "file_header.h"
#include "free_space.h"
#include "lent_page_locks.h"
#include "lent_pages.h"
#include "old_content.h"
#include "page_manager.h"
#include "release_notices.h"
#include "reserved_pages.h"
#include "stored_pages.h"

namespace krv {

class TKRVStream;

class TKRVDiskPageManager : public TKRVPageManager {
  class HeaderUse;

 public:
  // A new file with no page yet, used by nobody else until the manager goes.
  static std::unique_ptr<TKRVDiskPageManager> CreateDatabaseFile(const std::string& fileName,
                                                                 const TKRVPassword& password,
                                                                 int32_t pagesPerExtent,
                                                                 int32_t pageSize,
                                                                 bool isComplete = true);
  // Whether nothing was ever committed to the file: a program ended while it made the database.
  bool IsWithoutCommit() const { return header_.commitCounter == 0; }

  // How to open a file, and after that how it was opened.
  struct OpenMode {
    bool multiUser = false;     // others may write it too; cleared for a write-protected file
    bool exclusive = false;     // others may not even open it
    bool readOnly = false;      // set when the file can't be written
    bool isInUse = false;       // found: a single user came to a file that others have open
    bool isUnfinished = false;  // found: a commit was interrupted
    bool isCutShort = false;    // found: pages are missing
    bool needsRepair = false;   // found: pages are missing, or the format is old
  };
  // Throws for a wrong password (PasswordWrong) and for a file that is no database
  // (SignatureMissing, DatabaseFormatInvalid).
  static std::unique_ptr<TKRVDiskPageManager> OpenDatabaseFile(const std::string& fileName,
                                                               const TKRVPassword& password,
                                                               OpenMode& mode);
  ~TKRVDiskPageManager() override;

  // Marks a session that copies the whole file, which may be damaged. Damaged encrypted pages are then read as they
  // are, if they hold lists or counts. Code that reads for a session asks IsCopying, and goes on where it would
  // otherwise throw.
  void SetCopying(TKRVSessionID session, bool isCopying);
  bool IsCopying(TKRVSessionID session) const {
    return std::ranges::find(copying_, session) != copying_.end();
  }

  bool IsShared() const { return multiUser_; }
  bool IsExclusive() const { return exclusive_; }  // nobody else has the file open
  const TKRVPassword& GetPassword() const { return password_; }
  // For sessions that connect when the file is open already. Throws as OpenDatabaseFile does.
  void CheckPassword(const std::string& text) const;
  int64_t StartInFile() const { return start_; }
  int32_t PagesPerExtent() const { return header_.pagesPerExtent; }
  bool IsOldFormat() const { return header_.IsOldFormat(); }
  TKRVDatabaseFile& File() { return *file_; }

  // Says that no other process will write while this manager lives: what it knows of the file stays
  // true, and page allocation reaches the file with the next commit.
  void SetSoleWriter(bool sole);
  bool IsSoleWriter() const { return soleWriter_; }

  // Finds out whether pages in memory may be outdated. Pages are only read under a lock that keeps others from
  // committing changes of them, as a page that is written meanwhile could be read half old, half new. Call this each
  // time such a lock was taken. If a process ended in the middle of a commit, that is taken back first. Throws
  // (CommitUnfinished) when it can't be.
  void CheckForCommitsOfOthers();

  // Changes whenever CheckForCommitsOfOthers has found one.
  uint32_t CommitsOfOthers() const { return generation_; }
  int32_t LastKnownCommit() const { return knownCommits_; }  // also of this process

  // Scope guard that holds off all commits, for readers that have no table lock. Hold it only
  // briefly.
  class NoCommits {
   public:
    explicit NoCommits(TKRVDiskPageManager& manager);
    ~NoCommits();

   private:
    const std::unique_ptr<HeaderUse> use_;
  };

  // Keeps other processes from opening the file while a short statement runs, so that its locks needn't be shown to
  // them. False when one has the file open. One try.
  bool KeepOthersOut();
  void LetOthersIn();
  bool AreOthersKeptOut() const { return areOthersKeptOut_; }

  // Holds off all commits during a statement or a longer task, for a file whose single user takes no table locks.
  // Counted; one try each. A thread that begins to hold commits off lets one waiting commit go first, even while other
  // threads hold it off: otherwise they could do so in turns for ever.
  bool HoldOffCommits();
  void AllowCommits();
  bool AreCommitsHeldOff() const { return !holdCommitsOff_.empty(); }

  // Writes the database to an empty stream, as its last commit left it. Others can commit meanwhile; only where they do
  // so all the time are commits held off in the end. Until then, `goesOn` is called about a hundred times in each pass
  // over the file. If it returns false, saving ends, and so does this function, with false.
  bool SaveLastCommit(TKRVStream& copy, const std::function<bool()>& goesOn);

  // Reads whole pages of values, without adding them to the cache.
  void ReadPages(TKRVSessionID session, std::span<const int32_t> pages,
                 std::span<std::byte> images);

  // Lends the pages of a value, so that a result needn't copy it. Null where their content may change: the file is
  // damaged, or the value, which begins with `firstPage`, has yet to be committed, and may be rolled back.
  TKRVLentPages* Lender(TKRVSessionID session, int32_t firstPage);

  // Calls `visit`(page number, header) for these pages, as the session sees them, without bringing them into
  // memory. Of a page that can't be read, the header has only zeros.
  void ForEachHeader(TKRVSessionID session, std::span<const int32_t> pages,
                     const std::function<void(int32_t pageNo, const std::byte* header)>& visit);

  int32_t GetPageCount() override;
  int64_t PagesInFile() const { return stored_.Count(); }
  void RemovePage(TKRVSessionID session, int32_t pageNo) override;
  void ApplyChanges(TKRVSessionID session) override;
  // Flushes each step of the next commit to the disk before the next step begins, so that it can be
  // taken back even after the system went down. Meant for changes on which whole tables rest:
  // otherwise, pages reach the disk in any order.
  void SecureNextCommit() { isNextSecured_ = true; }
  void CancelChanges(TKRVSessionID session) override;
  // When a commit fails after it has begun to write, the file is whole again once the same session
  // commits once more or rolls back. On a full disk there may be no journal: then only the former.
  bool CanRollBack() const { return commit_.CanRollBack(); }
  // Puts back what an interrupted commit has overwritten. A file that may only be read stays as it is, and is read as
  // if the old content had been put back. False when the file needs a repair.
  bool TakeBackUnfinishedCommit();
  // Corrects a page count that is too small, as a power failure may leave an older header. Call it before the first
  // change, which would overwrite or cut off the pages that aren't counted.
  void CountPagesInUse();

  void SetComplete(bool complete);  // an incomplete file needs a repair, whatever is committed
  void TruncateFreeTail();          // gives all free pages at the end of the file back

  // Lost pages are those that processes took for transactions, or gave up while others read them, and left behind when
  // they ended. Free them only when nobody else uses the file: they may be pages of others.
  bool MayHaveLostPages() const;
  void FreeLostPages();

  // IDs for tables, fields, indexes and constraints, above one that is `known` to be used. A read-only file
  // can't remember them: there they count on from a random number and are unique in this manager.
  int32_t GetNextObjectID(int32_t known = 0);

  // Bytes of a page as they are in the file, bypassing the cache and encryption. `offset` counts
  // from the page header. Throws (PageReadOffsetInvalid, PageWriteOffsetInvalid) beyond the page.
  void ReadPagePart(int32_t pageNo, size_t offset, std::span<std::byte> buffer);
  void WritePagePart(int32_t pageNo, size_t offset, std::span<const std::byte> data);

  // Locks on such bytes. One try each.
  bool LockPageByte(int32_t pageNo, size_t offset, size_t count = 1);
  bool UnlockPageByte(int32_t pageNo, size_t offset, size_t count = 1);
  bool IsPageByteLockedElsewhere(int32_t pageNo, size_t offset, size_t count);
  std::vector<size_t> FindPageBytesLockedElsewhere(int32_t pageNo, size_t offset, size_t count);

  TKRVReleaseNotices& ReleaseNotices() { return releaseNotices_; }

 protected:
  void InternalAddPage(TKRVPage& page) override;
  void InternalRemovePage(int32_t pageNo) override;
  void InternalReadPage(TKRVPage& page) override;
  void PrepareWrites(std::span<TKRVPage* const> pages) override;
  void InternalWritePage(TKRVPage& page) override;
  bool StoreEarly(std::span<TKRVPage* const> pages) override;
  void RefreshIfChanged(TKRVPage& page) override;
  bool KnowsLastCommit() override;

 private:
  friend class TKRVDatabaseFreeSpaceManager;
  using PageUse = TKRVDatabaseFreeSpaceManager::Use;
  struct OpenedFile;

  explicit TKRVDiskPageManager(OpenedFile opened);

  struct LastCommit {
    int32_t counter;
    uint8_t state;
    int64_t journal;
  };
  static constexpr size_t kLastCommitSize = 14;
  LastCommit ReadLastCommit();
  bool GivesWayToCommit();
  void RequirePlace();

  void ReadHeader();
  void WriteFreeSpace();
  void ReservePages();
  void ReturnReservedPages();
  void ReadCommitted(std::span<std::byte> bytes, int32_t errorCode, int64_t position);
  void ReadPlainPage(TKRVPage& page);
  static std::array<std::byte, PageHeader::kSize> MakeValueHeader();
  static std::array<std::byte, PageHeader::kSize> MakeFreedHeader();
  void WritePages(std::span<const int32_t> pages,
                  std::span<const std::byte, PageHeader::kSize> header, auto dataOf);
  static void CountChange(TKRVPage& page);

  // For the free-space manager, whose maps bypass the cache.
  void InitPage(TKRVPage& page, PageType type) const;
  void ReadMapPage(TKRVPage& page) { ReadPlainPage(page); }
  void WriteMapPage(TKRVPage& page);

  void WriteFreed(int32_t pageNo);
  void EraseFormerUse(int32_t pageNo);
  void NoteLentPages(TKRVSessionID session);
  bool FreeGivenUpPages();

  bool HasToFinish(TKRVSessionID session) const;
  std::vector<platform::SharedFile::ByteRange> ListOldContent(TKRVSessionID session);
  int64_t KeepOldContent(TKRVSessionID session);
  void CutJournal();
  void TakeBackWhatOthersLeft();
  void RestoreFromJournal();
  void FinishRollback();
  void TakeBackLater();

  const std::unique_ptr<TKRVDatabaseFile> file_;
  const int64_t start_;  // of the database in the file
  const int64_t nextObjectID_;
  const bool readOnly_, multiUser_, exclusive_;
  bool soleWriter_ = false;
  bool isNextSecured_ = false;
  const TKRVPassword password_;
  DatabaseCipher cipher_;
  const TKRVStoredPages stored_;
  // The last commit in the header, mapped: in a shared file, it is checked with each record that is
  // read.
  const std::unique_ptr<platform::FileMapping> mappedCommit_;
  TKRVReleaseNotices releaseNotices_;

  TKRVFileHeader header_;
  int headerUses_ = 0;
  bool areOthersKeptOut_ = false;
  std::chrono::steady_clock::time_point othersSeenAt_ = {};
  std::vector<int> holdCommitsOff_;      // threads, one entry for each call
  std::optional<int32_t> gaveWayAfter_;  // the last commit then, see HoldOffCommits
  TKRVDiskCommit commit_;
  TKRVCommitJournal journal_;
  TKRVOldContent oldContent_;            // for a file that can't be written
  bool hasJournalRoom_ = false;          // behind the pages of the file
  int32_t knownCommits_;                 // the commit counter that pages in memory belong to
  std::optional<int32_t> lastObjectID_;  // of a read-only file
  std::vector<TKRVSessionID> copying_;   // sessions, see SetCopying
  std::vector<TKRVPage*> prepared_;      // pages that are about to be written
  std::vector<std::byte> encrypted_;     // their encrypted images, in the same order
  std::vector<std::byte> neighbours_;    // images of pages that are written at once
  TKRVFileEnd end_;
  TKRVDatabaseFreeSpaceManager freeSpace_;

  TKRVReservedPages reserved_;

  TKRVLentPageLocks lentPageLocks_{*file_};
  TKRVLentPages lentPages_{stored_, multiUser_ || readOnly_ ? &lentPageLocks_ : nullptr};
  std::vector<int32_t>
      lentRemoved_;  // pages that the commit of a session gives up while they are lent
  std::chrono::steady_clock::time_point lookedForGivenUp_;
  std::time_t lookedForPlace_ = 0;  // when the file still had its name

  static constexpr int64_t kLargestCache = 64 << 20;  // bytes by which the cache may grow
  void GrowCacheIfReadBefore(int32_t pageNo);
  std::vector<bool> wasRead_;  // by page number
  int64_t spareCachePages_ = 0;
};

}  // namespace krv
