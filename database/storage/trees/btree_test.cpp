// Trees against plain ordered containers, under random changes. Pages are small, so that trees are
// deep, and columns are cut short, so that keys often begin alike.

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "btree_page_index.h"
#include "btree_record_index.h"

namespace krv {
namespace {

constexpr TKRVSessionID kSession{0};

// Keeps pages in memory, each as a vector at the index of its page number. An empty vector marks a
// removed page, so numbers are not given out twice and later pages stay where they are.
class SmallPages : public TKRVPageManager {
 public:
  SmallPages() : TKRVPageManager(256, 0) { SetMaxCachedPages(8); }

 protected:
  void InternalAddPage(TKRVPage& page) override {
    AllocBuffer(page);
    std::fill_n(page.Buffer, PageSize(), std::byte{0});
    page.PageNo = static_cast<int32_t>(stored_.size());
    stored_.emplace_back(PageSize());
    ++pageCount_;
  }
  void InternalRemovePage(int32_t pageNo) override {
    StoredPage(pageNo).clear();
    --pageCount_;
  }
  void InternalReadPage(TKRVPage& page) override {
    AllocBuffer(page);
    std::ranges::copy(StoredPage(page.PageNo), page.Buffer);
  }
  void InternalWritePage(TKRVPage& page) override {
    std::copy_n(page.Buffer, PageSize(), StoredPage(page.PageNo).begin());
  }

 public:
  std::vector<std::byte>& StoredPage(int32_t pageNo) {
    // Damaged trees ask for pages that do not exist. An EKRVException, which SurvivesDamage
    // catches, answers them instead of a read outside stored_.
    if (pageNo < 0 || static_cast<size_t>(pageNo) >= stored_.size() || stored_[pageNo].empty())
      throw EKRVException(1, "No such page");
    return stored_[pageNo];
  }

 private:
  std::vector<std::vector<std::byte>> stored_;
};

// Holds records in a map sorted by ID, so Step can go through them with upper_bound. The functions
// for physical and approximate record numbers only give fixed answers.
class Records : public TKRVBaseRecordManager {
 public:
  explicit Records(size_t size) : size_(size) {}

  void Clear(TKRVSessionID) override { records_.clear(); }
  TKRVRecordID InsertRecord(TKRVSessionID, const std::byte* record) override {
    // The first part goes up after each seven records and the second takes steps of 9000, up to
    // 54000. With last_ at 8 the ID is {1, 9000}. Values above 32767 would sort wrongly if the 16
    // bits were read as signed.
    const TKRVRecordID id{last_ / 7, static_cast<uint16_t>(last_ % 7 * 9000)};
    ++last_;
    records_[id].assign(record, record + size_);
    RecordCount = static_cast<int64_t>(records_.size());
    return id;
  }
  bool UpdateRecord(TKRVSessionID, const std::byte* record, TKRVRecordID id) override {
    records_.at(id).assign(record, record + size_);
    return true;
  }
  bool DeleteRecord(TKRVSessionID, TKRVRecordID id) override { return records_.erase(id) == 1; }
  bool ReadRecord(TKRVSessionID, TKRVRecordID id, std::byte* record) override {
    const auto found = records_.find(id);
    if (found != records_.end()) std::ranges::copy(found->second, record);
    return found != records_.end();
  }
  TKRVGetResult Step(TKRVSessionID, TKRVBookmark& place, bool, std::byte* record) override {
    // upper_bound finds the next record even if the one at place has been deleted since. The
    // direction is ignored: steps go forward.
    const auto next = place.Bof ? records_.begin() : records_.upper_bound(place.RecordID);
    place.Bof = false;
    place.Eof = next == records_.end();
    if (place.Eof) return TKRVGetResult::Eof;
    place.RecordID = next->first;
    std::ranges::copy(next->second, record);
    return TKRVGetResult::Ok;
  }
  int64_t GetPhysicalRecNo(TKRVSessionID, TKRVRecordID) override { return -1; }
  std::optional<TKRVRecordID> SeekPhysicalRecNo(TKRVSessionID, int64_t) override { return {}; }
  int64_t GetApproxRecNo(TKRVRecordID) override { return 0; }
  int64_t RecordIDToRecordNo(TKRVRecordID) const override { return 0; }
  TKRVRecordID RecordNoToRecordID(int64_t) const override { return {}; }

