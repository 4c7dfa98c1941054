// Every page in memory is in one hash table by its number. A page as committed is also in the
// cache, which has a limit; the first change moves it from there to its session, and the others
// read what the storage has. So one number can stand for several versions, in practice two at most.
//
// The cache replaces pages by the second-chance algorithm: it drops the oldest page, but skips
// those that were used since it last looked. So reading a page never has to reorder a list.

#include "page_manager.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <random>

#include "krv_exception.h"
#include "native_errors.h"

namespace krv {
namespace {

constexpr size_t kSparePages = 64;
// The value of ChangedBy for a page that the commit has freed, until the page is dropped.
constexpr TKRVSessionID kFreed{-3};

// Makes sure that the next push_back can't fail. The capacity doubles, as a change may have very
// many pages.
void MakeRoomForOne(auto& list) {
  if (list.size() == list.capacity()) list.reserve(2 * list.size() + 1);
}

}  // namespace

TKRVPageManager::TKRVPageManager(size_t pageSize, size_t headerSize)
    : pageSize_(pageSize),
      headerSize_(headerSize),
      buckets_(std::make_unique<TKRVPage*[]>(256)),
      bucketCount_(256) {
  spare_.reserve(kSparePages);
}

TKRVPageManager::~TKRVPageManager() {
  for (size_t i = 0; i < bucketCount_; ++i)
    for (TKRVPage* page = buckets_[i]; page;) delete std::exchange(page, page->Next);
}

// The generator is seeded anew after a fork.
int32_t TKRVPageManager::RandomChangeCounter() {
  static std::atomic<uint32_t> forks = 1;
  static const int isTold = pthread_atfork(nullptr, nullptr, [] { ++forks; });
  thread_local std::mt19937 random;
  thread_local uint32_t seededAfter = 0;
  if (seededAfter != forks || isTold != 0) {
    random.seed(std::random_device{}());
    seededAfter = forks;
  }
  return std::uniform_int_distribution<int32_t>(0, 0x3FFFFFFE)(random);
}

// Taking pages

HeldPage TKRVPageManager::AddPage(TKRVSessionID session, PageType type) {
  SessionPages& changes = PagesOf(session);
  TKRVPage* const reused = Reuse(changes, type);
  HeldPage page(reused ? reused : MakePage(changes, type));
  if (type == PageType::Blobs) KeepValuePage(changes, page.PageNo());
  return page;
}

TKRVPage* TKRVPageManager::MakePage(SessionPages& changes, PageType type) {
  const TKRVSessionID session = changes.session;
  MakeRoomForOne(changes.dirty);
  MakeRoomForOne(changes.added);
  std::unique_ptr<TKRVPage> page = NewPage();
  page->SessionID = session;
  InternalAddPage(*page);
  if (page->PageNo == -1) throw EKRVException(errors::PageNotAllocated, "Invalid page number");
  changes.added.push_back(page->PageNo);
  if (headerSize_ > 0)
    PageHeader{.changeCounter = RandomChangeCounter(), .type = type}.Write(page->Buffer);

  // Another process may have freed the number after this one read the page.
  if (TKRVPage* old = Find(kNoSession, page->PageNo); old && old->UseCount == 0) {
    Uncache(old);
    Drop(old);
  }
  page->ChangedBy = session;
  page->SavedIn = undo_.savepoint;
  page->ChangedEnd = pageSize_;
  page->IsNew = true;
  page->Generation = generation_;
  TKRVPage* const inserted = Insert(std::move(page));
  changes.dirty.push_back(inserted);
  return inserted;
}

// New pages of BLOB values can make a transaction large, and are rarely read again before it ends.
// When there are many, the oldest ones are written early and leave the memory.
void TKRVPageManager::KeepValuePage(SessionPages& changes, int32_t pageNo) {
  constexpr size_t kMost = 1024, kLeaving = 768;
  changes.values.push_back(pageNo);
  if (changes.values.size() < kMost) return;
  std::vector<int32_t> staying;
  std::vector<TKRVPage*> leaving;
  for (const int32_t number : std::span(changes.values).first(kLeaving)) {
    TKRVPage* const page = Find(changes.session, number);
    // The number may belong to something else by now.
    if (!page || page->ChangedBy != changes.session || !page->IsNew || !page->Buffer ||
        PageHeader::ReadType(page->Buffer) != PageType::Blobs)
      continue;
    if (CanLeaveMemory(*page))
      leaving.push_back(page);
    else
      staying.push_back(number);
  }
  std::ranges::sort(leaving, {}, &TKRVPage::PageNo);
  leaving.erase(std::unique(leaving.begin(), leaving.end()), leaving.end());
  if (StoreEarly(leaving))
    for (TKRVPage* const page : leaving) {
      page->OwnBuffer.reset();
      page->Buffer = nullptr;
      page->Generation = generation_ - 1;  // the next use fetches it
    }
  changes.values.erase(changes.values.begin(), changes.values.begin() + kLeaving);
  changes.values.insert(changes.values.begin(), staying.begin(), staying.end());
}

// False while the page is held, or a savepoint has to restore parts of it; also for a page in a
// chain, whose header says more than the type.
bool TKRVPageManager::CanLeaveMemory(const TKRVPage& page) const {
  return page.UseCount == 0 && PageHeader::ReadNextPage(page.Buffer) == -1 &&
         std::ranges::find(undo_.ranges, &page, &Undo::Range::page) == undo_.ranges.end();
}

// Reuses a page that the same transaction has added and freed, if there is one. Without this, a
// transaction that replaces many values would make the file as large as all of them together.
TKRVPage* TKRVPageManager::Reuse(SessionPages& changes, PageType type) {
  if (changes.reusable.empty()) return nullptr;
  const int32_t pageNo = changes.reusable.back();
  TKRVPage* page = Find(changes.session, pageNo);
  if (page->UseCount > 0) return nullptr;  // still held by the code that freed it
  if (!page->Buffer) page = Fetch(changes.session, pageNo);
  page->SessionID = changes.session;
  if (undo_.savepoint && undo_.session == changes.session) {
    MakeRoomForOne(undo_.reused);
    if (page->SavedIn != undo_.savepoint) Change(*page, changes.session, 0, pageSize_);
    if (changes.reusable.size() == undo_.reusable) {
      undo_.reused.push_back(pageNo);
      --undo_.reusable;
    }
  }
  changes.reusable.pop_back();
  std::memset(page->Buffer, 0, pageSize_);
  if (headerSize_ > 0)
    PageHeader{.changeCounter = RandomChangeCounter(), .type = type}.Write(page->Buffer);
  page->ChangedEnd = pageSize_;
  page->Notes = {};
  page->EncryptOnWrite = true;
  return page;
}

TKRVPage* TKRVPageManager::Fetch(TKRVSessionID session, int32_t pageNo) {
  if (session == kNoSession) throw EKRVException(errors::SessionIDInvalid, "Invalid Session ID");
  TKRVPage* page = Find(session, pageNo);
  if (!page) {
    MakeRoom();
    std::unique_ptr<TKRVPage> read = NewPage();
    read->PageNo = pageNo;
    read->SessionID = session;
    InternalReadPage(*read);
    page = Insert(std::move(read));
    Cache(page);
  } else if (!page->Buffer) {
    TKRVPage read;
    read.PageNo = pageNo;
    if (page->IsNew) {
      InternalReadPage(read);
    } else {  // freed
      AllocBuffer(read);
      std::memset(read.Buffer, 0, pageSize_);
    }
    PageHeader{.changeCounter = RandomChangeCounter(), .type = PageType::Blobs}.Write(read.Buffer);
    page->OwnBuffer = std::move(read.OwnBuffer);
    page->Buffer = page->OwnBuffer.get();
    page->Notes = {};
    PagesOf(session).values.push_back(pageNo);
  } else if (page->ChangedBy == kNoSession) {
    page->Notes = {};
    page->SessionID = session;
    RefreshIfChanged(*page);
  }
  page->Generation = page->IsDamaged ? generation_ - 1 : generation_;
  return page;
}

void TKRVPageManager::FailType(PageType wanted, PageType found) {
  throw EKRVException::CreateFmt(errors::PageTypeUnexpected,
                                 "Invalid page type. Possibly data is corrupted and needs repair. "
                                 "Expected type %d, but found %d",
                                 static_cast<int>(wanted), static_cast<int>(found));
}

void TKRVPageManager::RemovePage(TKRVSessionID session, int32_t pageNo) {
  SessionPages& changes = PagesOf(session);
  const TKRVPage* const page = Find(session, pageNo);
  const bool isOwn = page && page->ChangedBy == session && page->IsNew;
  (isOwn ? changes.reusable : changes.removed).push_back(pageNo);
  EmptyRemoved(changes);
}

// Drops the buffers of freed BLOB pages before the commit. Otherwise, a statement that replaces all
// values of a table would need as much memory as they take. Pages that the current savepoint may
// restore keep their buffers.
void TKRVPageManager::EmptyRemoved(SessionPages& changes) {
  if (headerSize_ == 0) return;
  const bool mayComeBack = undo_.savepoint && undo_.session == changes.session;
  const size_t end = mayComeBack ? undo_.removed : changes.removed.size();
  for (; changes.emptied < end; ++changes.emptied) {
    TKRVPage* const page = Find(changes.session, changes.removed[changes.emptied]);
    if (!page || page->ChangedBy != changes.session || !page->OwnBuffer ||
        PageHeader::ReadType(page->Buffer) != PageType::Blobs)
      continue;
    if (page->UseCount > 0) return;
    page->OwnBuffer.reset();
    page->Buffer = nullptr;
    page->Generation = generation_ - 1;  // the next use fetches it
  }
}

// Changing pages

void TKRVPageManager::Change(TKRVPage& page, TKRVSessionID session, size_t offset, size_t size) {
  bool storageHasOld = false;
  if (page.ChangedBy != session) {
    PagesOf(session).dirty.push_back(&page);
    Uncache(&page);
    page.ChangedBy = session;
    storageHasOld = page.OwnBuffer != nullptr;
  }
  const bool save = undo_.savepoint && undo_.session == session && !storageHasOld;
  if (save) {
    MakeRoomForOne(undo_.ranges);  // so that bytes and ranges stay in step
    undo_.bytes.insert(undo_.bytes.end(), page.Buffer + offset, page.Buffer + offset + size);
    undo_.ranges.push_back({&page, offset, size});
  }
  if (!save || size == pageSize_) page.SavedIn = undo_.savepoint;
}

PageSavepoint::PageSavepoint(TKRVPageManager& manager, TKRVSessionID session) : manager_(manager) {
  auto& undo = manager.undo_;
  if (undo.savepoint) return;
  const auto& changes = manager.PagesOf(session);
  undo.session = session;
  undo.dirty = changes.dirty.size();
  undo.added = changes.added.size();
  undo.removed = changes.removed.size();
  undo.reusable = changes.reusable.size();
  if (++manager.lastSavepoint_ == 0) ++manager.lastSavepoint_;
  number_ = undo.savepoint = manager.lastSavepoint_;
}

void PageSavepoint::Keep() {
  if (number_ && number_ == manager_.undo_.savepoint) manager_.ForgetSavepoint();
  number_ = 0;
}

PageSavepoint::~PageSavepoint() {
  if (number_ && number_ == manager_.undo_.savepoint) manager_.UndoChanges();
}

void TKRVPageManager::ForgetSavepoint() {
  undo_.savepoint = 0;
  undo_.ranges.clear();
  undo_.bytes.clear();
  undo_.reused.clear();
}

void TKRVPageManager::UndoChanges() {
  size_t end = undo_.bytes.size();
  for (size_t i = undo_.ranges.size(); i-- > 0;) {
    const auto& [page, offset, size] = undo_.ranges[i];
    end -= size;
    std::memcpy(page->Buffer + offset, undo_.bytes.data() + end, size);
    page->Notes = {};
  }

  SessionPages& changes = PagesOf(undo_.session);
  while (changes.dirty.size() > undo_.dirty) {
    TKRVPage* page = changes.dirty.back();
    changes.dirty.pop_back();
    Drop(page);
  }
  RemoveAdded(changes, undo_.added);
  changes.removed.resize(undo_.removed);
  changes.reusable.resize(undo_.reusable);
  changes.reusable.insert(changes.reusable.end(), undo_.reused.rbegin(), undo_.reused.rend());
  ForgetSavepoint();
}

// Commit and rollback

bool TKRVPageManager::HasChanges(TKRVSessionID session) const {
  return std::ranges::any_of(sessions_, [&](const SessionPages& changes) {
    return changes.session == session &&
           !(changes.dirty.empty() && changes.added.empty() && changes.removed.empty());
  });
}

void TKRVPageManager::ApplyChanges(TKRVSessionID session) {
  if (!HasChanges(session)) return;
  SessionPages& changes = PagesOf(session);
  for (const TKRVPage* page : changes.dirty)
    if (page->UseCount > 0) throw EKRVException(errors::WritePageInUse, "Cannot write used page");
  if (undo_.session == session) ForgetSavepoint();

  // The lists of removed and of changed pages shrink as the work proceeds, so that a failure leaves
  // the rest.
  changes.emptied = 0;
  changes.removed.insert(changes.removed.end(), changes.reusable.begin(), changes.reusable.end());
  changes.reusable.clear();
  std::ranges::reverse(changes.removed);
  for (; !changes.removed.empty(); changes.removed.pop_back()) {
    const int32_t pageNo = changes.removed.back();
    InternalRemovePage(pageNo);
    if (TKRVPage* page = Find(session, pageNo); page && page->ChangedBy == session)
      page->ChangedBy = kFreed;
    if (TKRVPage* page = Find(kNoSession, pageNo)) {
      Uncache(page);
      Drop(page);
    }
  }
  changes.added.clear();
  changes.values.clear();
  std::erase_if(changes.dirty, [&](TKRVPage* page) {
    const bool isFreed = page->ChangedBy == kFreed;
    if (isFreed) Drop(page);
    return isFreed;
  });

  std::ranges::sort(changes.dirty, std::greater(), &TKRVPage::PageNo);
  for (size_t prepared = 0; !changes.dirty.empty(); changes.dirty.pop_back(), --prepared) {
    if (prepared == 0) {
      prepared = std::min(kPreparedPages, changes.dirty.size());
      PrepareWrites(std::span(changes.dirty).last(prepared));
    }
    TKRVPage* page = changes.dirty.back();
    InternalWritePage(*page);
    page->ChangedEnd = 0;
    page->IsNew = false;
    if (TKRVPage* old = Find(kNoSession, page->PageNo)) {
      Uncache(old);
      Drop(old);
    }
    // Pages exempt from encryption (locks, sessions) aren't cached: other processes change them in
    // the file directly, and may free and reuse their numbers.
    if (cachedPages_ < maxCachedPages_ && page->EncryptOnWrite && page->Buffer) {
      page->ChangedBy = kNoSession;
      Cache(page);
    } else {
      Drop(page);
    }
  }
}

void TKRVPageManager::ForgetChanges(TKRVSessionID session) {
  SessionPages& changes = PagesOf(session);
  for (const TKRVPage* page : changes.dirty)
    if (page->UseCount > 0) throw EKRVException(errors::RemovePageInUse, "Cannot remove used page");
  if (undo_.session == session) ForgetSavepoint();

  for (; !changes.dirty.empty(); changes.dirty.pop_back()) Drop(changes.dirty.back());
  changes.removed.clear();
  changes.emptied = 0;
  changes.reusable.clear();
  changes.values.clear();
}

void TKRVPageManager::CancelChanges(TKRVSessionID session) {
  if (!HasChanges(session)) return;
  ForgetChanges(session);
  SessionPages& changes = PagesOf(session);
  RemoveAdded(changes, 0);
}

// Frees the pages that the session has added, but for the first `count`.
void TKRVPageManager::RemoveAdded(SessionPages& changes, size_t count) {
  while (changes.added.size() > count) {
    const int32_t pageNo = changes.added.back();
    changes.added.pop_back();
    try {
      InternalRemovePage(pageNo);
    } catch (const EKRVException&) {
      // The page stays marked as used: space is lost, no data.
    }
  }
}

TKRVPageManager::SessionPages& TKRVPageManager::PagesOf(TKRVSessionID session) {
  for (SessionPages& changes : sessions_)
    if (changes.session == session) return changes;
  return sessions_.emplace_back(SessionPages{session, {}, {}, {}, {}, {}, 0});
}

// Pages in memory

std::unique_ptr<TKRVPage> TKRVPageManager::NewPage() {
  if (spare_.empty()) {
    auto page = std::make_unique<TKRVPage>();
    page->Manager = this;
    return page;
  }
  std::unique_ptr<TKRVPage> page = std::move(spare_.back());
  spare_.pop_back();
  EngineBytes buffer = std::move(page->OwnBuffer);
  *page = {};
  page->Manager = this;
  page->OwnBuffer = std::move(buffer);
  page->Buffer = page->OwnBuffer.get();
  return page;
}

void TKRVPageManager::AllocBuffer(TKRVPage& page) const {
  if (!page.OwnBuffer) page.OwnBuffer = GetBytes(pageSize_);
  page.Buffer = page.OwnBuffer.get();
}

TKRVPage* TKRVPageManager::Insert(std::unique_ptr<TKRVPage> owned) {
  if (pagesInMemory_ >= bucketCount_) {
    const size_t oldCount = bucketCount_;
    auto old = std::make_unique<TKRVPage*[]>(2 * oldCount);
    old.swap(buckets_);
    bucketCount_ = 2 * oldCount;
    for (size_t i = 0; i < oldCount; ++i)
      for (TKRVPage* page = old[i]; page;) {
        TKRVPage* next = page->Next;
        page->Next = std::exchange(Bucket(page->PageNo), page);
        page = next;
      }
  }
  ++pagesInMemory_;
  TKRVPage* page = owned.release();
  page->Next = std::exchange(Bucket(page->PageNo), page);
  return page;
}

void TKRVPageManager::Drop(TKRVPage* page) noexcept {
  TKRVPage** link = &Bucket(page->PageNo);
  while (*link != page) link = &(*link)->Next;
  *link = page->Next;
  --pagesInMemory_;
  std::unique_ptr<TKRVPage> owned(page);
  if (spare_.size() < kSparePages) spare_.push_back(std::move(owned));
}

void TKRVPageManager::Cache(TKRVPage* page) {
  page->Newer = nullptr;
  page->Older = newest_;
  (newest_ ? newest_->Newer : oldest_) = page;
  newest_ = page;
  ++cachedPages_;
}

void TKRVPageManager::Uncache(TKRVPage* page) {
  (page->Newer ? page->Newer->Older : newest_) = page->Older;
  (page->Older ? page->Older->Newer : oldest_) = page->Newer;
  --cachedPages_;
}

void TKRVPageManager::ForgetCommittedPages() {
  for (TKRVPage* page = oldest_; page;) {
    TKRVPage* const next = page->Newer;
    if (page->UseCount == 0) {
      Uncache(page);
      Drop(page);
    }
    page = next;
  }
}

void TKRVPageManager::MakeRoom() {
  // Two rounds: the first may find every page touched.
  for (size_t tries = 2 * cachedPages_; cachedPages_ >= maxCachedPages_ && tries > 0; --tries) {
    TKRVPage* page = oldest_;
    Uncache(page);
    if (page->UseCount == 0 && !page->Touched) {
      Drop(page);
    } else {
      page->Touched = false;
      Cache(page);
    }
  }
}

}  // namespace krv
