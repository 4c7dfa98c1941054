// /proc/PID/fd has a link for each file that a process has open. Only the process's user may follow
// them.

#include "file_users.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <system_error>

namespace platform {
inline namespace quennel {

namespace {

bool HasOpen(const std::filesystem::path& process, const struct stat& file) {
  // Takes the error when the folder can't be opened, as for another user's process: the loop then
  // has no rounds, and the answer is false.
  std::error_code isSecret;
  for (const auto& opened : std::filesystem::directory_iterator(process / "fd", isSecret)) {
    struct stat status;
    // stat follows the link to the opened file. An inode number is unique only within its device,
    // so both must match; hard links to the file match too.
    if (stat(opened.path().c_str(), &status) == 0 && status.st_dev == file.st_dev &&
        status.st_ino == file.st_ino) {
      return true;
    }
  }
  return false;
}

}  // namespace

std::string DescribeUsers(const std::string& file) {
  std::string users;
  struct stat status;
  std::error_code error;
  if (stat(file.c_str(), &status) != 0) error = std::make_error_code(std::errc::io_error);
  for (std::filesystem::directory_iterator process("/proc", error), end; !error && process != end;
       process.increment(error)) {
    const std::string id = process->path().filename();
    // Processes are the entries named by digits alone: 4711 stays, while self and meminfo are
    // skipped.
    if (id.find_first_not_of("0123456789") != std::string::npos) continue;
    if (!HasOpen(process->path(), status)) continue;
    std::string name = "this program";
    if (id != std::to_string(getpid())) {
      std::getline(std::ifstream(process->path() / "comm"), name);
      name += " (process " + id + ")";
    }
    users += (users.empty() ? "" : ", ") + name;
  }
  // No names also means that the users may be processes whose folders couldn't be read.
  return "in use by " + (users.empty() ? "another program" : users);
}

}  // namespace quennel
}  // namespace platform
