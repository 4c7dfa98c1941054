// Fast pseudo-random bytes that differ from run to run, for wiping buffers. Not cryptographically
// secure.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace krv {

uint32_t TimeOfDaySeed();

// Stirs the buffer: each new byte depends on all old ones before it.
void FillFromSeed(uint32_t seed, std::span<std::byte> buffer);

}  // namespace krv
