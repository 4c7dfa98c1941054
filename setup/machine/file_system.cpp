#include "file_system.h"

#include <fcntl.h>
#include <fnmatch.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <filesystem>

#include "drive_path.h"
#include "ignoring_case.h"
#include "machine_root.h"

namespace dorwin {
namespace {

using enum SystemError;
using platform::FileDescriptor;

// A drive path on the host.
struct Place {
  std::string host;
  SystemError error = None;  // FileNotFound: only the last name is missing
  bool writable = false;
  struct stat status = {};

  bool Exists() const { return error == None; }
  bool ReadOnly() const { return !(status.st_mode & S_IWUSR); }
};

SystemError Result(int hostResult) { return hostResult == 0 ? None : SystemErrorOf(errno); }

Place Locate(std::string_view path) {
  using State = platform::ResolvedPath::State;
  if (path.empty()) return {"", PathNotFound};
  auto [state, host, writable] = platform::ResolveDrivePath(FullPath(path));
  Place place = {std::move(host), None, writable};
  if (state == State::Exists) place.error = Result(stat(place.host.c_str(), &place.status));
  if (state == State::NameMissing) place.error = FileNotFound;
  if (state == State::FolderMissing) place.error = PathNotFound;
  if (state == State::Link) place.error = AccessDenied;
  if (state == State::BadDrive) place.error = InvalidDrive;
  return place;
}

// Whether the place's name may be added to its folder or taken out of it.
SystemError CheckFolderChange(const Place& place) {
  if (!place.Exists() && place.error != FileNotFound) return place.error;
  if (!place.writable) return WriteProtected;
  struct stat folder;
  if (stat(place.host.substr(0, place.host.rfind('/')).c_str(), &folder) != 0) return PathNotFound;
  return folder.st_mode & S_IWUSR ? None : AccessDenied;
}

SystemError CheckRemoval(const Place& place) {
  return place.Exists() ? CheckFolderChange(place) : place.error;
}

// O_NONBLOCK: a pipe that took the file's place must not stop the program.
FileDescriptor Open(const Place& place, int flags) {
  flags |= O_CLOEXEC | O_NONBLOCK | (place.writable ? O_NOFOLLOW : 0);
  return FileDescriptor(open(place.host.c_str(), flags, 0644));
}

bool Busy(const Place& place) {
  if (!place.Exists() || !S_ISREG(place.status.st_mode)) return false;
  if (place.writable && !Open(place, O_WRONLY) && errno == ETXTBSY) return true;
  const FileDescriptor file = Open(place, O_RDONLY);
  return file && flock(file.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

bool Same(const Place& a, const Place& b) {
  return a.Exists() && b.Exists() && a.status.st_dev == b.status.st_dev &&
         a.status.st_ino == b.status.st_ino;
}

SystemError Remove(const Place& place) {
  if (const SystemError error = CheckRemoval(place); Failed(error)) return error;
  if (place.ReadOnly()) return AccessDenied;
  return Busy(place) ? InUse : Result(unlink(place.host.c_str()));
}

SystemError CheckMove(const Place& from, const Place& to, IfExists ifExists) {
  if (const SystemError error = CheckRemoval(from); Failed(error)) return error;
  if (const SystemError error = CheckFolderChange(to); Failed(error)) return error;
  return to.Exists() && ifExists == IfExists::Fail ? AlreadyExists : None;
}

FileKind KindOf(mode_t mode) {
  return S_ISREG(mode) ? FileKind::Regular : S_ISDIR(mode) ? FileKind::Folder : FileKind::Special;
}

bool Matches(const std::string& name, std::string_view pattern) {
  std::string hostPattern;
  for (char c : pattern == "*.*" ? "*" : pattern) {
    if (c == '[' || c == '\\') hostPattern += '\\';
    hostPattern += platform::LowerCase(c);
  }
  return fnmatch(hostPattern.c_str(), platform::LowerCase(name).c_str(), 0) == 0;
}

// Identifies a file, and the machine that it was on. As text, a stamp has four words:
//
//   NUMBER:SIZE:BORN:WRITTEN  ROOT  SIZE:WRITTEN  MARK
//
// Older setups write and read the first three, the oldest only the first. For those setups the third word repeats the
// size and time, which a copy of the file shares.
struct Stamp {
  struct Time {
    int64_t seconds = 0;
    uint32_t nanoseconds = 0;
    bool operator==(const Time&) const = default;
  };
  uint64_t number = 0;  // the inode, which is soon given to another file
  uint64_t size = 0;
  Time born, written;
  // The inode and birth of the machine's folder, and of the mark in it. A backup that is put back in place keeps the
  // folder, but makes a new mark.
  std::string root, mark;

  bool IsSameFile(const Stamp& other) const {
    return number == other.number && size == other.size && born == other.born &&
           written == other.written;
  }
  bool IsOnMachineOf(const Stamp& noted) const {
    if (!noted.mark.empty()) return mark == noted.mark;
    return noted.root.empty() || root == noted.root;
  }
  // Archives and other file systems round the time: to 100 ns, to seconds, or up or down to even seconds.
  bool MayBeCopyOf(const Stamp& original) const {
    const uint64_t difference =
        static_cast<uint64_t>(written.seconds) - static_cast<uint64_t>(original.written.seconds);
    const bool isRounded = written.nanoseconds % 100 == 0 && difference + 1 <= 2;
    return size == original.size && (isRounded || written == original.written);
  }
};

std::string TextOf(const Stamp::Time& time) {
  return std::to_string(time.seconds) + '.' + std::to_string(time.nanoseconds);
}

std::string TextOf(const Stamp& stamp) {
  const std::string size = std::to_string(stamp.size), written = TextOf(stamp.written);
  return std::to_string(stamp.number) + ':' + size + ':' + TextOf(stamp.born) + ':' + written +
         ' ' + stamp.root + ' ' + size + ':' + written + ' ' + stamp.mark;
}

// Reads a stamp from its text; nothing when the text is no stamp.
std::optional<Stamp> ParseStamp(std::string_view text) {
  Stamp stamp;
  char root[64] = "", mark[64] = "";
  const int fields = std::sscanf(
      std::string(text).c_str(),
      "%" SCNu64 ":%" SCNu64 ":%" SCNd64 ".%" SCNu32 ":%" SCNd64 ".%" SCNu32 " %63s %*s %63s",
      &stamp.number, &stamp.size, &stamp.born.seconds, &stamp.born.nanoseconds,
      &stamp.written.seconds, &stamp.written.nanoseconds, root, mark);
  if (fields < 6) return std::nullopt;
  stamp.root = root;
  stamp.mark = mark;
  return stamp;
}

// An empty file that exists while stamps are kept.
std::string MarkPath() { return platform::MachineRoot() + "/restart.waiting"; }

// The present stamp of a file; nothing when there is no such file.
std::optional<Stamp> ReadStamp(const Place& place) {
  const auto read = [](const std::string& host, struct statx& status) {
    constexpr unsigned kParts = STATX_INO | STATX_SIZE | STATX_MTIME | STATX_BTIME;
    return statx(AT_FDCWD, host.c_str(), AT_SYMLINK_NOFOLLOW, kParts, &status) == 0;
  };
  const auto time = [](const statx_timestamp& of) { return Stamp::Time{of.tv_sec, of.tv_nsec}; };
  const auto identity = [&](const struct statx& status) {
    return std::to_string(status.stx_ino) + ':' + TextOf(time(status.stx_btime));
  };
  struct statx file = {}, root = {}, mark = {};
  if (!place.Exists() || S_ISDIR(place.status.st_mode) || !read(place.host, file) ||
      !read(platform::MachineRoot(), root))
    return std::nullopt;
  return Stamp{file.stx_ino,         file.stx_size,  time(file.stx_btime),
               time(file.stx_mtime), identity(root), read(MarkPath(), mark) ? identity(mark) : ""};
}

}  // namespace

std::string CurrentFolder() { return platform::DrivePathOf("."); }

std::string FullPath(std::string_view path) {
  const bool full = path.size() >= 3 && path[1] == ':' && (path[2] == '\\' || path[2] == '/');
  return platform::FullDrivePath(path, full ? kSystemDrive : CurrentFolder());
}

bool IsOnSystemDrive(std::string_view path) {
  return platform::StartsWithIgnoringCase(path, kSystemDrive) ||
         platform::StartsWithIgnoringCase(path, "C:/");
}

bool IsInFolder(std::string_view path, std::string_view folder) {
  std::string start = FullPath(folder);
  if (!start.ends_with('\\')) start += '\\';
  const std::string full = FullPath(path);
  return full.size() > start.size() && platform::StartsWithIgnoringCase(full, start);
}

std::string HostPath(std::string_view path) { return Locate(path).host; }

SystemError GetFileInfo(std::string_view path, FileInfo& info) {
  const Place place = Locate(path);
  info = {KindOf(place.status.st_mode), place.Exists() && place.ReadOnly(),
          static_cast<uint64_t>(place.status.st_size), place.status.st_mtim};
  return place.error;
}

bool FileExists(std::string_view path) {
  const Place place = Locate(path);
  return place.Exists() && !S_ISDIR(place.status.st_mode);
}

bool FolderExists(std::string_view path) { return S_ISDIR(Locate(path).status.st_mode); }

bool IsSameFile(std::string_view a, std::string_view b) { return Same(Locate(a), Locate(b)); }

bool IsInUse(std::string_view path) { return Busy(Locate(path)); }

std::string FileStamp(std::string_view path) {
  const FileDescriptor mark(
      open(MarkPath().c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
  const std::optional<Stamp> stamp = ReadStamp(Locate(path));
  return stamp ? TextOf(*stamp) : "";
}

bool HasStamp(std::string_view path, std::string_view text) {
  const std::optional<Stamp> present = ReadStamp(Locate(path)), noted = ParseStamp(text);
  if (!present || !noted) return false;
  return present->IsSameFile(*noted) ||
         (!present->IsOnMachineOf(*noted) && present->MayBeCopyOf(*noted));
}

void EndStamps() { unlink(MarkPath().c_str()); }

SystemError OpenFile(std::string_view path, FileAccess access, Disposition disposition,
                     FileDescriptor& file) {
  const Place place = Locate(path);
  const bool writes = access == FileAccess::ReadWrite;
  bool creates = !place.Exists();
  if (creates) {
    if (disposition == Disposition::OpenExisting) return place.error;
    if (const SystemError error = CheckFolderChange(place); Failed(error)) return error;
  } else if (disposition == Disposition::CreateNew) {
    return AlreadyExists;
  } else if (!S_ISREG(place.status.st_mode)) {
    return AccessDenied;
  } else if (disposition == Disposition::CreateAlways) {
    // Replaces the old file instead of truncating it: it may have another hard link, outside the
    // root.
    if (const SystemError error = Remove(place); Failed(error)) return error;
    creates = true;
  } else if (writes && (!place.writable || place.ReadOnly())) {
    return place.writable ? AccessDenied : WriteProtected;
  }

  FileDescriptor opened =
      Open(place, (writes ? O_RDWR : O_RDONLY) | (creates ? O_CREAT | O_EXCL : 0));
  if (!opened) return SystemErrorOf(errno);
  if (writes && flock(opened.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return InUse;
  file = std::move(opened);
  return None;
}

SystemError SetReadOnly(std::string_view path, bool readOnly) {
  const Place place = Locate(path);
  if (!place.Exists()) return place.error;
  if (!place.writable) return WriteProtected;
  if (S_ISDIR(place.status.st_mode)) return AccessDenied;
  const mode_t mode = place.status.st_mode & 07777;
  return Result(chmod(place.host.c_str(), readOnly ? mode & ~mode_t{0222} : mode | S_IWUSR));
}

SystemError RemoveFile(std::string_view path) { return Remove(Locate(path)); }

SystemError MoveFile(std::string_view from, std::string_view to, IfExists ifExists) {
  const Place source = Locate(from), target = Locate(to);
  if (const SystemError error = CheckMove(source, target, ifExists); Failed(error)) return error;
  // Between two names of one file, rename does nothing at all.
  if (Same(source, target) && source.host != target.host)
    return Result(unlink(source.host.c_str()));
  return Result(rename(source.host.c_str(), target.host.c_str()));
}

SystemError BackUpFile(std::string_view path, std::string_view backup) {
  const Place source = Locate(path), target = Locate(backup);
  if (const auto error = CheckMove(source, target, IfExists::Fail); Failed(error)) return error;
  if (link(source.host.c_str(), target.host.c_str()) == 0) return None;
  return Result(rename(source.host.c_str(), target.host.c_str()));
}

SystemError MakeFolder(std::string_view path) {
  const Place place = Locate(path);
  if (place.Exists()) return AlreadyExists;
  if (const SystemError error = CheckFolderChange(place); Failed(error)) return error;
  return Result(mkdir(place.host.c_str(), 0755));
}

SystemError RemoveEmptyFolder(std::string_view path) {
  const Place place = Locate(path);
  if (const SystemError error = CheckRemoval(place); Failed(error)) return error;
  // The drive itself is never empty.
  return FullPath(path) == kSystemDrive ? FolderNotEmpty : Result(rmdir(place.host.c_str()));
}

SystemError ListFolder(std::string_view folder, std::string_view pattern,
                       std::vector<FolderEntry>& entries) {
  const Place place = Locate(folder);
  if (!place.Exists()) return place.error == FileNotFound ? PathNotFound : place.error;
  const ptrdiff_t before = std::ssize(entries);
  std::error_code error;
  for (std::filesystem::directory_iterator entry(place.host, error), end; !error && entry != end;
       entry.increment(error)) {
    std::string name = entry->path().filename();
    struct stat status;
    // As part of a drive path, a name with a backslash would lead to another file.
    if (name.find('\\') == std::string::npos && Matches(name, pattern) &&
        lstat(entry->path().c_str(), &status) == 0)
      entries.push_back({std::move(name), KindOf(status.st_mode)});
  }
  std::ranges::sort(entries.begin() + before, entries.end(), {}, &FolderEntry::name);
  return SystemErrorOf(error.value());
}

std::optional<uint64_t> FreeSpace(std::string_view path) {
  struct statvfs space;
  if (statvfs(HostPath(path).c_str(), &space) != 0 &&
      statvfs(HostPath(FullPath(path).substr(0, 3)).c_str(), &space) != 0)
    return std::nullopt;
  return uint64_t{space.f_bavail} * space.f_frsize;
}

}  // namespace dorwin
