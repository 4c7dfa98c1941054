#include "page_manager.h"

#include <gtest/gtest.h>

#include <map>
#include <string>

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
  bool failWrites = false;

 protected:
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

class PageManager : public testing::Test {
 protected:
  // Pages 0 .. count-1, committed and out of the cache; the first data byte is the page number.
  void Store(int count) {
    for (int i = 0; i < count; ++i) manager.AddPage(0, PageType::Index).Data()[0] = std::byte(i);
    manager.SetMaxCachedPages(0);
    manager.ApplyChanges(0);
    manager.SetMaxCachedPages(1000);
    manager.TakeDiary();
  }
  int Read(int32_t session, int32_t pageNo) {
    return std::to_integer<int>(manager.GetPage(session, pageNo, PageType::Index).Data()[0]);
  }
  void Write(int32_t session, int32_t pageNo, int value) {
    const HeldPage page = manager.GetPage(session, pageNo, PageType::Index);
    page.SetModified(0, 1);
    page.Data()[0] = std::byte(value);
  }

  DiaryManager manager;
};

TEST_F(PageManager, KeepsChangesWithTheirSessionUntilCommit) {
  Store(3);
  Write(1, 2, 20);
  EXPECT_EQ(Read(1, 2), 20);
  EXPECT_EQ(Read(2, 2), 2);
  Write(1, 0, 30);
  manager.TakeDiary();
  manager.ApplyChanges(1);
  EXPECT_EQ(manager.TakeDiary(), "w0 w2 ");
  EXPECT_EQ(Read(2, 2), 20);

  Write(1, 1, 40);
  manager.AddPage(1, PageType::Index);
  manager.CancelChanges(1);
  EXPECT_EQ(manager.TakeDiary(), "r1 +3 -3 ");
  EXPECT_EQ(Read(1, 1), 1);
}

TEST_F(PageManager, FreesRemovedPagesFirstAndDoesNotWriteThem) {
  Store(4);
  for (int i = 0; i < 4; ++i) Write(0, i, 9);
  manager.RemovePage(0, 2);
  manager.RemovePage(0, 1);
  manager.TakeDiary();
  manager.ApplyChanges(0);
  EXPECT_EQ(manager.TakeDiary(), "-2 -1 w0 w3 ");
  EXPECT_EQ(ErrorOf([&] { Read(0, 2); }), 1);
  EXPECT_EQ(ErrorOf([&] { Read(0, 2); }), 1) << "a failed read must not stay in the cache";
}

// A transaction that replaces values again and again needs no more room than the last of them.
TEST_F(PageManager, TakesItsOwnPagesAgainWithinATransaction) {
  Store(1);
  const auto add = [&](int value) {
    const HeldPage page = manager.AddPage(0, PageType::Index);
    EXPECT_EQ(page.Data()[1], std::byte{0});
    page.Data()[0] = page.Data()[1] = std::byte(value);
    return page.PageNo();
  };
  EXPECT_EQ(add(7), 1);
  EXPECT_EQ(add(8), 2);
  manager.RemovePage(0, 1);
  EXPECT_EQ(add(9), 1);
  manager.RemovePage(0, 1);
  {
    // What a failed statement did is taken back: page 1 is free again and page 2 has its value.
    const PageSavepoint savepoint(manager, 0);
    EXPECT_EQ(add(10), 1);
    manager.RemovePage(0, 2);
    EXPECT_EQ(add(11), 2);
    EXPECT_EQ(add(12), 3);
    manager.RemovePage(0, 3);
  }
  EXPECT_EQ(Read(0, 2), 8);
  EXPECT_EQ(add(13), 1);
  {
    const HeldPage held = manager.GetPage(0, 2, PageType::Index);
    manager.RemovePage(0, 2);
    EXPECT_EQ(add(14), 4) << "somebody still reads page 2";
  }
  manager.TakeDiary();
  manager.ApplyChanges(0);
  EXPECT_EQ(manager.TakeDiary(), "-2 w1 w4 ");
  EXPECT_EQ(Read(0, 1), 13);
}

TEST_F(PageManager, AFailedCommitKeepsWhatItCouldNotWrite) {
  Store(4);
  for (int i = 0; i < 4; ++i) Write(0, i, 9);
  manager.TakeDiary();
  manager.failWrites = true;
  EXPECT_EQ(ErrorOf([&] { manager.ApplyChanges(0); }), 2);
  EXPECT_EQ(Read(0, 2), 9);
  manager.failWrites = false;
  manager.ApplyChanges(0);
  EXPECT_EQ(manager.TakeDiary(), "w0 w1 w2 w3 ");
}

