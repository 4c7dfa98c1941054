#include "system_files.h"

#include <numeric>

#include "little_endian.h"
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
  std::unique_ptr<TKRVDiskPageManager> manager =
      TKRVDiskPageManager::CreateDatabaseFile(file.path, {}, 8, 4096);
};

TEST_F(SystemFiles, InternalFilesKeepWhatIsWritten) {
  TKRVInternalDBTransactedAccessFile internal(*manager, PageType::TableMetadata);
  internal.CreateFile(0);
  EXPECT_TRUE(internal.ReadFile(0).empty());

  // One page holds 4046 bytes. Shrinking gives pages back.
  for (const size_t size : {4046, 4047, 20000, 5, 0, 9000}) {
    std::vector<std::byte> content(size);
    for (size_t i = 0; i < size; ++i) content[i] = std::byte(i * i / 7);
    for (const auto algorithm : {TKRVCompressionAlgorithm::None, TKRVCompressionAlgorithm::Zlib}) {
      if (size == 0 && algorithm != TKRVCompressionAlgorithm::None) continue;
      internal.WriteFile(0, content, algorithm, 1);
      EXPECT_EQ(internal.ReadFile(0), content);
    }
  }
  internal.WriteFile(0, {});
  manager->ApplyChanges(0);
  EXPECT_EQ(manager->AddPage(0, PageType::Records).PageNo(), 3);
  internal.DeleteFile(0);
  manager->ApplyChanges(0);
  EXPECT_EQ(manager->AddPage(0, PageType::Records).PageNo(), 2);
}

TEST_F(SystemFiles, DamagedInternalFilesEndInAnError) {
  TKRVInternalDBTransactedAccessFile internal(*manager, PageType::TableMetadata);
  const int32_t start = internal.CreateFile(0);
  internal.WriteFile(0, std::vector<std::byte>(9000), TKRVCompressionAlgorithm::None);
  manager->ApplyChanges(0);
  const auto change = [&](auto action) {
    const HeldPage page = manager->GetPage(0, start, PageType::Any);
    page.SetModified();
    action(page);
  };
  change([&](const HeldPage& page) { PageHeader::WriteNextPage(page.Header(), start); });
  EXPECT_EQ(ErrorOf([&] { internal.ReadFile(0); }), 30388);
  EXPECT_EQ(ErrorOf([&] { internal.DeleteFile(0); }), 20237);
  manager->CancelChanges(0);
  change([&](const HeldPage& page) { Store(page.Data() + 1, INT32_MAX); });
  EXPECT_EQ(ErrorOf([&] { internal.ReadFile(0); }), 30388);
  change([&](const HeldPage& page) {
    Store(page.Data() + 1, 9000);
    page.Data()[9] = std::byte{1};
  });
  EXPECT_EQ(ErrorOf([&] { internal.ReadFile(0); }), 20189);
}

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
  EXPECT_EQ(first.sessions.Connect(), 2);
  EXPECT_EQ(ErrorOf([&] { second.sessions.Connect(); }), 20094);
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
  EXPECT_EQ(std::tie(table.tableID, table.metadataPage, table.mostUpdatedPage, table.locksPage),
            std::make_tuple(9, 19, 29, 39));
  EXPECT_EQ(ErrorOf([&] { tables.GetTableInfo("table8"); }), 30396);
  EXPECT_EQ(ErrorOf([&] { tables.DeleteTable("table8"); }), 30405);
  EXPECT_EQ(ErrorOf([&] { tables.RenameTable("table8", "x"); }), 30397);
}

}  // namespace
}  // namespace krv
