/*
 * Checks that temporary records, blobs and pages come back unchanged when memory limits are small.
 * Each test lowers a limit, writes numbered contents in order and reads them back, so that a
 * mix-up of places shows as a wrong number. The records are also walked in both directions, and
 * the pages are removed and added again.
 */
#include "temporary_records.h"

#include <gtest/gtest.h>

#include <cstring>

#include "memory_manager.h"
#include "temporary_page_manager.h"

namespace krv {
namespace {

TEST(TemporaryRecords, GoOnInAFile) {
  // 64 KiB blocks of 1000-byte records: 65 in each; five records stay in memory.
  TKRVTemporaryRecordManager records(1000, false);
  // Of the 500 records, 495 go beyond the limit: seven full blocks in the file and 40 records in
  // the block that is being filled.
  records.SetMemoryLimit(5);
  std::vector<std::byte> record(1000);
  const auto insert = [&](int value) {
    // The number is near the end of the record, so a record that was cut short would show as well.
    std::memcpy(record.data() + 990, &value, 4);
    return records.InsertRecord(kOnlySession, record.data());
  };
  const auto valueOf = [&] {
    int value;
    std::memcpy(&value, record.data() + 990, 4);
    return value;
  };
  for (int i = 0; i < 500; ++i) {
    EXPECT_EQ(records.RecordIDToRecordNo(insert(i)), i);
    // As when a key can't be stored: the record goes again.
    if (i % 65 < 6) {
      // These rounds surround the places where storage changes. At i = 4 the extra record has
      // number 5, the first beyond the limit; at i = 69 it has number 70, which sends the first
      // full block to the file before it is taken back.
      EXPECT_TRUE(records.DeleteRecord(kOnlySession, insert(-1)));
    }
  }
  // Number 3 isn't the last record, and no other can go.
  EXPECT_FALSE(records.DeleteRecord(kOnlySession, records.RecordNoToRecordID(3)));

  TKRVBookmark place{.RecordID = {}, .Bof = true};
  for (int i = 0; i < 500; ++i) {
    ASSERT_EQ(records.Step(kOnlySession, place, true, record.data()), TKRVGetResult::Ok);
    ASSERT_EQ(valueOf(), i);
  }
  EXPECT_EQ(records.Step(kOnlySession, place, true, record.data()), TKRVGetResult::Eof);
  // The place is at Eof now, so the first step back gives record 499.
  for (int i = 499; i >= 0; --i) {
    ASSERT_EQ(records.Step(kOnlySession, place, false, record.data()), TKRVGetResult::Ok);
    ASSERT_EQ(valueOf(), i);
  }
  EXPECT_EQ(records.Step(kOnlySession, place, false, record.data()), TKRVGetResult::Bof);
  records.Clear(kOnlySession);
  // Numbers start again at 0 after Clear.
  EXPECT_EQ(records.RecordIDToRecordNo(insert(7)), 0);
}

TEST(TemporaryBlobStore, GoesOnInAFileWhenOthersTakeTheMemory) {
  TKRVTemporaryBlobStore store(false);
  const auto contentOf = [](int i) { return std::vector(100000, std::byte(i)); };
  std::vector<TKRVBlobReference> references;
  // The memory manager is shared by the whole process, so the old limit has to come back before
  // the test ends.
  const size_t limit = MemoryManager.MemoryLimit;
  for (int i = 0; i < 60; ++i) {
    if (i == 30) MemoryManager.MemoryLimit = 1 << 20;
    TKRVBlobImage image{std::make_unique<TKRVMemoryStream>()};
    image.Stream->Write(contentOf(i));
    references.push_back(store.WriteBlob(kOnlySession, image));
  }
  MemoryManager.MemoryLimit = limit;
  for (int i = 0; i < 60; ++i) {
    TKRVBlobImage image{std::make_unique<TKRVMemoryStream>()};
    store.ReadBlob(kOnlySession, references[static_cast<size_t>(i)], image);
    // Room for one byte more than was written: a value that came back too long would show too.
    std::vector<std::byte> content(100001);
    image.Stream->SetPosition(0);
    content.resize(image.Stream->Read(content));
    // Not EXPECT_EQ, which would print the contents when they differ; the index is enough.
    EXPECT_TRUE(content == contentOf(i)) << i;
  }
}

TEST(TemporaryPageManager, GoesOnInAFile) {
  TKRVTemporaryPageManager manager(false);
  manager.SetMemoryLimit(2);
  manager.SetMaxCachedPages(3);
  for (int i = 0; i < 10; ++i) {
    EXPECT_EQ(manager.AddPage(kOnlySession, PageType::Index).PageNo(), i);
    manager.GetPage(kOnlySession, i, PageType::Index).Data()[5] = std::byte(i);
    manager.ApplyChanges(kOnlySession);
  }
  // Page i has i in byte 5. Ten pages are more than the memory limit and the cache together.
  for (int i = 0; i < 10; ++i)
    EXPECT_EQ(manager.GetPage(kOnlySession, i, PageType::Index).Data()[5], std::byte(i));
  manager.RemovePage(kOnlySession, 1);
  manager.RemovePage(kOnlySession, 7);
  manager.ApplyChanges(kOnlySession);
  // Freed numbers are used again, here the lower one first.
  EXPECT_EQ(manager.AddPage(kOnlySession, PageType::Index).PageNo(), 1);
  const HeldPage again = manager.AddPage(kOnlySession, PageType::Index);
  EXPECT_EQ(again.PageNo(), 7);
  // The page held 7 before its removal; a new one has to start with zeros.
  EXPECT_EQ(again.Data()[5], std::byte{0});
}

}  // namespace
}  // namespace krv
