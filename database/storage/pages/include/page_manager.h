// Storage in pages of one size: the pages as last committed, which all sessions share, and the
// changes of each session, which only it sees until it commits them.
//
//   HeldPage page = manager.GetPage(session, number, PageType::Index);
//   page.SetModified();  // before its first byte changes
//   page.Data()[0] = std::byte{1};
//
// A page stays in memory, at one place, while a HeldPage names it. Finding one that is in memory
// costs a look into a hash table: no copy, no allocation, no virtual call.
//
// A manager takes no lock: its callers hold the lock of their database. Failures are EKRVException;
// what a failed operation changed is undone by the PageSavepoint around it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "memory_manager.h"
#include "page_header.h"
#include "session_ids.h"

namespace krv {

class TKRVPageManager;

// Hints that the users of a page leave for one another. They are reset to 0 when the page may have changed.
struct TKRVPageNotes {
  uint32_t Number = 0, Offset = 0;  // a reader: which thing comes next, and where it lies
  uint32_t End = 0, FreeID = 0;     // a writer: where there is room, and an ID above all others
};

// A page in memory. Only managers look inside; everyone else has a HeldPage.
struct TKRVPage {
  std::byte* Buffer = nullptr;  // header first; null: the data have left the memory early
  EngineBytes OwnBuffer;        // empty: `Buffer` is where the manager stores the page
  int32_t PageNo = -1;
  int32_t UseCount = 0;
  TKRVSessionID SessionID = kNoSession;  // the session that took the page last
  TKRVSessionID ChangedBy = kNoSession;  // the session that changed it; kNoSession: as committed
  uint32_t Generation = 0;  // of the manager, when the page was last known to be current
  uint32_t SavedIn = 0;     // the savepoint that can restore the whole page
  size_t ChangedEnd = 0;    // behind this, the storage has the same bytes
  TKRVPageNotes Notes;
  bool EncryptOnWrite = true;
  bool IsDamaged = false;  // each use asks the storage who may read it
  bool IsNew = false;      // since the session's last commit
  bool Touched = false;    // since the cache last looked for a page to drop
  TKRVPageManager* Manager = nullptr;
  TKRVPage* Next = nullptr;                     // in the hash table
  TKRVPage *Newer = nullptr, *Older = nullptr;  // among the committed pages
};

// Keeps a page in memory, at one place, until its end.
class HeldPage {
 public:
  HeldPage() = default;
  HeldPage(HeldPage&& other) noexcept
      : page_(std::exchange(other.page_, nullptr)), session_(other.session_) {}
  HeldPage& operator=(HeldPage&& other) noexcept {
    std::swap(page_, other.page_);
    std::swap(session_, other.session_);
    return *this;
  }
  ~HeldPage() { Release(); }

  explicit operator bool() const { return page_ != nullptr; }
  int32_t PageNo() const { return page_->PageNo; }
  std::byte* Header() const { return page_->Buffer; }  // where pages have headers
  inline std::byte* Data() const;                      // PageDataSize() bytes

  // Says, before the first byte changes, that the page will change. Other sessions go on seeing it
  // as committed.
  inline void SetModified() const;

  // SetModified for only `size` bytes from `offset` of the data, so that less has to be saved and written.
  inline void SetModified(size_t offset, size_t size) const;

  TKRVPageNotes& Notes() const { return page_->Notes; }

  // Never encrypt this new page: other processes read and write its bytes in place.
  void KeepPlain() const { page_->EncryptOnWrite = false; }

  void Release() {
    if (page_) --page_->UseCount;
    page_ = nullptr;
  }

 private:
  friend class TKRVPageManager;
  explicit HeldPage(TKRVPage* page) : page_(page), session_(page->SessionID) { ++page->UseCount; }

  TKRVPage* page_ = nullptr;
  TKRVSessionID session_ = kNoSession;  // others may have taken the page since
};

class TKRVPageManager {
 public:
  TKRVPageManager(const TKRVPageManager&) = delete;
  TKRVPageManager& operator=(const TKRVPageManager&) = delete;
  virtual ~TKRVPageManager();

  size_t PageSize() const { return pageSize_; }
  size_t PageHeaderSize() const { return headerSize_; }  // PageHeader::kSize, or 0 without headers
  size_t PageDataSize() const { return pageSize_ - headerSize_; }
  virtual int32_t GetPageCount() { return pageCount_; }

  // A new page, already modified, with zeros for data.
  HeldPage AddPage(TKRVSessionID session, PageType type);

  // Throws when there is no such page, or it is of another type. Other sessions may hold the page at the same time,
  // as in the pauses of their scans: a table lock keeps them from changing what is read.
  HeldPage GetPage(TKRVSessionID session, int32_t pageNo, PageType type) {
    TKRVPage* page = Find(session, pageNo);
    if (!page || page->Generation != generation_) page = Fetch(session, pageNo);
    page->SessionID = session;
    if (headerSize_ > 0) CheckType(page->Buffer, type);
    page->Touched = true;
    return HeldPage(page);
  }