 private:
  size_t size_;
  int32_t last_ = 0;
  std::map<TKRVRecordID, std::vector<std::byte>> records_;
};

struct Row {
  std::optional<std::string> text;
  std::optional<int32_t> number;
  TKRVRecordID id;
};

// An index over both columns, and what it should hold.
class RecordIndexTest : public testing::TestWithParam<std::tuple<bool, bool, int>> {
 protected:
  // records_ and index_ are optional because they can be built only after CalcOffsets has settled
  // the record size. No record exists yet, so Create makes an empty tree.
  RecordIndexTest() {
    fields_.AddFieldDef("text", AdvancedType::String, 12);
    fields_.AddFieldDef("number", AdvancedType::Integer);
    fields_.CalcOffsets();
    const auto [numberFirst, isDescending, cut] = GetParam();
    def_.Columns = {{.Name = "TEXT", .Descending = isDescending, .MaxIndexedSize = cut},
                    {.Name = "number", .MaxIndexedSize = cut}};
    if (numberFirst) std::swap(def_.Columns[0], def_.Columns[1]);
    records_.emplace(fields_.GetMemoryRecordSize());
    index_.emplace(def_, fields_, *records_, pages_);
    index_->Create(kSession);
  }

  OwnedRecord Encode(const Row& row) const {
    auto record = AllocBytes(fields_.GetMemoryRecordSize());
    SetBitValue(!row.text, 0, record.get());
    SetBitValue(!row.number, 1, record.get());
    if (row.text) std::memcpy(&record[fields_[0].MemoryOffset], row.text->data(), row.text->size());
    if (row.number) std::memcpy(&record[fields_[1].MemoryOffset], &*row.number, 4);
    return record;
  }

  Row RandomRow() {
    Row row;
    const auto draw = [&](int below) { return static_cast<int>(random_() % below); };
    if (draw(8) > 0) {
      row.text.emplace();
      // Two letters and at most 9 characters make many texts alike, above all in their first 3
      // characters, for which there are just 8 full combinations. Equal rows are wanted as well:
      // they are told apart by ID.
      for (int i = draw(10); i-- > 0;) *row.text += static_cast<char>('a' + draw(2));
    }
    if (draw(8) > 0) row.number = draw(60) - 30;
    return row;
  }

  // Optional values put what is missing first, as NULL is.
  bool IsBefore(const Row& a, const Row& b, int columns) const {
    const auto [numberFirst, isDescending, cut] = GetParam();
    const auto byNumber = a.number <=> b.number;
    const auto byText = isDescending ? b.text <=> a.text : a.text <=> b.text;
    if (numberFirst) {
      if (byNumber != 0) return byNumber < 0;
      return columns > 1 && byText < 0;
    }
    if (byText != 0) return byText < 0;
    return columns > 1 && byNumber < 0;
  }

  void Insert(Row row) {
    const OwnedRecord record = Encode(row);
    // The record is stored first: this gives it its ID, and comparing cut keys may need the stored
    // record.
    row.id = records_->InsertRecord(kSession, record.get());
    index_->InsertKey(kSession, record.get(), row.id);
    rows_.push_back(row);
  }
  void Update(size_t i, Row row) {
    row.id = rows_[i].id;
    const OwnedRecord before = Encode(rows_[i]), after = Encode(row);
    // The index changes while the old record is still stored, since finding the old entry may mean
    // reading it.
    index_->UpdateKey(kSession, before.get(), after.get(), row.id);
    records_->UpdateRecord(kSession, after.get(), row.id);
    rows_[i] = row;
  }
  void Delete(size_t i) {
    // As in Update, the key goes before the record. Moving the last row into the gap breaks the
    // sort order, which Check restores.
    index_->DeleteKey(kSession, Encode(rows_[i]).get(), rows_[i].id);
    records_->DeleteRecord(kSession, rows_[i].id);
    rows_[i] = rows_.back();
    rows_.pop_back();
  }

