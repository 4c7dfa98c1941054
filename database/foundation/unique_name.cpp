#include "unique_name.h"

#include <atomic>
#include <random>

namespace krv {

std::string MakeUniqueName(std::string_view prefix) {
  // The start is random, since other processes make names for the same database.
  static std::atomic<unsigned> count = std::random_device{}();
  return std::string(prefix) + std::to_string(count++ % 1000000);
}

}  // namespace krv
