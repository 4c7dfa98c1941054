// A change that fails half-way leaves nothing behind.

#include <gtest/gtest.h>

#include <random>

#include "btree_record_index.h"
#include "memory_database.h"
#include "table_scan.h"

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
    session_.SessionID = 0;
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

TEST(TableChanges, AreWholeOrNothing) {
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

  std::mt19937 random(5);
  const auto put = [&] {
    const auto number = static_cast<int32_t>(random() % 1000);
    const std::string text(random() % 200, static_cast<char>('a' + random() % 26));
    std::memset(cursor.RecordBuffer, 0, cursor.DataSize);
    std::memcpy(cursor.RecordBuffer + table.Fields.Defs[0].MemoryOffset, &number, 4);
    std::memcpy(cursor.RecordBuffer + table.Fields.Defs[1].MemoryOffset, text.data(), text.size());
  };
  int64_t count = 0;
  int failures = 0;
  for (int i = 0; i < 3000; ++i) {
    pagesRunOut = random() % 2 != 0;
    const bool update = count > 0 && random() % 3 == 0;
    OwnedRecord stored = cursor.AllocRecordBuffer();
    if (update) {
      cursor.CurrentRecordID = *table.Records->SeekPhysicalRecNo(0, 1 + random() % count);
      table.Records->ReadRecord(0, cursor.CurrentRecordID, stored.get());
    }
    put();
    try {
      if (update) {
        table.UpdateRecord(cursor, stored.get());
      } else {
        table.InsertRecord(cursor);
        ++count;
      }
    } catch (const EKRVException&) {
      ++failures;
    }
    ASSERT_EQ(table.Records->RecordCount, count);
  }
  pagesRunOut = false;
  EXPECT_GT(failures, 20);

  for (const TKRVIndexDef& def : table.Indexes->Defs) {
    TKRVBTreeRecordIndex& index = table.Indexes->GetIndex(def.ObjectID);
    index.Tree.CheckIntegrity(0);
    int64_t entries = 0;
    TKRVKeyPath path, found;
    for (bool more = index.Tree.First(0, path); more; more = index.Tree.Next(0, path), ++entries) {
      const TKRVRecordID id = index.RecordAt(0, path);
      ASSERT_TRUE(table.Records->ReadRecord(0, id, cursor.RecordBuffer));
      ASSERT_TRUE(index.FindPosition(0, id, cursor.RecordBuffer, found));
    }
    EXPECT_EQ(entries, count);
  }
}

}  // namespace
}  // namespace krv
