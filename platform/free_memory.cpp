// In a container, the control groups of the process say what it may use: its own and those around it,
// each a folder with the limit, the usage, and the part of it that is cached files:
//
//   version 2   memory.max              memory.current          memory.stat: inactive_file
//   version 1   memory.limit_in_bytes   memory.usage_in_bytes   memory.stat: total_inactive_file
//
// A container may see the host's path of its group, but only the group itself, as the root.

#include "free_memory.h"

#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <string>
#include <string_view>

namespace platform {
inline namespace quennel {

namespace {

// The number behind a name in a list; -1 when there is none.
int64_t FindNumber(const std::filesystem::path& path, std::string_view wanted) {
  std::ifstream file(path);
  for (std::string name; file >> name; file.ignore(1000, '\n'))
    if (int64_t number; name == wanted && file >> number) return number;
  return -1;
}

int64_t ReadNumber(const std::filesystem::path& path) {
  int64_t number;
  return std::ifstream(path) >> number ? number : -1;
}

int64_t LimitIn(const std::filesystem::path& group, bool isFirstVersion) {
  const int64_t most =
      ReadNumber(group / (isFirstVersion ? "memory.limit_in_bytes" : "memory.max"));
  // Most groups have no limit, which version 1 shows as its largest number: their usage needn't be
  // read.
  constexpr int64_t kNoLimit = int64_t{1} << 60;
  if (most < 0 || most >= kNoLimit) return INT64_MAX;
  const int64_t used =
      ReadNumber(group / (isFirstVersion ? "memory.usage_in_bytes" : "memory.current"));
  if (used < 0) return INT64_MAX;
  const int64_t cached =
      FindNumber(group / "memory.stat", isFirstVersion ? "total_inactive_file" : "inactive_file");
  return std::max<int64_t>(most - std::max<int64_t>(used - std::max<int64_t>(cached, 0), 0), 0);
}

}  // namespace

int64_t GetFreeMemoryOfGroups(const std::filesystem::path& groupsOfProcess,
                              const std::filesystem::path& root) {
  int64_t free = INT64_MAX;
  std::ifstream file(groupsOfProcess);
  // "4:memory:/path" or, of version 2, "0::/path".
  for (std::string line; std::getline(file, line);) {
    const size_t kinds = line.find(':') + 1, path = line.find(":/", kinds);
    if (kinds == 0 || path == std::string::npos) continue;
    const bool isFirstVersion = line.compare(kinds, path - kinds, "memory") == 0;
    if (!isFirstVersion && path != kinds) continue;
    const std::filesystem::path top = isFirstVersion ? root / "memory" : root;
    std::filesystem::path below = line.substr(path + 2);
    for (; !below.empty(); below = below.parent_path())
      free = std::min(free, LimitIn(top / below, isFirstVersion));
    free = std::min(free, LimitIn(top, isFirstVersion));
  }
  return free;
}

int64_t GetFreeMemorySize() {
  // The kernel's own estimate counts caches that it would give up; free pages alone don't.
  const int64_t kilobytes = FindNumber("/proc/meminfo", "MemAvailable:");
  const int64_t ofMachine =
      kilobytes >= 0 ? kilobytes * 1024 : sysconf(_SC_AVPHYS_PAGES) * sysconf(_SC_PAGESIZE);
  return std::min(ofMachine, GetFreeMemoryOfGroups("/proc/self/cgroup", "/sys/fs/cgroup"));
}

}  // namespace quennel
}  // namespace platform
