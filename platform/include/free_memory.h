// The memory that is available without swapping.
#pragma once

#include <cstdint>
#include <filesystem>

namespace platform {
inline namespace quennel {

// In bytes: the memory of the machine, or less where a container has its own limit.
int64_t GetFreeMemorySize();

// In bytes: the memory that the limits of control groups leave to a process; INT64_MAX without a
// limit. `groupsOfProcess` lists its groups, as /proc/self/cgroup does, and `root` is where groups
// are mounted.
int64_t GetFreeMemoryOfGroups(const std::filesystem::path& groupsOfProcess,
                              const std::filesystem::path& root);

}  // namespace quennel
}  // namespace platform
