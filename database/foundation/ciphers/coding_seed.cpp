/*
 * Mixes the milliseconds since midnight UTC with both halves of the steady clock's ticks into a
 * seed, and fills buffers with the top bytes of a multiply-and-add sequence modulo 2^32 that takes
 * in the old bytes.
 */
#include "coding_seed.h"

#include <chrono>

namespace krv {

uint32_t TimeOfDaySeed() {
  using namespace std::chrono;
  const auto now = system_clock::now();
  const auto ofDay = duration_cast<milliseconds>(now - floor<days>(now)).count();
  const auto ticks = static_cast<uint64_t>(steady_clock::now().time_since_epoch().count());
  return static_cast<uint32_t>(ofDay) ^ static_cast<uint32_t>(ticks) ^
         static_cast<uint32_t>(ticks >> 32);
}

void FillFromSeed(uint32_t seed, std::span<std::byte> buffer) {
  for (std::byte& byte : buffer) {
    seed = (seed ^ static_cast<uint32_t>(byte)) * 134775813 + 1;
    byte = static_cast<std::byte>(seed >> 24);
  }
}

}  // namespace krv
