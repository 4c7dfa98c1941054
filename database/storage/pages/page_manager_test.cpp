/*
 * Tests page managers through a small storage that logs each page it is asked to add, remove, read
 * or write. A fixture stores committed pages, sessions change them, and the tests compare page
 * contents, raise codes and the log, so the order of storage calls is fixed along with the
 * results. Taking the log also empties it, so an expectation covers only the calls since the last
 * take. Two tests at the end use the in-memory manager and the check of page types instead.
 */
#include "page_manager.h"

#include <gtest/gtest.h>

#include <map>
#include <string>

#include "expect_error.h"
#include "krv_exception.h"
#include "memory_page_manager.h"
#include "test_files.h"

namespace krv {
namespace {

// Keeps pages in a map and a diary of what the base asks of the storage.
class DiaryManager : public TKRVPageManager {
 public:
  DiaryManager() : TKRVPageManager(256, PageHeader::kSize) {}

  std::string TakeDiary() { return std::exchange(diary_, {}); }
  // Only the write of page 2 fails, so a commit breaks off with pages both before and after that
  // point.
  bool failWrites = false;

 protected:
  // Numbers only go up here. When a test gets an old number again, the base has reused the page
  // without asking the storage.
  void InternalAddPage(TKRVPage& page) override {
    page.PageNo = next_++;
    AllocBuffer(page);
    std::fill_n(page.Buffer, PageSize(), std::byte{0});
    Note('+', page.PageNo);
  }
  void InternalRemovePage(int32_t pageNo) override {
    stored_.erase(pageNo);
    Note('-', pageNo);
  }
  // A page is known from its first write until its removal. The check comes first because
  // operator[] would quietly create an empty entry for an unknown page.
  void InternalReadPage(TKRVPage& page) override {
    if (!stored_.contains(page.PageNo)) throw EKRVException(1, "no such page");
    AllocBuffer(page);
    std::ranges::copy(stored_[page.PageNo], page.Buffer);
    Note('r', page.PageNo);
  }
  void InternalWritePage(TKRVPage& page) override {
    if (failWrites && page.PageNo == 2) throw EKRVException(2, "disk full");
    stored_[page.PageNo].assign(page.Buffer, page.Buffer + PageSize());
    Note('w', page.PageNo);
  }

 private:
  void Note(char what, int32_t pageNo) {
    diary_ += what;
    diary_ += std::to_string(pageNo) + " ";
  }

  std::map<int32_t, std::vector<std::byte>> stored_;
  int32_t next_ = 0;
  std::string diary_;
};

constexpr TKRVSessionID kFirst{1}, kSecond{2};

class PageManager : public testing::Test {
 protected:
  // Pages 0 .. count-1, committed and out of the cache; the first data byte is the page number.
  void Store(int count) {
    for (int i = 0; i < count; ++i)
      manager.AddPage(kOnlySession, PageType::Index).Data()[0] = std::byte(i);
    // A limit of 0 during the commit leaves no page in the cache, so the next access has to go to
    // the storage and shows up as an "r" entry. The limit of 1000 then keeps pages cached unless a
    // test lowers it.
    manager.SetMaxCachedPages(0);
    manager.ApplyChanges(kOnlySession);
    manager.SetMaxCachedPages(1000);
    manager.TakeDiary();
  }
  int Read(TKRVSessionID session, int32_t pageNo) {
    return std::to_integer<int>(manager.GetPage(session, pageNo, PageType::Index).Data()[0]);
  }
  void Write(TKRVSessionID session, int32_t pageNo, int value) {
    // SetModified comes before the change and Data() is asked for after it, so the value lands in
    // this session's version while others still read the committed one.
    const HeldPage page = manager.GetPage(session, pageNo, PageType::Index);
    page.SetModified(0, 1);
    page.Data()[0] = std::byte(value);
  }