  // Sorts rows_ as the index should be, then walks the tree both ways against it. CheckSeeks and
  // the record numbers in the tests rely on rows_ being left sorted.
  void Check() {
    index_->Tree.CheckIntegrity(kSession);
    std::ranges::sort(rows_, [&](const Row& a, const Row& b) {
      return IsBefore(a, b, 2) || (!IsBefore(b, a, 2) && a.id < b.id);
    });
    TKRVKeyPath path;
    bool found = index_->Tree.First(kSession, path);
    for (const Row& row : rows_) {
      ASSERT_TRUE(found);
      ASSERT_EQ(index_->RecordAt(kSession, path), row.id);
      found = index_->Tree.Next(kSession, path);
    }
    ASSERT_FALSE(found);
    found = index_->Tree.Last(kSession, path);
    for (size_t i = rows_.size(); i-- > 0; found = index_->Tree.Prior(kSession, path))
      ASSERT_EQ(index_->RecordAt(kSession, path), rows_[i].id);
    ASSERT_FALSE(found);
  }

  void CheckSeeks() {
    const Row probe = RandomRow();
    const OwnedRecord record = Encode(probe);
    for (int columns = 1; columns <= 2; ++columns) {
      for (int relation = 1; relation <= 5; ++relation) {
        const TKRVIndexBound bound{static_cast<TKRVKeyRelation>(relation), record.get(),
                                   static_cast<size_t>(columns)};
        const auto isInside = [&](const Row& row) {
          const bool less = IsBefore(row, probe, columns), greater = IsBefore(probe, row, columns);
          // Relations 1 to 5 index this array, so its order must be that of TKRVKeyRelation:
          // equal, less, greater, less or equal, greater or equal. For relation 4, inside[3] is
          // !greater.
          const bool inside[] = {!less && !greater, less, greater, !greater, !less};
          EXPECT_EQ(index_->IsInside(Encode(row).get(), bound), inside[relation - 1]);
          return inside[relation - 1];
        };
        TKRVKeyPath path;
        // A plain search through the sorted rows gives the expected entry. It stops at the first
        // hit, so IsInside is tested here just for the rows up to there.
        const auto first = std::ranges::find_if(rows_, isInside);
        ASSERT_EQ(index_->Seek(kSession, bound, true, path), first != rows_.end());
        if (first == rows_.end()) continue;
        ASSERT_EQ(index_->RecordAt(kSession, path), first->id);
        const auto last = std::ranges::find_if(rows_.rbegin(), rows_.rend(), isInside);
        ASSERT_TRUE(index_->Seek(kSession, bound, false, path));
        ASSERT_EQ(index_->RecordAt(kSession, path), last->id);
      }
    }
  }

