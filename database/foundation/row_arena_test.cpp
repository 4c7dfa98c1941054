#include "row_arena.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <string>

namespace krv {
namespace {

// The mappings of this process whose files have no name.
int CountUnnamedMappings() {
  std::ifstream maps("/proc/self/maps");
  int count = 0;
  for (std::string line; std::getline(maps, line);) count += line.ends_with("(deleted)");
  return count;
}

TEST(RowArena, GoesOnInATemporaryFileWhenItIsLarge) {
  constexpr size_t kMemoryLimit = size_t{512} << 20, kRow = 10000;
  const int before = CountUnnamedMappings();
  for (const bool useFiles : {true, false}) {
    TRowArena arena(useFiles);
    arena.Allocate(kMemoryLimit);  // never touched, so it costs only addresses
    std::byte* const first = arena.Allocate(kRow);
    std::fill_n(first, kRow, std::byte{1});
    std::fill_n(arena.Allocate(kRow), kRow, std::byte{2});
    EXPECT_EQ(first[kRow - 1], std::byte{1});
    EXPECT_EQ(CountUnnamedMappings(), before + useFiles);
    arena.Clear();
    EXPECT_EQ(CountUnnamedMappings(), before);
  }
}

}  // namespace
}  // namespace krv
