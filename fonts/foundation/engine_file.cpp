/*
 * Wraps POSIX files for the engine: status queries, a file class that reads and writes at its own
 * position, whole-file reading and replacing, and path helpers. KJFile::Open takes the status from
 * the open descriptor and accepts regular files alone; ReadWholeFile sizes its buffer by that
 * status. Creating or replacing a file first makes the missing folders above it, for which
 * CreateFolderChain climbs with FolderOf. Failures come back as false, an empty optional or a
 * short count.
 */
#include "engine_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdio>
#include <utility>

#include "file_replacement.h"

namespace kerjet {
namespace {

constexpr int64_t kNanoseconds = 1'000'000'000;

FileStatus StatusFrom(const struct stat& info) {
  // One second less than fits, so that adding the nanoseconds can't overflow: the limit is
  // 9223372035 seconds, and INT64_MAX nanoseconds are a little over 9223372036.
  constexpr int64_t kLastSecond = INT64_MAX / kNanoseconds - 1;
  const int64_t seconds = std::clamp<int64_t>(info.st_mtim.tv_sec, -kLastSecond, kLastSecond);
  return {.length = static_cast<uint64_t>(info.st_size),
          .time = seconds * kNanoseconds + info.st_mtim.tv_nsec,
          .device = info.st_dev,
          .inode = info.st_ino,
          .isFolder = S_ISDIR(info.st_mode),
          .isRegular = S_ISREG(info.st_mode)};
}

// Repeats a pread or pwrite until all is moved or nothing moves.
template <typename Byte, typename Call>
size_t Transfer(Call call, int descriptor, std::span<Byte> bytes, uint64_t& position) {
  size_t done = 0;
  while (done < bytes.size()) {
    const ssize_t count = call(descriptor, &bytes[done], bytes.size() - done, position);
    // An interrupted call moved nothing and is repeated. Any other error, or the end of the file,
    // ends the loop, and the caller sees it as a count below the size asked for.
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) break;
    done += count;
    position += count;
  }
  return done;
}

}  // namespace

std::optional<FileStatus> GetFileStatus(const char* path) { return GetFileStatus(path, AT_FDCWD); }

std::optional<FileStatus> GetFileStatus(const char* name, int folderDescriptor) {
  struct stat info;
  // The flag 0 follows symbolic links, so the status is that of the target.
  if (fstatat(folderDescriptor, name, &info, 0) != 0) return std::nullopt;
  return StatusFrom(info);
}

int64_t FileTimeNow() {
  return std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count();
}

bool KJFile::Open(const char* path, Mode mode) {
  Close();
  if (mode != Mode::Read && !CreateFolderChain(FolderOf(path))) return false;
  // Without O_NONBLOCK, a named pipe would keep us waiting before we can refuse it.
  const int flags = mode == Mode::Read ? O_RDONLY | O_NONBLOCK : O_RDWR | O_CREAT | O_EXCL;
  // O_EXCL makes creation fail if the path exists, so neither creating mode ever opens or
  // truncates an existing file. Mode 0600 keeps other users out, while 0666 leaves that to the
  // umask.
  descriptor_ = open(path, flags | O_CLOEXEC, mode == Mode::CreateNewPrivate ? 0600 : 0666);
  struct stat info;
  // The check is made on the descriptor, not the path, so it concerns the very file that was
  // opened even if the path changes meanwhile.
  if (descriptor_ < 0 || fstat(descriptor_, &info) != 0 || !S_ISREG(info.st_mode)) {
    Close();
    return false;
  }
  status_ = StatusFrom(info);
  position_ = 0;
  return true;
}

// The descriptor is forgotten even when close fails, so it can't be closed twice. Closing a file
// that isn't open succeeds.
bool KJFile::Close() { return descriptor_ < 0 || close(std::exchange(descriptor_, -1)) == 0; }

// Asks anew, so it includes what was written since Open, unlike StatusAtOpen.
uint64_t KJFile::GetLength() const {
  struct stat info;
  return fstat(descriptor_, &info) == 0 ? info.st_size : 0;
}

size_t KJFile::Read(std::span<uint8_t> buffer) {
  return Transfer(pread, descriptor_, buffer, position_);
}

bool KJFile::Write(std::span<const uint8_t> bytes) {
  return Transfer(pwrite, descriptor_, bytes, position_) == bytes.size();
}

std::optional<String> ReadWholeFile(const char* path, size_t limit, FileStatus* status) {
  KJFile file;
  if (!file.Open(path) || file.StatusAtOpen().length > limit) return std::nullopt;
  // Filled before the read, so it may be set although the result is empty.
  if (status) *status = file.StatusAtOpen();
  String text(file.StatusAtOpen().length, '\0');
  // A file that shrank after Open gives fewer bytes and counts as a failure.
  if (file.Read({reinterpret_cast<uint8_t*>(text.data()), text.size()}) != text.size()) {
    return std::nullopt;
  }
  return text;
}

bool ReplaceFile(const String& path, std::string_view contents, int64_t time) {
  using platform::FileReplacement;
  if (!CreateFolderChain(FolderOf(path))) return false;
  platform::RemoveAbandonedReplacements(path.c_str());
  FileReplacement file(path.c_str(), FileReplacement::Devices::AreRefused);
  file.Write(contents);
  // UTIME_OMIT leaves the access time as it is.
  const timespec times[2] = {{0, UTIME_OMIT}, {time / kNanoseconds, time % kNanoseconds}};
  // The time is set first, and Finish runs only if that succeeded.
  return futimens(file.Descriptor(), times) == 0 && !file.Finish();
}

// For "a/b" it climbs to "a" and then ".", until a folder exists, and makes the missing ones on
// the way back. The climb ends at "/" or ".", which are their own parents.
bool CreateFolderChain(std::string_view folder) {
  const String path(folder);
  if (const auto status = GetFileStatus(path.c_str())) return status->isFolder;
  const std::string_view parent = FolderOf(folder);
  // EEXIST means that someone else made the folder after the status query.
  return parent != folder && CreateFolderChain(parent) &&
         (mkdir(path.c_str(), 0777) == 0 || errno == EEXIST);
}

String JoinPath(std::string_view folder, std::string_view name) {
  String path;
  path.reserve(folder.size() + 1 + name.size());
  path += folder;
  if (!path.ends_with('/')) path += '/';
  path += name;
  return path;
}

std::string_view FolderOf(std::string_view path) {
  const size_t slash = path.rfind('/');
  // Keeps at least one character, so "/a" gives "/" and not an empty text; "a/b" gives "a".
  return slash == path.npos ? "." : path.substr(0, std::max<size_t>(slash, 1));
}

String FullPath(std::string_view path) {
  String full = path.starts_with('/') ? "/" : CurrentFolder();
  if (full.empty()) return String(path);
  while (!path.empty()) {
    const std::string_view name = path.substr(0, path.find('/'));
    // Empty names and "." are dropped, so "x//./y" in "/home" gives "/home/x/y". A ".." stays,
    // since dropping it with the name before it would go wrong across a symbolic link.
    if (!name.empty() && name != ".") full = JoinPath(full, name);
    // The last name has no slash after it, hence the minimum.
    path.remove_prefix(std::min(name.size() + 1, path.size()));
  }
  return full;
}

String CurrentFolder() {
  char path[PATH_MAX];
  return getcwd(path, sizeof path) ? path : "";
}

}  // namespace kerjet
