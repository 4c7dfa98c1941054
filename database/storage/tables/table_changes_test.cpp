// A change that fails half-way leaves nothing behind.

#include <gtest/gtest.h>

#include <cstdlib>
#include <new>
#include <random>

#include "btree_record_index.h"
#include "memory_database.h"
#include "table_scan.h"

// The memory runs out after so many allocations; below 0, it doesn't.
static int allocationsLeft = -1;

// Where the compiler saw into only one of a pair, it would take them for a mismatch.
[[gnu::noinline]] void* operator new(size_t size) {
  if (allocationsLeft >= 0 && allocationsLeft-- == 0) throw std::bad_alloc();
  if (void* block = std::malloc(size)) return block;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }

namespace krv {

// Sessions are made in the room above. Those of these tests connect to nothing.
TKRVLocalSession::~TKRVLocalSession() = default;

namespace {

bool pagesRunOut = false;

class ScarcePages : public TKRVMemoryPageManager {
 protected:
  void InternalAddPage(TKRVPage& page) override {
    if (pagesRunOut) throw EKRVException(1, "No more pages");
    TKRVMemoryPageManager::InternalAddPage(page);
  }
};

class ScarceTable : public TKRVMemoryTableData {
 public:
  using TKRVMemoryTableData::TKRVMemoryTableData;

 protected:
  std::unique_ptr<TKRVPageManager> MakePages() override { return std::make_unique<ScarcePages>(); }
};

class TestCursor : public TKRVCursor {
 public:
  explicit TestCursor(TKRVTableData& table) {
    Session = &session_;
    session_.SessionID = kOnlySession;
    DataSize = table.Fields.Defs.GetMemoryRecordSize();
    BufferSize = RecordSize();
    record_ = AllocRecordBuffer();
    RecordBuffer = record_.get();
    scan_ = std::make_unique<TKRVScan>(table, *this);
  }

 private:
  TKRVLocalSession session_;
  OwnedRecord record_;
};

// Returns how many changes failed.
int ChangeAtRandom(std::mt19937& random, int changes) {
  TKRVMemoryDatabaseData database;
  ScarceTable table(database, "T");
  TKRVFieldDefs fields;
  fields.AddFieldDef("a", AdvancedType::Integer);
  fields.AddFieldDef("b", AdvancedType::String, 200);
  TKRVIndexDefs indexes;
  indexes.AddIndexDef("byA", {{.Name = "a"}});
  indexes.AddIndexDef("byB", {{.Name = "b", .MaxIndexedSize = 200}, {.Name = "a"}});
  {
    TestCursor creator(table);
    table.CreateTable(creator, fields, indexes, {});
  }
  TestCursor cursor(table);

  const auto put = [&] {
    const auto number = static_cast<int32_t>(random() % 1000);
    const std::string text(random() % 200, static_cast<char>('a' + random() % 26));
    std::memset(cursor.RecordBuffer, 0, cursor.DataSize);
    std::memcpy(cursor.RecordBuffer + table.Fields.Defs[0].MemoryOffset, &number, 4);
    std::memcpy(cursor.RecordBuffer + table.Fields.Defs[1].MemoryOffset, text.data(), text.size());
  };
  int64_t count = 0;
  int failures = 0;
  for (int i = 0; i < changes; ++i) {
    pagesRunOut = random() % 3 == 0;
    const bool update = count > 0 && random() % 3 == 0;
    OwnedRecord stored = cursor.AllocRecordBuffer();
    if (update) {
      cursor.CurrentRecordID =
          *table.Records->SeekPhysicalRecNo(kOnlySession, 1 + random() % count);
      table.Records->ReadRecord(kOnlySession, cursor.CurrentRecordID, stored.get());
    }
    put();
    if (random() % 3 == 0) allocationsLeft = static_cast<int>(random() % 8);
    try {
      if (update) {
        table.UpdateRecord(cursor, stored.get());
      } else {
        table.InsertRecord(cursor);
        ++count;
      }
    } catch (const std::exception&) {
      ++failures;
    }
    allocationsLeft = -1;
    EXPECT_EQ(table.Records->RecordCount, count);
  }
  pagesRunOut = false;

  for (const TKRVIndexDef& def : table.Indexes->Defs) {
    TKRVBTreeRecordIndex& index = table.Indexes->GetIndex(def.ObjectID);
    index.Tree.CheckIntegrity(kOnlySession);
    int64_t entries = 0;
    TKRVKeyPath path, found;
    for (bool more = index.Tree.First(kOnlySession, path); more;
         more = index.Tree.Next(kOnlySession, path), ++entries) {
      const TKRVRecordID id = index.RecordAt(kOnlySession, path);
      EXPECT_TRUE(table.Records->ReadRecord(kOnlySession, id, cursor.RecordBuffer));
      EXPECT_TRUE(index.FindPosition(kOnlySession, id, cursor.RecordBuffer, found));
    }
    EXPECT_EQ(entries, count);
  }
  return failures;
}

TEST(TableChanges, AreWholeOrNothing) {
  std::mt19937 random(5);
  EXPECT_GT(ChangeAtRandom(random, 3000), 20);
  // Buffers that grow with a table do so most often in the beginning.
  for (int i = 0; i < 200 && !HasFailure(); ++i) ChangeAtRandom(random, 30);
}

}  // namespace
}  // namespace krv