  DiaryManager manager;
};

TEST_F(PageManager, KeepsChangesWithTheirSessionUntilCommit) {
  Store(3);
  Write(kFirst, 2, 20);
  EXPECT_EQ(Read(kFirst, 2), 20);
  EXPECT_EQ(Read(kSecond, 2), 2);
  Write(kFirst, 0, 30);
  manager.TakeDiary();
  manager.ApplyChanges(kFirst);
  // Written by ascending page number, although page 2 was changed first.
  EXPECT_EQ(manager.TakeDiary(), "w0 w2 ");
  EXPECT_EQ(Read(kSecond, 2), 20);

  Write(kFirst, 1, 40);
  manager.AddPage(kFirst, PageType::Index);
  manager.CancelChanges(kFirst);
  // Changing page 1 had to read it, the new page got number 3, and cancelling gave that back.
  // Cancelled changes leave no "w".
  EXPECT_EQ(manager.TakeDiary(), "r1 +3 -3 ");
  EXPECT_EQ(Read(kFirst, 1), 1);
}

TEST_F(PageManager, FreesRemovedPagesFirstAndDoesNotWriteThem) {
  Store(4);
  for (int i = 0; i < 4; ++i) Write(kOnlySession, i, 9);
  manager.RemovePage(kOnlySession, 2);
  manager.RemovePage(kOnlySession, 1);
  manager.TakeDiary();
  manager.ApplyChanges(kOnlySession);
  // Removals go first, in the order of the calls, then the writes by page number. Pages 1 and 2
  // were changed too, but are not written.
  EXPECT_EQ(manager.TakeDiary(), "-2 -1 w0 w3 ");
  EXPECT_EQ(ErrorOf([&] { Read(kOnlySession, 2); }), 1);
  EXPECT_EQ(ErrorOf([&] { Read(kOnlySession, 2); }), 1)
      << "a failed read must not stay in the cache";
}

// A transaction that replaces values again and again needs no more room than the last of them.
TEST_F(PageManager, TakesItsOwnPagesAgainWithinATransaction) {
  Store(1);
  const auto add = [&](int value) {
    const HeldPage page = manager.AddPage(kOnlySession, PageType::Index);
    // The lambda also sets byte 1, so a page taken again without being cleared would show its old
    // value here.
    EXPECT_EQ(page.Data()[1], std::byte{0});
    page.Data()[0] = page.Data()[1] = std::byte(value);
    return page.PageNo();
  };
  EXPECT_EQ(add(7), 1);
  EXPECT_EQ(add(8), 2);
  manager.RemovePage(kOnlySession, 1);
  EXPECT_EQ(add(9), 1);
  manager.RemovePage(kOnlySession, 1);
  {
    // A failed statement is undone: page 1 is free again and page 2 has its value.
    const PageSavepoint savepoint(manager, kOnlySession);
    EXPECT_EQ(add(10), 1);
    manager.RemovePage(kOnlySession, 2);
    EXPECT_EQ(add(11), 2);
    EXPECT_EQ(add(12), 3);
    manager.RemovePage(kOnlySession, 3);
  }
  EXPECT_EQ(Read(kOnlySession, 2), 8);
  EXPECT_EQ(add(13), 1);
  {
    const HeldPage held = manager.GetPage(kOnlySession, 2, PageType::Index);
    manager.RemovePage(kOnlySession, 2);
    // The storage already gave out 3 inside the undone savepoint, so its next number is 4.
    EXPECT_EQ(add(14), 4) << "somebody still reads page 2";
  }
  manager.TakeDiary();
  manager.ApplyChanges(kOnlySession);
  EXPECT_EQ(manager.TakeDiary(), "-2 w1 w4 ");
  EXPECT_EQ(Read(kOnlySession, 1), 13);
}

TEST_F(PageManager, AFailedCommitKeepsWhatItCouldNotWrite) {
  Store(4);
  for (int i = 0; i < 4; ++i) Write(kOnlySession, i, 9);
  manager.TakeDiary();
  manager.failWrites = true;
  EXPECT_EQ(ErrorOf([&] { manager.ApplyChanges(kOnlySession); }), 2);
  EXPECT_EQ(Read(kOnlySession, 2), 9);
  manager.failWrites = false;
  manager.ApplyChanges(kOnlySession);
  // One diary for both commits: the first wrote 0 and 1 and failed at 2, the second went on with 2
  // and 3 and repeated nothing.
  EXPECT_EQ(manager.TakeDiary(), "w0 w1 w2 w3 ");
}

TEST_F(PageManager, DropsThePagesThatWaitedLongest) {
  Store(6);
  manager.SetMaxCachedPages(3);
  for (int i = 0; i < 5; ++i) Read(kOnlySession, i);
  manager.TakeDiary();
  for (int i : {4, 3, 2}) Read(kOnlySession, i);
  // With room for 3 pages, reading 0 to 4 leaves 2, 3 and 4 cached, so no storage call is needed.
  EXPECT_EQ(manager.TakeDiary(), "");

  const HeldPage held = manager.GetPage(kOnlySession, 2, PageType::Index);
  for (int i : {0, 1, 3, 4, 5}) Read(kOnlySession, i);
  manager.TakeDiary();
  EXPECT_EQ(Read(kOnlySession, 2), 2);
  EXPECT_EQ(manager.TakeDiary(), "");
}

TEST_F(PageManager, RefusesWrongUse) {
  Store(2);
  EXPECT_EQ(ErrorOf([&] { manager.GetPage(kNoSession, 0, PageType::Index); }), 20186);
  EXPECT_EQ(ErrorOf([&] { manager.GetPage(kOnlySession, 0, PageType::Records); }), 20153);
  EXPECT_EQ(ErrorOf([&] { manager.GetPage(kOnlySession, 0, PageType::Any); }), 0);
  const HeldPage held = manager.GetPage(kFirst, 0, PageType::Index);
  EXPECT_EQ(Read(kSecond, 0), 0) << "who reads needn't wait";
  held.SetModified();
  EXPECT_TRUE(manager.HasChanges(kFirst));
  EXPECT_FALSE(manager.HasChanges(kSecond));
  EXPECT_EQ(ErrorOf([&] { manager.GetPage(kSecond, 0, PageType::Index); }), 0)
      << "as it was committed";
  // The page in held is still in use, and until it is released its session can neither commit nor
  // cancel.
  EXPECT_EQ(ErrorOf([&] { manager.ApplyChanges(kFirst); }), 20086);
  EXPECT_EQ(ErrorOf([&] { manager.CancelChanges(kFirst); }), 20088);
}

TEST_F(PageManager, ASavepointTakesBackWhatFollowedIt) {
  Store(4);
  Write(kOnlySession, 0, 10);
  manager.RemovePage(kOnlySession, 3);
  {
    const PageSavepoint savepoint(manager, kOnlySession);
    Write(kOnlySession, 0, 11);
    Write(kOnlySession, 0, 12);
    Write(kOnlySession, 1, 13);
    manager.AddPage(kOnlySession, PageType::Index);
    manager.RemovePage(kOnlySession, 2);
    // Destroyed before the outer savepoint, so the 14 is undone first, then everything since the
    // outer one began.
    const PageSavepoint inner(manager, kOnlySession);
    Write(kOnlySession, 1, 14);
  }
  EXPECT_EQ(Read(kOnlySession, 0), 10);
  EXPECT_EQ(Read(kOnlySession, 1), 1);
  {
    PageSavepoint savepoint(manager, kOnlySession);
    Write(kOnlySession, 0, 15);
    savepoint.Keep();
  }
  manager.TakeDiary();
  manager.ApplyChanges(kOnlySession);
  // Page 3 was removed before the savepoints, so that stands. Page 1 is not written, since its
  // changes were undone.
  EXPECT_EQ(manager.TakeDiary(), "-3 w0 ");
  EXPECT_EQ(Read(kOnlySession, 0), 15);
}

TEST_F(PageManager, ValuesThatAreGivenUpNeedNoMemory) {
  const auto get = [&](int32_t pageNo) {
    return manager.GetPage(kOnlySession, pageNo, PageType::Blobs);
  };
  for (int i = 0; i < 3; ++i) manager.AddPage(kOnlySession, PageType::Blobs);
  manager.ApplyChanges(kOnlySession);
  for (int i = 0; i < 3; ++i) {
    const HeldPage page = get(i);
    page.SetModified();
    page.Data()[0] = std::byte{7};
  }
  manager.RemovePage(kOnlySession, 0);
  // Outside a savepoint, removing the page gives up its changed copy, so the session reads the
  // committed 0 again.
  EXPECT_EQ(get(0).Data()[0], std::byte{0});
  {
    const PageSavepoint savepoint(manager, kOnlySession);
    manager.RemovePage(kOnlySession, 1);
    manager.RemovePage(kOnlySession, 2);
  }
  // Within a savepoint the changed copy must be kept, or the 7 could not come back.
  EXPECT_EQ(get(1).Data()[0], std::byte{7});
  manager.RemovePage(kOnlySession, 1);
  manager.TakeDiary();
  manager.ApplyChanges(kOnlySession);
  EXPECT_EQ(manager.TakeDiary(), "-0 -1 w2 ");
}

TEST(MemoryPageManager, ReusesPagesAndUndoesInPlace) {
  TKRVMemoryPageManager manager;
  for (int i = 0; i < 3; ++i)
    manager.AddPage(kOnlySession, PageType::Index).Data()[7] = std::byte{1};
  manager.RemovePage(kOnlySession, 1);
  manager.ApplyChanges(kOnlySession);
  {
    const PageSavepoint savepoint(manager, kOnlySession);
    // Declared after the savepoint, so the page is released before the change is undone.
    const HeldPage page = manager.GetPage(kOnlySession, 2, PageType::Index);
    page.SetModified();
    page.Data()[7] = std::byte{2};
  }
  EXPECT_EQ(manager.GetPage(kOnlySession, 2, PageType::Index).Data()[7], std::byte{1});
  const HeldPage again = manager.AddPage(kOnlySession, PageType::Index);
  EXPECT_EQ(again.PageNo(), 1);
  EXPECT_EQ(again.Data()[7], std::byte{0});
  EXPECT_EQ(manager.GetPageCount(), 3);
}

TEST(PageHeader, NamesAllTypesThatAreStored) {
  // Running up to Count covers a type added before it without a change here.
  for (uint16_t type = 1; type < static_cast<uint16_t>(PageType::Count); ++type)
    EXPECT_KRV_ERROR(CheckPageType(PageType{type}, PageType::Unknown, 7), 7, "Wrong page type");
}

}  // namespace
}  // namespace krv
