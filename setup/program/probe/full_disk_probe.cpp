// Preloaded into the setup by the tests, to make its disk look full. $PROBE_FREE_KB lists the free
// kilobytes that successive calls of statvfs report; the last number holds from then on.

#include <sys/statvfs.h>

#include <cstdlib>

extern "C" [[gnu::visibility("default")]] int statvfs(const char*, struct statvfs* space) noexcept {
  static char* list = std::getenv("PROBE_FREE_KB");
  static unsigned long kilobytes = 0;
  if (list && *list) kilobytes = std::strtoul(list, &list, 10);
  *space = {};
  space->f_frsize = 1024;
  space->f_bavail = kilobytes;
  return 0;
}