TEST_F(PageManager, DropsThePagesThatWaitedLongest) {
  Store(6);
  manager.SetMaxCachedPages(3);
  for (int i = 0; i < 5; ++i) Read(0, i);
  manager.TakeDiary();
  for (int i : {4, 3, 2}) Read(0, i);
  EXPECT_EQ(manager.TakeDiary(), "");

  const HeldPage held = manager.GetPage(0, 2, PageType::Index);
  for (int i : {0, 1, 3, 4, 5}) Read(0, i);
  manager.TakeDiary();
  EXPECT_EQ(Read(0, 2), 2);
  EXPECT_EQ(manager.TakeDiary(), "");
}

TEST_F(PageManager, RefusesWrongUse) {
  Store(2);
  EXPECT_EQ(ErrorOf([&] { manager.GetPage(kNoSession, 0, PageType::Index); }), 20186);
  EXPECT_EQ(ErrorOf([&] { manager.GetPage(0, 0, PageType::Records); }), 20153);
  EXPECT_EQ(ErrorOf([&] { manager.GetPage(0, 0, PageType::Any); }), 0);
  const HeldPage held = manager.GetPage(1, 0, PageType::Index);
  EXPECT_EQ(Read(2, 0), 0) << "who reads needn't wait";
  held.SetModified();
  EXPECT_TRUE(manager.HasChanges(1));
  EXPECT_FALSE(manager.HasChanges(2));
  EXPECT_EQ(ErrorOf([&] { manager.GetPage(2, 0, PageType::Index); }), 0) << "as it was committed";
  EXPECT_EQ(ErrorOf([&] { manager.ApplyChanges(1); }), 20086);
  EXPECT_EQ(ErrorOf([&] { manager.CancelChanges(1); }), 20088);
}

TEST_F(PageManager, ASavepointTakesBackWhatFollowedIt) {
  Store(4);
  Write(0, 0, 10);
  manager.RemovePage(0, 3);
  {
    const PageSavepoint savepoint(manager, 0);
    Write(0, 0, 11);
    Write(0, 0, 12);
    Write(0, 1, 13);
    manager.AddPage(0, PageType::Index);
    manager.RemovePage(0, 2);
    const PageSavepoint inner(manager, 0);
    Write(0, 1, 14);
  }
  EXPECT_EQ(Read(0, 0), 10);
  EXPECT_EQ(Read(0, 1), 1);
  {
    PageSavepoint savepoint(manager, 0);
    Write(0, 0, 15);
    savepoint.Keep();
  }
  manager.TakeDiary();
  manager.ApplyChanges(0);
  EXPECT_EQ(manager.TakeDiary(), "-3 w0 ");
  EXPECT_EQ(Read(0, 0), 15);
}

TEST_F(PageManager, ValuesThatAreGivenUpNeedNoMemory) {
  const auto get = [&](int32_t pageNo) { return manager.GetPage(0, pageNo, PageType::Blobs); };
  for (int i = 0; i < 3; ++i) manager.AddPage(0, PageType::Blobs);
  manager.ApplyChanges(0);
  for (int i = 0; i < 3; ++i) {
    const HeldPage page = get(i);
    page.SetModified();
    page.Data()[0] = std::byte{7};
  }
  manager.RemovePage(0, 0);
  EXPECT_EQ(get(0).Data()[0], std::byte{0});
  {
    const PageSavepoint savepoint(manager, 0);
    manager.RemovePage(0, 1);
    manager.RemovePage(0, 2);
  }
  EXPECT_EQ(get(1).Data()[0], std::byte{7});
  manager.RemovePage(0, 1);
  manager.TakeDiary();
  manager.ApplyChanges(0);
  EXPECT_EQ(manager.TakeDiary(), "-0 -1 w2 ");
}

TEST(MemoryPageManager, ReusesPagesAndUndoesInPlace) {
  TKRVMemoryPageManager manager;
  for (int i = 0; i < 3; ++i) manager.AddPage(0, PageType::Index).Data()[7] = std::byte{1};
  manager.RemovePage(0, 1);
  manager.ApplyChanges(0);
  {
    const PageSavepoint savepoint(manager, 0);
    const HeldPage page = manager.GetPage(0, 2, PageType::Index);
    page.SetModified();
    page.Data()[7] = std::byte{2};
  }
  EXPECT_EQ(manager.GetPage(0, 2, PageType::Index).Data()[7], std::byte{1});
  const HeldPage again = manager.AddPage(0, PageType::Index);
  EXPECT_EQ(again.PageNo(), 1);
  EXPECT_EQ(again.Data()[7], std::byte{0});
  EXPECT_EQ(manager.GetPageCount(), 3);
}

}  // namespace
}  // namespace krv
