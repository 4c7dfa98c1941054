// Preloaded into the setup by the tests, to make its disk look full.
//
// $PROBE_FREE_KB lists the free kilobytes that successive calls of statvfs report; the last number
// holds from then on. $PROBE_WRITE_KB is how many kilobytes the process can write before the disk
// is full.

#include <dlfcn.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

namespace {

// How many of the bytes can still be written to the file; -1, with errno, on a full disk.
ssize_t Allowed(int file, size_t size) {
  static const char* limit = std::getenv("PROBE_WRITE_KB");
  static size_t left = limit ? std::strtoul(limit, nullptr, 10) * 1024 : 0;
  struct stat status;
  if (!limit || fstat(file, &status) != 0 || !S_ISREG(status.st_mode) || size == 0)
    return static_cast<ssize_t>(size);
  size = std::min(size, left);
  left -= size;
  if (size > 0) return static_cast<ssize_t>(size);
  errno = ENOSPC;
  return -1;
}

template <class Function>
Function* Next(const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

extern "C" {

[[gnu::visibility("default")]] int statvfs(const char*, struct statvfs* space) noexcept {
  static const char* start = std::getenv("PROBE_FREE_KB");
  static char* list = const_cast<char*>(start);
  static unsigned long kilobytes = start ? 0 : 1 << 30;
  if (list && *list) kilobytes = std::strtoul(list, &list, 10);
  *space = {};
  space->f_frsize = 1024;
  space->f_bavail = kilobytes;
  return 0;
}

[[gnu::visibility("default")]] ssize_t write(int file, const void* bytes, size_t size) {
  static auto* const next = Next<ssize_t(int, const void*, size_t)>("write");
  const ssize_t allowed = Allowed(file, size);
  return allowed < 0 ? -1 : next(file, bytes, static_cast<size_t>(allowed));
}

[[gnu::visibility("default")]] ssize_t sendfile(int to, int from, off_t* offset,
                                                size_t size) noexcept {
  static auto* const next = Next<ssize_t(int, int, off_t*, size_t)>("sendfile");
  const ssize_t allowed = Allowed(to, size);
  return allowed < 0 ? -1 : next(to, from, offset, static_cast<size_t>(allowed));
}

[[gnu::visibility("default")]] ssize_t copy_file_range(int from, off64_t* start, int to,
                                                       off64_t* end, size_t size, unsigned flags) {
  static auto* const next =
      Next<ssize_t(int, off64_t*, int, off64_t*, size_t, unsigned)>("copy_file_range");
  const ssize_t allowed = Allowed(to, size);
  return allowed < 0 ? -1 : next(from, start, to, end, static_cast<size_t>(allowed), flags);
}

}  // extern "C"
