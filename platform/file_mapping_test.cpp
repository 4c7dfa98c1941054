/*
 * Maps a temporary file of 100000 letters and reads it while the file is changed, cut short or
 * empty. Reads past its end raise SIGBUS and must go on with zeros.
 */
#include "file_mapping.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <thread>
#include <vector>

#include "file_descriptor.h"

namespace platform {
namespace {

class FileMappingTest : public testing::Test {
 protected:
  // mkstemp writes the final name into name_, which must therefore be declared before file_.
  FileMappingTest() : name_(testing::TempDir() + "mapping-XXXXXX"), file_(mkstemp(name_.data())) {
    EXPECT_TRUE(file_.WriteAll(std::string(kSize, 'a')));
  }
  ~FileMappingTest() override { unlink(name_.c_str()); }

  static constexpr size_t kSize = 100000;
  std::string name_;
  const FileDescriptor file_;
};

TEST_F(FileMappingTest, ShowsTheFileAsItIs) {
  // 5001 is no multiple of the page size: with 4096-byte pages the map starts at 4096 and Bytes()
  // 905 bytes later.
  const FileMapping mapping(file_.Get(), 5001, 20);
  ASSERT_EQ(mapping.Bytes().size(), 20u);
  EXPECT_EQ(mapping.Bytes()[0], std::byte{'a'});
  EXPECT_EQ(pwrite(file_.Get(), "b", 1, 5001), 1);
  EXPECT_EQ(mapping.Bytes()[0], std::byte{'b'});
  EXPECT_EQ(mapping.Bytes()[1], std::byte{'a'});
  EXPECT_TRUE(FileMapping(-1, 0, 20).Bytes().empty());
}

TEST_F(FileMappingTest, HasZerosWhereTheFileWasCutShort) {
  struct sigaction before, after;
  sigaction(SIGBUS, nullptr, &before);
  {
    const FileMapping mapping(file_.Get(), 0, kSize);
    ASSERT_EQ(ftruncate(file_.Get(), 10), 0);
    EXPECT_EQ(mapping.Bytes()[9], std::byte{'a'});
    EXPECT_EQ(mapping.Bytes()[kSize - 1], std::byte{0});
    // With 4096-byte pages, the read above replaced only the page at 98304, so the count faults
    // again at 4096.
    EXPECT_EQ(std::ranges::count(mapping.Bytes(), std::byte{'a'}), 10);
  }
  sigaction(SIGBUS, nullptr, &after);
  EXPECT_EQ(after.sa_handler, before.sa_handler);
}

TEST_F(FileMappingTest, ComeAndGoInSeveralThreads) {
  // The threads are joined when this vector is destroyed, while the fixture still exists.
  std::vector<std::jthread> threads;
  ASSERT_EQ(ftruncate(file_.Get(), 0), 0);
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([this] {
      for (int round = 0; round < 500; ++round)
        EXPECT_EQ(FileMapping(file_.Get(), 0, kSize).Bytes()[kSize / 2], std::byte{0});
    });
}

}  // namespace
}  // namespace platform
