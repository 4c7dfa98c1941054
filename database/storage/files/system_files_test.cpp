/*
 * Tests the session slots and the list of tables on a database file that is made anew for each
 * test. Several managers that have the same file open play the part of processes. For this, a test
 * first resets the manager that created the file and then calls Open for each of them.
 */
#include "system_files.h"

#include "little_endian.h"
#include "retry.h"
#include "test_files.h"

namespace krv {
namespace {

class SystemFiles : public testing::Test {
 protected:
  std::unique_ptr<TKRVDiskPageManager> Open(bool multiUser) {
    TKRVDiskPageManager::OpenMode mode{.multiUser = multiUser};
    return TKRVDiskPageManager::OpenDatabaseFile(file.path, {}, mode);
  }

  const TestFile file;
  // Declared after the file, whose path it needs, and so closed before the file object goes.
  std::unique_ptr<TKRVDiskPageManager> manager =
      TKRVDiskPageManager::CreateDatabaseFile(file.path, {}, 8, 4096);
};

TEST_F(SystemFiles, SessionsTakeTheFirstFreeSlot) {
  const int32_t page = TKRVActiveSessionsFile(*manager).CreateFile(3);
  manager->ApplyChanges(kSystemSession);
  manager.reset();

  struct Process {
    std::unique_ptr<TKRVDiskPageManager> manager;
    TKRVActiveSessionsFile sessions{*manager};
  };
  Process first{Open(true)}, second{Open(true)};
  first.sessions.OpenFile(page);
  second.sessions.OpenFile(page);
  EXPECT_EQ(first.sessions.Connect(), 0);
  EXPECT_EQ(second.sessions.Connect(), 1);
  // The byte of slot 0 is locked by this same process, and counts as taken all the same.
  EXPECT_EQ(first.sessions.Connect(), 2);
  EXPECT_EQ(ErrorOf([&] { second.sessions.Connect(); }), 20094);
  // Slot 1 is the second process's, so the first can't free it.
  EXPECT_EQ(ErrorOf([&] { first.sessions.Disconnect(1); }), 20095);
  second.sessions.Disconnect(1);
  EXPECT_EQ(first.sessions.Connect(), 1);

  EXPECT_FALSE(second.sessions.LockAllSlots());
  for (int slot = 0; slot < 3; ++slot) first.sessions.Disconnect(slot);
  EXPECT_TRUE(second.sessions.LockAllSlots());
  EXPECT_EQ(ErrorOf([&] { first.sessions.Connect(); }), 20094);
}

TEST_F(SystemFiles, ListsTablesByNameInAnyCase) {
  TKRVTableListFile tables(*manager);
  tables.CreateFile();
  for (int i = 0; i < 40; ++i)
    tables.AddTable({.name = "Table" + std::to_string(i),
                     .tableID = i,
                     .metadataPage = 10 + i,
                     .mostUpdatedPage = 20 + i,
                     .locksPage = 30 + i});
  EXPECT_EQ(ErrorOf([&] { tables.AddTable({.name = "TABLE7"}); }), 30395);
  tables.DeleteTable("table8");
  tables.RenameTable("tABLE9", "Orders");
  tables.Save();
  tables.Load();
  EXPECT_EQ(tables.Tables().size(), 39u);
  const TKRVTableInfo& table = tables.GetTableInfo("ORDERS");
  EXPECT_EQ(table.name, "Orders");
  // Deleting table8 moved this entry from place 9 to 8, so the values also show that an entry
  // moves as a whole.
  EXPECT_EQ(std::tie(table.tableID, table.metadataPage, table.mostUpdatedPage, table.locksPage),
            std::make_tuple(9, 19, 29, 39));
  EXPECT_EQ(ErrorOf([&] { tables.GetTableInfo("table8"); }), 30396);
  EXPECT_EQ(ErrorOf([&] { tables.DeleteTable("table8"); }), 30405);
  EXPECT_EQ(ErrorOf([&] { tables.RenameTable("table8", "x"); }), 30397);
}

// Otherwise, many processes that open tables would keep one that creates a table waiting for ever.
TEST_F(SystemFiles, WhoChangesTheListOfTablesComesBeforeNewReaders) {
  manager->ApplyChanges(kSystemSession);
  manager.reset();
  struct Process {
    std::unique_ptr<TKRVDiskPageManager> manager;
    TKRVTableListFile tables{*manager};
  };
  Process reader{Open(true)}, other{Open(true)}, newcomer{Open(true)}, changer{Open(true)};
  ASSERT_TRUE(reader.tables.Lock(false));
  ASSERT_TRUE(other.tables.Lock(false)) << "they read together";
  other.tables.Unlock();

  struct HasToWait {};
  // Runs when the changer has failed twice and holds the request byte. The newcomer must be
  // refused although a reader could share the lock now; then the reader leaves, and the changer's
  // next try succeeds.
  const auto sleep = std::exchange(SleepBetweenTries, [&](auto) {
    // The newcomer's wait would call this same function again, so it is replaced by one that ends
    // the wait with an exception.
    const auto wait = std::exchange(SleepBetweenTries, [](auto) { throw HasToWait(); });
    EXPECT_THROW(newcomer.tables.Lock(false), HasToWait);
    SleepBetweenTries = wait;
    reader.tables.Unlock();
  });
  EXPECT_TRUE(changer.tables.Lock(true));
  SleepBetweenTries = [](auto) { throw HasToWait(); };
  EXPECT_THROW(newcomer.tables.Lock(false), HasToWait);
  changer.tables.Unlock();
  // A sleep would still throw here, so this also shows that the changer has released its request
  // byte.
  EXPECT_TRUE(newcomer.tables.Lock(false));
  SleepBetweenTries = sleep;
}

}  // namespace
}  // namespace krv
