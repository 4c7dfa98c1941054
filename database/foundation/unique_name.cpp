#include "unique_name.h"

#include <atomic>

namespace krv {

std::string MakeUniqueName(std::string_view prefix) {
  static std::atomic<unsigned> count = 0;
  return std::string(prefix) + std::to_string(count++ % 1000000);
}

}  // namespace krv
