// The new file is called NAME.PROCESS-COUNT.new, with numbers that make it unique. Of a long NAME it
// has the start, since no name may have more than 255 bytes.

#include "file_replacement.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>

#include "standard_streams.h"

namespace platform {
inline namespace quennel {
namespace {

constexpr std::string_view kEnding = ".new";
constexpr size_t kLongestStart = 200;

std::error_code LastError() { return {errno, std::generic_category()}; }

std::string WithoutLinks(const std::string& path) {
  const std::unique_ptr<char, void (*)(void*)> real(realpath(path.c_str(), nullptr), std::free);
  return real ? real.get() : path;
}

bool IsStandardOutput(const struct stat& file) {
  struct stat output;
  return fstat(STDOUT_FILENO, &output) == 0 && output.st_dev == file.st_dev &&
         output.st_ino == file.st_ino;
}

}  // namespace

FileReplacement::FileReplacement(const std::string& path, Devices devices) {
  OccupyStandardStreams();
  errno = 0;
  Open(path, devices);
  if (!file_) error_ = LastError();
}

void FileReplacement::Open(const std::string& path, Devices devices) {
  struct stat old, link;
  const bool exists = stat(path.c_str(), &old) == 0;
  const bool isLink = lstat(path.c_str(), &link) == 0 && S_ISLNK(link.st_mode);
  if (exists && devices == Devices::AreWritten && IsStandardOutput(old)) {
    // Standard output is continued even if it is redirected to this file: other programs write
    // there, too.
    file_ = FileDescriptor(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0));
    return;
  }
  if (exists ? !S_ISREG(old.st_mode) : isLink) {
    if (exists && devices == Devices::AreRefused) {
      errno = S_ISDIR(old.st_mode) ? EISDIR : EACCES;
      return;
    }
    // A link to a file that isn't there makes that file.
    file_ = FileDescriptor(open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666));
    return;
  }
  if (exists && !(old.st_mode & S_IWUSR)) {
    errno = EACCES;
    return;
  }
  target_ = isLink ? WithoutLinks(path) : path;
  const size_t name = target_.rfind('/') + 1;  // 0 without a folder
  const std::string start =
      target_.substr(0, name + kLongestStart) + '.' + std::to_string(getpid()) + '-';
  for (int count = 0; !file_; ++count) {
    unfinished_ = start + std::to_string(count) + std::string(kEnding);
    file_ = FileDescriptor(
        open(unfinished_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, exists ? 0600 : 0666));
    if (!file_ && errno != EEXIST) return unfinished_.clear();
  }
  flock(file_.Get(), LOCK_EX | LOCK_NB);  // tells RemoveAbandonedReplacements, as long as we live
  if (exists && !TakeRights(file_.Get(), target_)) file_ = {};
}

FileReplacement::~FileReplacement() {
  if (!unfinished_.empty()) unlink(unfinished_.c_str());
}

void FileReplacement::Write(std::string_view bytes) {
  if (!error_ && !file_.WriteAll(bytes)) error_ = LastError();
}

void FileReplacement::Sync() {
  if (!error_ && !unfinished_.empty() && fdatasync(file_.Get()) != 0) error_ = LastError();
}

std::error_code FileReplacement::Finish() {
  if (file_ && close(file_.Release()) != 0 && !error_) error_ = LastError();
  if (error_ || unfinished_.empty()) return error_;
  if (std::rename(unfinished_.c_str(), target_.c_str()) != 0) return error_ = LastError();
  unfinished_.clear();
  return {};
}

std::error_code ReplaceFile(const std::string& path, std::string_view bytes,
                            FileReplacement::Devices devices) {
  FileReplacement file(path, devices);
  file.Write(bytes);
  file.Sync();
  return file.Finish();
}

std::string FileIdentity(const std::string& path) {
  const auto numbers = [](const char* existing) -> std::string {
    struct stat file;
    if (stat(existing, &file) != 0) return {};
    return std::to_string(file.st_dev) + ':' + std::to_string(file.st_ino);
  };
  if (std::string identity = numbers(path.c_str()); !identity.empty()) return identity;
  // A link may lead to a file that isn't there.
  constexpr int kMostLinks = 40;  // as many as the system follows
  std::filesystem::path place = path;
  std::error_code isNoLink;
  for (int links = 0; links < kMostLinks; ++links) {
    const std::filesystem::path target = std::filesystem::read_symlink(place, isNoLink);
    if (isNoLink) break;
    place = place.parent_path() / target;
  }
  const std::filesystem::path folder = place.parent_path();
  return numbers(folder.empty() ? "." : folder.c_str()) + '/' + place.filename().string();
}

// Root gives the file the owner of the original. Others may only keep the group, and those whose
// group it isn't get no more than everybody.
bool TakeRights(int file, const std::string& original) {
  struct stat status;
  if (stat(original.c_str(), &status) != 0) return false;
  mode_t mode = (status.st_mode & 0777) | S_IWUSR;
  if (fchown(file, status.st_uid, status.st_gid) != 0 &&
      fchown(file, static_cast<uid_t>(-1), status.st_gid) != 0) {
    mode &= ~static_cast<mode_t>(S_IRWXG) | ((mode & S_IRWXO) << 3);
  }
  // The owner of a new file may always set its mode, unless the mount decides on the rights of all files, as on SMB
  // shares and FAT disks.
  return fchmod(file, mode) == 0 || errno == EPERM || errno == ENOTSUP;
}

bool IsUnfinishedReplacement(std::string_view name, std::string_view replaced) {
  if (!name.starts_with(replaced) || !name.ends_with(kEnding)) return false;
  name.remove_prefix(replaced.size());
  name.remove_suffix(std::min(kEnding.size(), name.size()));
  const size_t dash = name.find('-');
  const auto isNumber = [](std::string_view text) {
    return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
  };
  return name.starts_with('.') && dash != name.npos && isNumber(name.substr(1, dash - 1)) &&
         isNumber(name.substr(dash + 1));
}

void RemoveAbandonedReplacements(const std::string& path) {
  const std::filesystem::path target = WithoutLinks(path);
  const std::string name = target.filename();
  std::error_code error;
  for (std::filesystem::directory_iterator
           entry(target.has_parent_path() ? target.parent_path() : ".", error),
       end;
       !error && entry != end; entry.increment(error)) {
    const std::string found = entry->path().filename();
    if (!IsUnfinishedReplacement(found, name)) continue;
    // The number may be that of a living process in another container, which holds the lock.
    const long process = std::strtol(found.c_str() + name.size() + 1, nullptr, 10);
    if (kill(static_cast<pid_t>(process), 0) == 0 || errno != ESRCH) continue;
    const FileDescriptor file(open(entry->path().c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    if (file && flock(file.Get(), LOCK_EX | LOCK_NB) == 0) unlink(entry->path().c_str());
  }
}

}  // namespace quennel
}  // namespace platform
