#include "system_start.h"

#include <fstream>

namespace krv {

// The string is never destroyed: databases are closed, and so changed, until the program's very
// end.
const std::string& GetSystemStartID() {
  static const std::string& id = *new std::string([] {
    std::string text;
    std::ifstream("/proc/sys/kernel/random/boot_id") >> text;
    text.resize(kSystemStartIDSize);
    return text;
  }());
  return id;
}

}  // namespace krv
