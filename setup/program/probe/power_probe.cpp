// Preloaded into the setup by the tests, to cut the power of its machine.
//
// The probe notes which files are written and not yet synced. At the sync whose number is
// $PROBE_CUT, or at the end of a process that makes fewer, it does to the machine's root what a
// power failure does: those files are left empty. Then the process is killed. Names are kept in the
// order in which they were given, as the journals of file systems do.

#include <dlfcn.h>
#include <ftw.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <set>

namespace {

std::set<ino_t>& Unsynced() {
  static auto* const files = new std::set<ino_t>;  // outlives the process's last writes
  return *files;
}

ino_t FileOf(int descriptor) {
  struct stat status;
  return fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) ? status.st_ino : 0;
}

int EmptyIfUnsynced(const char* path, const struct stat* status, int, struct FTW*) {
  if (S_ISREG(status->st_mode) && Unsynced().contains(status->st_ino) && truncate(path, 0) != 0)
    std::abort();
  return 0;
}

void CutPower() {
  constexpr int kMostOpenFolders = 20;
  nftw(std::getenv("MACHINE_ROOT"), EmptyIfUnsynced, kMostOpenFolders, FTW_PHYS);
}

template <class Function>
Function* Next(const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

ssize_t Written(int file, ssize_t count) {
  if (count > 0) Unsynced().insert(FileOf(file));
  return count;
}

int Sync(int file, const char* function) {
  static int left = std::atoi(std::getenv("PROBE_CUT"));
  const int result = Next<int(int)>(function)(file);
  Unsynced().erase(FileOf(file));
  if (--left == 0) {
    CutPower();
    kill(getpid(), SIGKILL);
  }
  return result;
}

[[gnu::destructor]] void End() { CutPower(); }

}  // namespace

extern "C" {

[[gnu::visibility("default")]] ssize_t write(int file, const void* bytes, size_t size) {
  static auto* const next = Next<ssize_t(int, const void*, size_t)>("write");
  return Written(file, next(file, bytes, size));
}

[[gnu::visibility("default")]] ssize_t sendfile(int to, int from, off_t* offset,
                                                size_t size) noexcept {
  static auto* const next = Next<ssize_t(int, int, off_t*, size_t)>("sendfile");
  return Written(to, next(to, from, offset, size));
}

[[gnu::visibility("default")]] ssize_t copy_file_range(int from, off64_t* start, int to,
                                                       off64_t* end, size_t size, unsigned flags) {
  static auto* const next =
      Next<ssize_t(int, off64_t*, int, off64_t*, size_t, unsigned)>("copy_file_range");
  return Written(to, next(from, start, to, end, size, flags));
}

[[gnu::visibility("default")]] int fsync(int file) { return Sync(file, "fsync"); }
[[gnu::visibility("default")]] int fdatasync(int file) { return Sync(file, "fdatasync"); }

}  // extern "C"