  // Scope guard for reading without any lock. It is false unless memory has the pages as they were last committed.
  // While it lives, GetPage throws NotInMemory for a page that would have to be read from the storage.
  class MemoryOnly {
   public:
    explicit MemoryOnly(TKRVPageManager& manager) : manager_(manager) {
      manager.memoryOnly_ = manager.KnowsLastCommit();
    }
    ~MemoryOnly() { manager_.memoryOnly_ = false; }
    MemoryOnly(const MemoryOnly&) = delete;
    explicit operator bool() const { return manager_.memoryOnly_; }

   private:
    TKRVPageManager& manager_;
  };
  struct NotInMemory {};

  // Frees the page when the session commits.
  virtual void RemovePage(TKRVSessionID session, int32_t pageNo);

  // Commit and rollback; no changed page may be held. When a commit fails, the pages that it couldn't write stay
  // changed in the session. Managers whose pages are the storage itself can't roll back.
  virtual void ApplyChanges(TKRVSessionID session);
  virtual void CancelChanges(TKRVSessionID session);
  bool HasChanges(TKRVSessionID session) const;

  // The state of the free-space search in a table's list of pages (btree_page_index.h). It is kept here since most
  // statements open the table anew.
  struct RoomSearch {
    int32_t Taken = -1;       // a new page, or the last that a search found; may be full or gone
    int32_t SearchedTo = -1;  // the last page of the leaf that was searched last
    int NewPagesFirst = 0;    // to take before the next search
  };
  RoomSearch& GetRoomSearch(int32_t root) { return roomSearches_[root]; }

  static void CheckType(const std::byte* header, PageType wanted) {
    const PageType found = PageHeader::ReadType(header);
    if (found != wanted && wanted != PageType::Any) FailType(wanted, found);
  }

  // How many committed pages stay in memory.
  size_t MaxCachedPages() const { return maxCachedPages_; }
  void SetMaxCachedPages(size_t count) { maxCachedPages_ = count; }

 protected:
  TKRVPageManager(size_t pageSize, size_t headerSize);

  [[noreturn]] static void FailType(PageType wanted, PageType found);

  // If false, the storage has the latest version of the page, if any.
  bool IsInMemory(TKRVSessionID session, int32_t pageNo) const { return Find(session, pageNo); }

  bool IsChangedBy(TKRVSessionID session, int32_t pageNo) const {
    const TKRVPage* const page = Find(session, pageNo);
    return page && page->ChangedBy != kNoSession;
  }

  // Whether nobody has committed since pages were last known to be current.
  virtual bool KnowsLastCommit() { return false; }
  bool memoryOnly_ = false;

  // The storage behind the pages.
  //
  // InternalAddPage adds a page for its session: it sets PageNo, and a buffer of zeros.
  virtual void InternalAddPage(TKRVPage& page) = 0;
  virtual void InternalRemovePage(int32_t pageNo) = 0;
  virtual void InternalReadPage(TKRVPage& page) = 0;  // sets the buffer
  // A commit writes its pages one by one. Before that, it passes them here in groups of up to kPreparedPages.
  static constexpr size_t kPreparedPages = 8;
  virtual void PrepareWrites(std::span<TKRVPage* const>) {}
  virtual void InternalWritePage(TKRVPage& page) = 0;

  // The first change counter of a new page: random, so that other processes notice if its number was used before.
  static int32_t RandomChangeCounter();

  // Writes the data of new pages before their commit, so that they can leave the memory. The commit finds these pages
  // without a buffer, and only adds the headers. False when the storage can't do that.
  virtual bool StoreEarly(std::span<TKRVPage* const>) { return false; }

  // For storage that other processes write, too: loads the page again if it has changed there. Called for each
  // committed page when it is used for the first time after generation_ has changed.
  virtual void RefreshIfChanged(TKRVPage&) {}

  // The changes that a commit of the session will write: the pages that it has changed, among them new ones, and the
  // numbers of those that it frees.
  struct PendingCommit {
    std::span<const TKRVPage* const> changed;
    std::span<const int32_t> removed;
    std::span<const int32_t> added;  // by InternalAddPage, also those freed since
  };
  PendingCommit GetPendingCommit(TKRVSessionID session) {
    const SessionPages& changes = PagesOf(session);
    return {changes.dirty, changes.removed, changes.added};
  }

  void ForgetCommittedPages();  // the storage has others now

  // The part of a rollback that needs no storage: afterwards, the session's changes can't be committed any more.
  void ForgetChanges(TKRVSessionID session);

  // Makes sure that the page has a buffer of its own. A new one has undefined content.
  void AllocBuffer(TKRVPage& page) const;

  int32_t pageCount_ = 0;
  uint32_t generation_ = 0;

 private:
  friend class HeldPage;
  friend class PageSavepoint;

