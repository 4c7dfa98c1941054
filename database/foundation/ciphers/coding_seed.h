// Quick bytes that differ from run to run, to write over what is no longer needed. Not secret.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace krv {

uint32_t TimeOfDaySeed();

// Stirs the buffer: each new byte depends on all old ones before it.
void FillFromSeed(uint32_t seed, std::span<std::byte> buffer);

}  // namespace krv
