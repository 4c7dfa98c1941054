// For tests: an empty machine in a temporary folder. While the object lives, $MACHINE_ROOT names
// it, for child processes too.
#pragma once

#include <sys/statvfs.h>

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>

namespace platform {

// The folder for test machines: $TMPDIR if it is set, else /dev/shm if it has room and programs can
// run there, else /tmp. In memory, the setup needn't wait for the disk at each file.
inline std::filesystem::path FolderOfTestMachines() {
  constexpr char kMemory[] = "/dev/shm";
  constexpr uint64_t kEnough = uint64_t{4} << 30;
  struct statvfs space;
  const bool serves = !std::getenv("TMPDIR") && statvfs(kMemory, &space) == 0 &&
                      !(space.f_flag & (ST_NOEXEC | ST_RDONLY)) &&
                      uint64_t{space.f_bavail} * space.f_frsize >= kEnough;
  return serves ? kMemory : std::filesystem::temp_directory_path();
}

class TestMachine {
 public:
  TestMachine() {
    std::string pattern = FolderOfTestMachines() / "machine-XXXXXX";
    if (!mkdtemp(pattern.data())) throw std::runtime_error("no temporary folder");
    folder_ = std::filesystem::canonical(pattern);
    setenv("MACHINE_ROOT", Root().c_str(), 1);
  }
  TestMachine(const TestMachine&) = delete;
  TestMachine& operator=(const TestMachine&) = delete;
  ~TestMachine() {
    unsetenv("MACHINE_ROOT");
    std::error_code ignored;
    std::filesystem::remove_all(folder_, ignored);
  }

  // The temporary folder. The root, which doesn't exist at first, is its subfolder "root"; the rest
  // of it is for files outside the machine.
  const std::filesystem::path& Folder() const { return folder_; }
  std::filesystem::path Root() const { return folder_ / "root"; }

  // Write, Read and Has take a path relative to the root ("registry.reg", "C/WINDOWS/a.ini") or an
  // absolute one.
  void Write(const std::filesystem::path& path, std::string_view content) const {
    std::filesystem::create_directories((Root() / path).parent_path());
    std::ofstream(Root() / path, std::ios::binary) << content;
  }
  std::string Read(const std::filesystem::path& path) const {
    std::ifstream file(Root() / path, std::ios::binary);
    return (std::ostringstream() << file.rdbuf()).str();
  }
  bool Has(const std::filesystem::path& path) const {
    return std::filesystem::exists(Root() / path);
  }

 private:
  std::filesystem::path folder_;
};

}  // namespace platform