  // The changes of a session since its last commit or rollback, in their order.
  struct SessionPages {
    TKRVSessionID session;
    std::vector<TKRVPage*> dirty;
    std::vector<int32_t> added, removed;
    std::vector<int32_t> reusable;  // added and freed again
    std::vector<int32_t> values;    // added for BLOB values and still in memory, the latest last
    size_t emptied = 0;             // how many of `removed` EmptyRemoved has seen
  };

  // The undo log of the current savepoint.
  struct Undo {
    struct Range {
      TKRVPage* page;
      size_t offset, size;  // in the page; its old bytes follow those of the range before
    };
    uint32_t savepoint = 0;  // 0: there is none
    TKRVSessionID session = kNoSession;
    size_t dirty = 0, added = 0, removed = 0;  // sizes of the session's lists at its start
    size_t reusable = 0;                       // how many of that list are untouched since then
    std::vector<int32_t> reused;               // those that came behind them, the last one first
    std::vector<Range> ranges;
    std::vector<std::byte> bytes;
  };

  // The session's own version of a page, else the committed one, else null.
  TKRVPage* Find(TKRVSessionID session, int32_t pageNo) const {
    TKRVPage* committed = nullptr;
    for (TKRVPage* page = Bucket(pageNo); page; page = page->Next) {
      if (page->PageNo != pageNo) continue;
      if (page->ChangedBy == session) return page;
      if (page->ChangedBy == kNoSession) committed = page;
    }
    return committed;
  }
  TKRVPage*& Bucket(int32_t pageNo) const {
    return buckets_[static_cast<uint32_t>(pageNo) & (bucketCount_ - 1)];
  }

  TKRVPage* Reuse(SessionPages& changes, PageType type);
  TKRVPage* Fetch(TKRVSessionID session, int32_t pageNo);
  void KeepValuePage(SessionPages& changes, int32_t pageNo);
  bool CanLeaveMemory(const TKRVPage& page) const;
  void EmptyRemoved(SessionPages& changes);
  TKRVPage* MakePage(SessionPages& changes, PageType type);
  void Change(TKRVPage& page, TKRVSessionID session, size_t offset, size_t size);
  void UndoChanges();
  void RemoveAdded(SessionPages& changes, size_t count);
  void ForgetSavepoint();
  SessionPages& PagesOf(TKRVSessionID session);

  std::unique_ptr<TKRVPage> NewPage();
  TKRVPage* Insert(std::unique_ptr<TKRVPage> page);
  void Drop(TKRVPage* page) noexcept;
  void Cache(TKRVPage* page);
  void Uncache(TKRVPage* page);
  void MakeRoom();

  const size_t pageSize_, headerSize_;

  // All pages in memory by number. A number may have a committed version and changed ones.
  std::unique_ptr<TKRVPage*[]> buckets_;
  size_t bucketCount_;  // a power of two
  size_t pagesInMemory_ = 0;
  std::vector<std::unique_ptr<TKRVPage>> spare_;

  // The cached pages, which are committed ones, in the order of their arrival.
  TKRVPage *newest_ = nullptr, *oldest_ = nullptr;
  size_t cachedPages_ = 0;
  size_t maxCachedPages_ = 1000;

  std::deque<SessionPages> sessions_;
  std::unordered_map<int32_t, RoomSearch> roomSearches_;  // by the root of the list
  Undo undo_;
  uint32_t lastSavepoint_ = 0;
};

// Scope guard that undoes the page changes of a session, unless Keep() is called. Pages that were taken meanwhile
// must be released before its end. A savepoint inside another one does nothing: the outer one undoes all. A commit or
// rollback of the session ends the savepoint.
class PageSavepoint {
 public:
  PageSavepoint(TKRVPageManager& manager, TKRVSessionID session);
  ~PageSavepoint();
  PageSavepoint(const PageSavepoint&) = delete;
  PageSavepoint& operator=(const PageSavepoint&) = delete;

  void Keep();

 private:
  TKRVPageManager& manager_;
  uint32_t number_ = 0;  // 0: inside another one, or done
};

std::byte* HeldPage::Data() const { return page_->Buffer + page_->Manager->headerSize_; }

void HeldPage::SetModified() const {
  const TKRVPageManager& manager = *page_->Manager;
  page_->ChangedEnd = manager.pageSize_;
  page_->Notes = {};
  if (page_->ChangedBy != session_ || page_->SavedIn != manager.undo_.savepoint)
    page_->Manager->Change(*page_, session_, 0, manager.pageSize_);
}

void HeldPage::SetModified(size_t offset, size_t size) const {
  const TKRVPageManager& manager = *page_->Manager;
  page_->ChangedEnd = std::max(page_->ChangedEnd, manager.headerSize_ + offset + size);
  page_->Notes = {};
  if (page_->ChangedBy != session_ || page_->SavedIn != manager.undo_.savepoint)
    page_->Manager->Change(*page_, session_, manager.headerSize_ + offset, size);
}

}  // namespace krv