  std::mt19937 random_{42};
  TKRVFieldDefs fields_;
  TKRVIndexDef def_;
  SmallPages pages_;
  std::optional<Records> records_;
  std::optional<TKRVBTreeRecordIndex> index_;
  std::vector<Row> rows_;
};

TEST_P(RecordIndexTest, StaysInStepWithItsRecords) {
  for (int round = 0; round < 40; ++round) {
    // Grows, stays and shrinks again.
    const unsigned growth = round < 15 ? 8 : round < 25 ? 4 : 1;
    for (int i = 0; i < 100; ++i) {
      // With growth 8, a round has about 80 insertions, 10 deletions and 10 updates; with 4 it has
      // 40, 50 and 10; with 1 it has 10, 80 and 10. The tree thus reaches about 1000 rows and is
      // close to empty at the end.
      const unsigned dice = random_() % 10;
      if (rows_.empty() || dice < growth)
        Insert(RandomRow());
      else if (dice == 9)
        Update(random_() % rows_.size(), RandomRow());
      else
        Delete(random_() % rows_.size());
    }
    ASSERT_NO_FATAL_FAILURE(Check());
    for (int i = 0; i < 5; ++i) ASSERT_NO_FATAL_FAILURE(CheckSeeks());
    if (!rows_.empty()) {
      const size_t i = random_() % rows_.size();
      EXPECT_EQ(index_->GetRecNo(kSession, rows_[i].id, Encode(rows_[i]).get()), i + 1);
      EXPECT_EQ(index_->SeekRecNo(kSession, i + 1), rows_[i].id);
    }
    pages_.ApplyChanges(kSession);
  }
  while (!rows_.empty()) Delete(0);
  pages_.ApplyChanges(kSession);
  EXPECT_EQ(pages_.GetPageCount(), 1);  // the root
}

TEST_P(RecordIndexTest, IsBuiltFromRecordsInAnyOrder) {
  for (int i = 0; i < 3000; ++i) {
    Row row = RandomRow();
    // These records bypass the index, whose tree from the fixture is still empty. The Create below
    // finds a RecordCount of 3000 and fills a tree from them.
    row.id = records_->InsertRecord(kSession, Encode(row).get());
    rows_.push_back(row);
  }
  index_->Create(kSession);
  ASSERT_NO_FATAL_FAILURE(Check());
  const bool isCut = std::get<2>(GetParam()) == 3;  // most texts, and all numbers
  // Cut at 3, numbers of 4 bytes and longer texts do not fit; cut at 20, both columns do. The two
  // checks together ask for more than 80 percent in the first case and exactly 0 in the second.
  EXPECT_EQ(index_->EstimateCutKeys(kSession) > 80, isCut);
  EXPECT_EQ(index_->EstimateCutKeys(kSession) == 0, !isCut);
  for (int i = 0; i < 500; ++i) Insert(RandomRow());
  for (int i = 0; i < 500; ++i) Delete(random_() % rows_.size());
  ASSERT_NO_FATAL_FAILURE(Check());
  index_->Tree.Drop(kSession);
}

// Operations on damaged pages end, with a result or an exception.
TEST_P(RecordIndexTest, SurvivesDamage) {
  for (int i = 0; i < 400; ++i) Insert(RandomRow());
  pages_.ApplyChanges(kSession);
  const int32_t pageCount = pages_.GetPageCount();
  std::vector<std::vector<std::byte>> good;
  for (int32_t i = 0; i < pageCount; ++i) good.push_back(pages_.StoredPage(i));

  int failures = 0;
  for (int round = 0; round < 400; ++round) {
    SmallPages damaged;
    damaged.SetMaxCachedPages(1);
    for (const auto& page : good) {
      // A new SmallPages counts from 0, so each copy gets its old page number and the links
      // between pages still hold.
      const HeldPage added = damaged.AddPage(kSession, PageType::Index);
      std::ranges::copy(page, added.Data());
    }
    damaged.ApplyChanges(kSession);
    for (int i = 0; i < 3; ++i) {
      std::vector<std::byte>& page = damaged.StoredPage(random_() % pageCount);
      // About half of the hits go to the header. Three in four write a number below pageCount,
      // which can pass for a real page number; the rest write 255.
      page[random_() % (random_() % 2 ? TKRVBTreePage::kHeaderSize : page.size())] =
          std::byte(random_() % 4 == 0 ? 255 : random_() % pageCount);
    }
    TKRVIndexDef def = def_;
    // def_ does not know the root that Create chose, so it is taken from the undamaged tree.
    def.RootPageNo = index_->Tree.RootPageNo;
    TKRVBTreeRecordIndex index(def, fields_, *records_, damaged);

    // Only EKRVException counts as an orderly failure; another exception, a crash or an endless
    // loop fails the test. Operations go on after a failure, on whatever the last one left behind.
    const auto attempt = [&](auto operation) {
      try {
        operation();
      } catch (const EKRVException&) {
        ++failures;
      }
    };
    TKRVKeyPath path;
    attempt([&] {
      for (bool found = index.Tree.First(kSession, path); found;)
        found = index.Tree.Next(kSession, path);
    });
    attempt([&] {
      for (bool found = index.Tree.Last(kSession, path); found;)
        found = index.Tree.Prior(kSession, path);
    });
    attempt([&] { index.Tree.CheckIntegrity(kSession); });
    attempt([&] { index.SeekRecNo(kSession, 399); });
    for (int i = 0; i < 20; ++i) {
      const Row& row = rows_[random_() % rows_.size()];
      const OwnedRecord record = Encode(row);
      attempt([&] { index.GetRecNo(kSession, row.id, record.get()); });
      attempt([&] { index.DeleteKey(kSession, record.get(), row.id); });
      attempt([&] { index.InsertKey(kSession, record.get(), row.id); });
    }
    attempt([&] { index.Tree.Empty(kSession); });
  }
  // Each round makes 65 attempts. If hardly one failed, the damage would have missed the parts
  // that matter.
  EXPECT_GT(failures, 100);
}

INSTANTIATE_TEST_SUITE_P(Columns, RecordIndexTest,
                         testing::Combine(testing::Bool(), testing::Bool(),
                                          testing::Values(3, 20)));

TEST(RecordIndex, NumbersItsPositionsInTheirOrder) {
  TKRVKeyPath path;
  path.Push(7, 1, 3);
  path.Push(8, 4, 9);
  // FromNumber below gets just 25 and 9, so back can equal path only if equality asks for no more
  // than these two numbers carry.
  EXPECT_EQ(path.ToNumber(9), 25);
  const TKRVKeyPath back = TKRVKeyPath::FromNumber(25, 9);
  EXPECT_EQ(back, path);
}

TEST(PageIndex, KnowsWherePagesHaveRoom) {
  SmallPages pages;
  TKRVBTreeRecordPageIndex index(pages);
  index.RecordsPerPage = 3;
  index.CreateTree(kSession);
  EXPECT_FALSE(index.TakeRoom(kSession, 1));
  EXPECT_FALSE(index.GetFirstPage(kSession));

  std::map<int32_t, int64_t> used;
  std::mt19937 random{7};
  for (int i = 0; i < 4000; ++i) {
    const auto pageNo = static_cast<int32_t>(random() % 300);
    if (random() % 3 > 0 && used[pageNo] < 3) {
      index.AddUsage(kSession, 1, pageNo);
      ++used[pageNo];
    } else if (used[pageNo] > 0) {
      index.RemoveUsage(kSession, 1, pageNo);
      --used[pageNo];
    }
  }
  // Reading used[pageNo] above also creates entries of 0. They are erased because the index is
  // expected to list just the pages that have records.
  std::erase_if(used, [](const auto& entry) { return entry.second == 0; });
  auto at = index.GetFirstPage(kSession);
  int64_t before = 0;
  for (const auto& [pageNo, count] : used) {
    ASSERT_TRUE(at);
    ASSERT_EQ(at->PageNo, pageNo);
    ASSERT_EQ(static_cast<int64_t>(at->Used), count);
    ASSERT_EQ(index.GetRecordsBefore(kSession, pageNo), before);
    // Record numbers start at 0 here. With 5 records before a page that has 3, number 7 is its
    // last one, at index 2.
    const auto place = index.FindPageByRecordNo(kSession, before + count - 1);
    ASSERT_EQ(place.PageNo, pageNo);
    ASSERT_EQ(place.IndexInPage, count - 1);
    before += count;
    at = index.GetNextPage(kSession, pageNo);
  }
  EXPECT_FALSE(at);
  EXPECT_EQ(index.GetLastPage(kSession)->PageNo, used.rbegin()->first);
  EXPECT_THROW(index.FindPageByRecordNo(kSession, before), EKRVException);
  const auto room = index.TakeRoom(kSession, 1);
  ASSERT_TRUE(room);
  EXPECT_LT(used[*room], 3);

  const auto full = std::ranges::find_if(used, [](const auto& page) { return page.second == 3; });
  // A page with 3 records is full, and page 5000 lies beyond the 300 numbers used above, so both
  // changes must be refused.
  EXPECT_THROW(index.AddUsage(kSession, 1, full->first), EKRVException);
  EXPECT_THROW(index.RemoveUsage(kSession, 1, 5000), EKRVException);
}

}  // namespace
}  // namespace krv
