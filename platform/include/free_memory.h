// The memory that is available without swapping.
#pragma once

#include <cstdint>
#include <filesystem>

namespace platform {
inline namespace quennel {

// Of the machine, or less where a container has its own limit.
int64_t GetFreeMemorySize();

// What control groups leave to a process that is in those of the given list, as /proc/self/cgroup is;
// INT64_MAX without a limit. `root` is where they are mounted.
int64_t GetFreeMemoryOfGroups(const std::filesystem::path& groupsOfProcess,
                              const std::filesystem::path& root);

}  // namespace quennel
}  // namespace platform
