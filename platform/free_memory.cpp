#include "free_memory.h"

#include <unistd.h>

#include <fstream>
#include <string>

namespace platform {

int64_t GetFreeMemorySize() {
  // The kernel's own estimate counts caches that it would give up; free pages alone don't.
  std::ifstream file("/proc/meminfo");
  for (std::string name; file >> name; file.ignore(1000, '\n'))
    if (int64_t kilobytes; name == "MemAvailable:" && file >> kilobytes) return kilobytes * 1024;
  return sysconf(_SC_AVPHYS_PAGES) * sysconf(_SC_PAGESIZE);
}

}  // namespace platform
