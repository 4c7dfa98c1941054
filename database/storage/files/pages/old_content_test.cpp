/*
 * Keeps 100 parts of a file in a journal, overwrites them, and expects to get each one back
 * through TKRVOldContent.
 */
#include "old_content.h"

#include <gtest/gtest.h>

#include <array>

#include "krv_exception.h"
#include "native_errors.h"
#include "test_files.h"

namespace krv {
namespace {

TEST(OldContent, IsAllThatTheJournalKept) {
  constexpr int64_t kFirst = 100, kSize = 8, kCount = 100, kJournal = kFirst + kSize * kCount;
  const TestFile name;
  TKRVDatabaseFile file;
  file.CreateFile(name.path);
  std::array<std::byte, kJournal> content;
  for (size_t i = 0; i < content.size(); ++i) content[i] = static_cast<std::byte>(i);
  file.WriteBuffer(content, errors::SavePage, 0);

  // With pages of 4 bytes, each kept part would stand where a page begins, so an empty part is put
  // before it.
  TKRVCommitJournal journal(file);
  journal.Begin(kJournal, 4);
  // As 37 and 100 have no common factor, each part is kept once, but out of order: those at 100,
  // 396, 692, 188 come first. So Follow has to sort them.
  for (int64_t i = 0; i < kCount; ++i) journal.Keep(kFirst + i * 37 % kCount * kSize, kSize);
  DatabaseHeader header{.pageSize = 4096, .pagesPerExtent = 8};
  std::array<std::byte, DatabaseHeader::kSize> stored;
  header.Write(stored);
  journal.Keep(0, stored);
  journal.Finish();
  // From here on, only the journal has the old bytes.
  file.WriteBuffer(std::vector<std::byte>(kSize * kCount), errors::SavePage, kFirst);

  header.commitState = DatabaseHeader::Writing;
  header.journal = kJournal;
  TKRVOldContent old(file, 0);
  old.Follow(header);
  ASSERT_TRUE(old.IsNeeded());
  for (int64_t at = kFirst; at < kJournal; at += kSize) {
    std::array<std::byte, kSize> bytes = {};
    old.PutInto(bytes, at);
    // Bytes repeat after 256, so 300 gives 44. No expected byte is 0, so a part that wasn't put
    // back can't pass.
    EXPECT_EQ(bytes[0], content[static_cast<size_t>(at)]) << at;
  }
}

}  // namespace
}  // namespace krv
