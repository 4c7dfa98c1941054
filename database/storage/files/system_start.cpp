/*
 * Reads Linux's boot ID once, at the first call, and brings it to the fixed size.
 */
#include "system_start.h"

#include <fstream>

namespace krv {

const std::string& GetSystemStartID() {
  static const std::string id = [] {
    std::string text;
    std::ifstream("/proc/sys/kernel/random/boot_id") >> text;
    text.resize(kSystemStartIDSize);
    return text;
  }();
  return id;
}

}  // namespace krv
