/*
 * Builds small trees of control group files in a temporary folder and checks the free memory
 * computed from them, first for version 2, then with a version 1 group added.
 */
#include "free_memory.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>

namespace platform {
namespace {

TEST(FreeMemory, IsWhatTheGroupsOfTheProcessLeave) {
  const std::filesystem::path root = testing::TempDir() + "groups-" + std::to_string(getpid());
  const auto write = [&](const std::string& name, const std::string& content) {
    std::filesystem::create_directories((root / name).parent_path());
    std::ofstream(root / name) << content;
  };
  const auto free = [&](const std::string& groups) {
    write("list", groups);
    return GetFreeMemoryOfGroups(root / "list", root);
  };
  EXPECT_EQ(free("0::/a/b\n"), INT64_MAX);

  write("a/memory.max", "1000\n");
  write("a/memory.current", "800\n");
  write("a/memory.stat", "anon 500\nfile 300\ninactive_file 100\n");
  write("a/b/memory.max", "max\n");
  write("a/b/memory.current", "700\n");
  // The limit of b is no number, so a decides: 1000 - (800 - 100) = 300, with inactive files
  // counted as free.
  EXPECT_EQ(free("0::/a/b\n"), 300) << "the group around it has the limit";
  EXPECT_EQ(free("0::/\n"), INT64_MAX);

  write("memory/memory.limit_in_bytes", "5000\n");
  write("memory/memory.usage_in_bytes", "6000\n");
  // The host's path isn't below memory, so only the limit at the top counts: 5000 - 6000 is
  // negative and becomes 0. The systemd line is skipped.
  EXPECT_EQ(free("9:name=systemd:/\n4:memory:/of/the/host\n0::/\n"), 0);
  std::filesystem::remove_all(root);
}

}  // namespace
}  // namespace platform
