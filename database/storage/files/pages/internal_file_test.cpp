/*
 * Writes and reads files that are kept in database pages, at sizes that grow, shrink and reach
 * zero, then damages the first page of one and expects a fixed error code instead of an endless
 * read. The fixture makes a new database for each test, so the page numbers expected in the first
 * test don't depend on the second.
 */
#include "internal_file.h"

#include "little_endian.h"
#include "test_files.h"

namespace krv {
namespace {

class InternalFiles : public testing::Test {
 protected:
  // Declared before the manager, which needs its path and is destroyed first.
  const TestFile file;
  const std::unique_ptr<TKRVDiskPageManager> manager =
      TKRVDiskPageManager::CreateDatabaseFile(file.path, {}, 8, 4096);
};

TEST_F(InternalFiles, KeepWhatIsWritten) {
  TKRVInternalDBTransactedAccessFile internal(*manager, PageType::TableMetadata);
  internal.CreateFile(kOnlySession);
  EXPECT_TRUE(internal.ReadFile(kOnlySession).empty());

  // One page holds 4046 bytes. Shrinking gives pages back.
  for (const size_t size : {4046, 4047, 20000, 5, 0, 9000}) {
    std::vector<std::byte> content(size);
    for (size_t i = 0; i < size; ++i) content[i] = std::byte(i * i / 7);
    for (const auto algorithm : {TKRVCompressionAlgorithm::None, TKRVCompressionAlgorithm::Zlib}) {
      if (size == 0 && algorithm != TKRVCompressionAlgorithm::None) continue;
      internal.WriteFile(kOnlySession, content, algorithm, 1);
      EXPECT_EQ(internal.ReadFile(kOnlySession), content);
    }
  }
  // Even an empty file keeps its first page, 2, so the next new page is 3. Page 2 is handed out
  // again only once the file is deleted.
  internal.WriteFile(kOnlySession, {});
  manager->ApplyChanges(kOnlySession);
  EXPECT_EQ(manager->AddPage(kOnlySession, PageType::Records).PageNo(), 3);
  internal.DeleteFile(kOnlySession);
  manager->ApplyChanges(kOnlySession);
  EXPECT_EQ(manager->AddPage(kOnlySession, PageType::Records).PageNo(), 2);
}

TEST_F(InternalFiles, EndInAnErrorWhenDamaged) {
  TKRVInternalDBTransactedAccessFile internal(*manager, PageType::TableMetadata);
  const int32_t start = internal.CreateFile(kOnlySession);
  internal.WriteFile(kOnlySession, std::vector<std::byte>(9000), TKRVCompressionAlgorithm::None);
  manager->ApplyChanges(kOnlySession);
  const auto change = [&](auto action) {
    const HeldPage page = manager->GetPage(kOnlySession, start, PageType::Any);
    page.SetModified();
    action(page);
  };
  change([&](const HeldPage& page) { PageHeader::WriteNextPage(page.Header(), start); });
  EXPECT_EQ(ErrorOf([&] { internal.ReadFile(kOnlySession); }), 30388);
  EXPECT_EQ(ErrorOf([&] { internal.DeleteFile(kOnlySession); }), 20237);
  // Takes back the page's link to itself, so that the next damage meets an intact chain.
  manager->CancelChanges(kOnlySession);
  change([&](const HeldPage& page) { Store(page.Data() + 1, INT32_MAX); });
  EXPECT_EQ(ErrorOf([&] { internal.ReadFile(kOnlySession); }), 30388);
  change([&](const HeldPage& page) {
    // The change before wasn't cancelled, so the size is put right first, and only byte 9 is
    // wrong.
    Store(page.Data() + 1, 9000);
    page.Data()[9] = std::byte{1};
  });
  EXPECT_EQ(ErrorOf([&] { internal.ReadFile(kOnlySession); }), 20189);
}

}  // namespace
}  // namespace krv
