// A few bytes far beyond any content say how a file is open. An object that has it open holds a
// shared lock on the byte of each of its modes:
//
//   kModes + 0  reads            kModes + 2  keeps others from reading
//   kModes + 1  writes           kModes + 3  keeps others from writing
//
// An opener first takes its own bytes, then looks whether anyone has the opposite ones. Two that
// exclude each other are never both let in; and since openers do this one after the other, with
// kModes + 4 locked, they are not both refused either.
//
// Reserve() holds an exclusive lock on kModes + 5.

#include "shared_file.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <pthread.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <optional>
#include <system_error>
#include <utility>

#include "standard_streams.h"

namespace platform {
inline namespace quennel {
namespace {

constexpr int64_t kModes = int64_t{1} << 62;
constexpr int kReads = 0, kWrites = 1, kDeniesRead = 2, kDeniesWrite = 3, kOpens = 4, kReserves = 5;

[[noreturn]] void Fail(int error, const char* action) {
  throw std::system_error(error, std::generic_category(), action);
}

template <class Call>
auto Retry(Call call) {
  auto result = call();
  while (result < 0 && errno == EINTR) result = call();
  return result;
}

struct flock Range(short type, int64_t position, int64_t count) {
  struct flock range = {};
  range.l_type = type;
  range.l_whence = SEEK_SET;
  range.l_start = position;
  range.l_len = count;
  return range;
}

bool TrySetLock(int handle, short type, int64_t position, int64_t count) {
  struct flock range = Range(type, position, count);
  if (Retry([&] { return fcntl(handle, F_OFD_SETLK, &range); }) == 0) return true;
  if (errno == EAGAIN || errno == EACCES) return false;
  Fail(errno, "lock");
}

// A lock that another open file holds there.
std::optional<SharedFile::ByteRange> FindLock(int handle, int64_t position, int64_t count) {
  struct flock range = Range(F_WRLCK, position, count);
  if (Retry([&] { return fcntl(handle, F_OFD_GETLK, &range); }) != 0) Fail(errno, "lock");
  if (range.l_type == F_UNLCK) return std::nullopt;
  const int64_t end = range.l_len == 0 ? INT64_MAX : range.l_start + range.l_len;
  return SharedFile::ByteRange{std::max<int64_t>(range.l_start, position),
                               std::min(end, position + count)};
}

// Whether mappings show at once what write() changes. On network file systems and FUSE they may
// not.
bool IsOnLocalDisk(int handle) {
  struct statfs system;
  if (fstatfs(handle, &system) != 0) return false;
  switch (system.f_type) {
    case EXT4_SUPER_MAGIC:
    case XFS_SUPER_MAGIC:
    case BTRFS_SUPER_MAGIC:
    case F2FS_SUPER_MAGIC:
    case TMPFS_MAGIC:
    case OVERLAYFS_SUPER_MAGIC:
      return true;
    default:
      return false;
  }
}

// Whether so much space is free that no allocation has to be tried.
bool HasPlentyOfRoom(const struct statfs& system, int64_t needed) {
  // Some of the free space may be reserved for data that the system has yet to write.
  constexpr int64_t kPromised = int64_t{4} << 30;
  return static_cast<int64_t>(system.f_bavail) > (needed + kPromised) / system.f_bsize;
}

// The handles of all open files. After fork(), the child has copies of them, which would keep the
// files open and locked when the parent has closed them: there, /dev/null takes their places.
class OpenFiles {
 public:
  static OpenFiles& Instance() {
    static OpenFiles& files = *new OpenFiles;
    static const int isWatched =
        pthread_atfork([] { files.mutex_.lock(); }, [] { files.mutex_.unlock(); }, BeginProcess);
    static_cast<void>(isWatched);
    return files;
  }

  void Add(int handle) {
    const std::lock_guard guard(mutex_);
    handles_.push_back(handle);
  }
  void Remove(int handle) {
    const std::lock_guard guard(mutex_);
    std::erase(handles_, handle);
  }

 private:
  static void BeginProcess() {
    OpenFiles& files = Instance();
    const int empty = files.handles_.empty() ? -1 : open("/dev/null", O_RDONLY | O_CLOEXEC);
    if (empty >= 0) {
      for (const int handle : files.handles_) dup3(empty, handle, O_CLOEXEC);
      close(empty);
    }
    files.handles_.clear();
    files.mutex_.unlock();
  }

  std::mutex mutex_;
  std::vector<int> handles_;
};

bool HasLock(int handle, int64_t position, int64_t count) {
  return FindLock(handle, position, count).has_value();
}

}  // namespace

void SharedFile::Open(const std::string& path, Access access, Others others) {
  // A limit for file systems that give a file another inode number at each look: there, IsNamed
  // never holds.
  constexpr int kMostTries = 10;
  for (int tries = 1;; ++tries) {
    OpenHandle(path, access, 0);
    if (!Announce(others)) {
      Close();
      Fail(ETXTBSY, "open");
    }
    // Others don't see this object before Announce, and may have deleted or replaced the file.
    if (IsNamed(path) || tries == kMostTries) return;
    Close();
  }
}

void SharedFile::Create(const std::string& path) {
  constexpr int kMostTries = 10;
  for (int tries = 1;; ++tries) {
    try {
      OpenHandle(path, Access::ReadWrite, O_CREAT);
    } catch (const std::system_error& failure) {
      if (failure.code() != std::errc::permission_denied || access(path.c_str(), F_OK) != 0) throw;
      Open(path, Access::Read, Others::Nothing);
      Close();
      if (unlink(path.c_str()) != 0) Fail(errno, "replace");
      OpenHandle(path, Access::ReadWrite, O_CREAT | O_EXCL);
    }
    Close();
    // Others don't see this object before Open has announced it. If they have deleted the file, it
    // is made again.
    try {
      Open(path, Access::ReadWrite, Others::Nothing);
      break;
    } catch (const std::system_error& failure) {
      if (failure.code() != std::errc::no_such_file_or_directory || tries == kMostTries) throw;
    }
  }
  SetSize(0);
}

bool SharedFile::Reserve(const std::string& path) {
  OpenHandle(path, Access::ReadWrite, O_CREAT);
  bool isMine = true;  // also on a file system without locks
  try {
    isMine = TrySetLock(handle_, F_WRLCK, kModes + kReserves, 1);
  } catch (const std::system_error&) {
  }
  if (isMine && IsNamed(path)) return true;  // its last holder may have renamed or deleted it
  Close();
  return false;
}

bool SharedFile::IsNamed(const std::string& path) const {
  struct stat own, named;
  return fstat(handle_, &own) == 0 && stat(path.c_str(), &named) == 0 &&
         own.st_dev == named.st_dev && own.st_ino == named.st_ino;
}

bool SharedFile::IsNameless() const {
  struct stat status;
  return fstat(handle_, &status) == 0 && status.st_nlink == 0;
}

bool SharedFile::IsReplaced(const std::string& path) const {
  struct stat own, named;
  // A file of another device doesn't count: a mount may only hide this one.
  return fstat(handle_, &own) == 0 && stat(path.c_str(), &named) == 0 &&
         own.st_dev == named.st_dev && own.st_ino != named.st_ino && IsOnLocalDisk(handle_);
}

void SharedFile::OpenHandle(const std::string& path, Access access, int flags) {
  // O_NONBLOCK: a pipe of that name must not stop the program.
  OccupyStandardStreams();
  flags |= (access == Access::Read ? O_RDONLY : O_RDWR) | O_CLOEXEC | O_NONBLOCK;
  handle_ = Retry([&] { return open(path.c_str(), flags, 0666); });
  if (handle_ < 0) Fail(errno, "open");
  OpenFiles::Instance().Add(handle_);
  access_ = access;
  fileSystem_ = 0;
  struct stat status;
  if (fstat(handle_, &status) == 0 && S_ISREG(status.st_mode)) return;
  Close();
  Fail(EINVAL, "open");
}

bool SharedFile::Announce(Others others) {
  const bool writes = access_ == Access::ReadWrite;
  const bool deniesRead = others == Others::Nothing || others == Others::Write;
  const bool deniesWrite = others == Others::Nothing || others == Others::Read;
  const std::pair<int, bool> mine[] = {
      {kReads, true}, {kWrites, writes}, {kDeniesRead, deniesRead}, {kDeniesWrite, deniesWrite}};
  try {
    // Openers hold this lock for microseconds. One that was stopped meanwhile is not waited for.
    const short type = writes ? F_WRLCK : F_RDLCK;
    for (int tries = 0; tries < 1000 && !TrySetLock(handle_, type, kModes + kOpens, 1); ++tries)
      usleep(100);
    for (const auto& [byte, held] : mine)
      if (held && !TrySetLock(handle_, F_RDLCK, kModes + byte, 1)) return false;
    for (const auto& [byte, held] : mine)
      if (held && HasLock(handle_, kModes + (byte ^ 2), 1)) return false;
    TrySetLock(handle_, F_UNLCK, kModes + kOpens, 1);
  } catch (const std::system_error&) {
    // A file system without locks: everyone may do everything.
  }
  return true;
}

bool SharedFile::IsInUse(const std::string& path) {
  try {
    SharedFile file;
    file.OpenHandle(path, Access::Read, 0);
    return HasLock(file.handle_, kModes + kReads, 1);
  } catch (const std::system_error&) {
    return false;
  }
}

bool SharedFile::IsOpenElsewhere() const { return IsLockedElsewhere(kModes + kReads, 1); }

void SharedFile::Close() {
  if (handle_ >= 0) {
    OpenFiles::Instance().Remove(handle_);
    // A child that is just being forked has a copy of the handle for a moment, and would keep the
    // locks.
    struct flock all = Range(F_UNLCK, 0, 0);
    fcntl(handle_, F_OFD_SETLK, &all);
    close(handle_);
  }
  handle_ = -1;
  locked_.clear();
}

size_t SharedFile::Read(std::span<std::byte> buffer, int64_t position) const {
  size_t done = 0;
  while (done < buffer.size()) {
    const ssize_t count = Retry([&] {
      return pread(handle_, buffer.data() + done, buffer.size() - done,
                   position + static_cast<int64_t>(done));
    });
    if (count < 0) Fail(errno, "read");
    if (count == 0) break;
    done += static_cast<size_t>(count);
  }
  return done;
}

void SharedFile::Write(std::span<const std::byte> data, int64_t position) const {
  for (size_t done = 0; done < data.size();) {
    const ssize_t count = Retry([&] {
      return pwrite(handle_, data.data() + done, data.size() - done,
                    position + static_cast<int64_t>(done));
    });
    if (count < 0) Fail(errno, "write");
    done += static_cast<size_t>(count);
  }
}

std::unique_ptr<FileMapping> SharedFile::Map(int64_t position, size_t size) const {
  if (access_ == Access::Read || !IsOnLocalDisk(handle_)) return nullptr;
  auto mapping = std::make_unique<FileMapping>(handle_, position, size);
  mapping->KeepFromForks();
  return mapping->Bytes().empty() ? nullptr : std::move(mapping);
}

uint64_t SharedFile::GetNumber() const {
  struct stat status;
  if (fstat(handle_, &status) != 0) Fail(errno, "number");
  return status.st_ino;
}

int64_t SharedFile::GetSize() const {
  struct stat status;
  if (fstat(handle_, &status) != 0) Fail(errno, "size");
  return status.st_size;
}

void SharedFile::SetSize(int64_t size) const {
  const int64_t old = GetSize();
  if (size > old) {
    if (Retry([&] { return fallocate(handle_, 0, old, size - old); }) == 0) return;
    if (const int error = errno; error != EOPNOTSUPP) {
      // On a full disk, some file systems have given the file all that was free.
      Retry([&] { return ftruncate(handle_, old); });
      Fail(error, "resize");
    }
  }
  if (size != old && Retry([&] { return ftruncate(handle_, size); }) != 0) Fail(errno, "resize");
}

void SharedFile::CheckRoomToOverwrite(std::span<const ByteRange> parts) const {
  constexpr int64_t kZFS = 0x2FC12FC1, kBcachefs = 0xCA451A4E;
  // Most file systems overwrite in place: for them, the type is asked for only once.
  const auto overwritesElsewhere = [](int64_t type) {
    return type == BTRFS_SUPER_MAGIC || type == kZFS || type == kBcachefs ||
           type == XFS_SUPER_MAGIC;
  };
  if (fileSystem_ != 0 && !overwritesElsewhere(fileSystem_)) return;
  struct statfs system;
  if (fstatfs(handle_, &system) != 0) return;
  fileSystem_ = system.f_type;
  int64_t needed = 0;
  for (const auto& [start, end] : parts)
    needed += ((end - 1) / system.f_bsize - start / system.f_bsize + 1) * system.f_bsize;
  switch (system.f_type) {
    case BTRFS_SUPER_MAGIC:
    case kZFS:
    case kBcachefs: {
      // Copy on write: each change takes new blocks. As many are allocated behind the end of the
      // file for a moment, to see whether there are enough.
      if (HasPlentyOfRoom(system, needed)) return;
      const int64_t size = GetSize();
      const bool isThere =
          Retry([&] { return fallocate(handle_, FALLOC_FL_KEEP_SIZE, size, needed); }) == 0;
      const int error = errno;
      Retry([&] { return ftruncate(handle_, size); });
      if (!isThere && error != EOPNOTSUPP) Fail(error, "overwrite");
      return;
    }
    case XFS_SUPER_MAGIC:
      // The file may share blocks with a copy of it (reflink). Those to be overwritten are unshared
      // now.
      if (HasPlentyOfRoom(system, needed)) return;
      for (const auto& part : parts)
        if (Retry([&] {
              return fallocate(handle_, FALLOC_FL_UNSHARE_RANGE, part.start, part.end - part.start);
            }) != 0 &&
            errno != EOPNOTSUPP)
          Fail(errno, "overwrite");
      return;
    default:
      return;
  }
}

void SharedFile::Sync() const {
  if (fdatasync(handle_) != 0) Fail(errno, "sync");
}

bool SharedFile::TryLock(int64_t position, int64_t count) {
  return TryLock(access_ == Access::Read ? F_RDLCK : F_WRLCK, position, count);
}

bool SharedFile::TryLockShared(int64_t position, int64_t count) {
  return TryLock(F_RDLCK, position, count);
}

bool SharedFile::TryLock(short type, int64_t position, int64_t count) {
  const std::lock_guard guard(mutex_);
  const auto next = locked_.lower_bound(position);
  if (next != locked_.end() && next->first < position + count) return false;
  if (next != locked_.begin() && std::prev(next)->second > position) return false;
  if (!locksOnlyHere_ && !TrySetLock(handle_, type, position, count)) return false;
  locked_.emplace_hint(next, position, position + count);
  return true;
}

bool SharedFile::Unlock(int64_t position, int64_t count) {
  const std::lock_guard guard(mutex_);
  const auto held = locked_.find(position);
  if (held == locked_.end() || held->second != position + count) return false;
  if (!locksOnlyHere_) TrySetLock(handle_, F_UNLCK, position, count);
  locked_.erase(held);
  return true;
}

bool SharedFile::IsLockedElsewhere(int64_t position, int64_t count) const {
  return !locksOnlyHere_ && HasLock(handle_, position, count);
}

std::vector<SharedFile::ByteRange> SharedFile::FindLocksElsewhere(int64_t position,
                                                                  int64_t count) const {
  if (locksOnlyHere_) return {};
  std::vector<ByteRange> found, open = {{position, position + count}};
  while (!open.empty()) {
    const ByteRange part = open.back();
    open.pop_back();
    if (part.start >= part.end) continue;
    const auto lock = FindLock(handle_, part.start, part.end - part.start);
    if (!lock) continue;
    found.push_back(*lock);
    open.push_back({part.start, lock->start});
    open.push_back({lock->end, part.end});
  }
  return found;
}

}  // namespace quennel
}  // namespace platform
