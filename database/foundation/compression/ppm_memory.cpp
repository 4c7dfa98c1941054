/*
 * Hands out the memory of the PPM model from one buffer, addressed by offsets in which 0 means
 * none. Text grows upward at the bottom; above it lie a reserve and then a free stretch that
 * blocks eat from below and contexts from above. Freed blocks go to one list per size class and
 * are used before fresh memory, and larger ones are split when that stretch runs out. When an
 * allocation returns 0, only Reset makes the whole memory available again, and it invalidates all
 * earlier offsets.
 */
#include "ppm_memory.h"

#include <cstring>

namespace krv {
namespace {

// Block sizes in units: 1 to 4 in steps of 1, to 12 in steps of 2, to 24 in steps of 3, to 128 in
// steps of 4.
constexpr auto kUnitsOfClass = [] {
  std::array<uint8_t, 38> units{};
  size_t next = 0;
  for (size_t i = 0; i < units.size(); ++i) {
    next += i < 4 ? 1 : i < 8 ? 2 : i < 12 ? 3 : 4;
    units[i] = static_cast<uint8_t>(next);
  }
  return units;
}();
static_assert(kUnitsOfClass.back() == 128);

// The smallest class that holds so many units.
constexpr auto kClassOfUnits = [] {
  std::array<uint8_t, 129> classes{};
  uint8_t next = 0;
  for (size_t units = 1; units < classes.size(); ++units) {
    // One step is enough, as `units` grows by one at a time. 5 units go to class 4, which holds 6.
    if (units > kUnitsOfClass[next]) ++next;
    classes[units] = next;
  }
  return classes;
}();

constexpr size_t kReserveBlocks = 128, kReserveUnits = 128;

}  // namespace

// The memory isn't cleared, so that pages which the model never reaches cost nothing.
PpmMemory::PpmMemory(size_t bytes)
    : size_(bytes), memory_(std::make_unique_for_overwrite<std::byte[]>(bytes)) {
  Reset();
}

void PpmMemory::Reset() {
  const size_t units = size_ / 8 / kUnit * 7;
  textEnd_ = static_cast<Ref>(size_ - units * kUnit) & ~Ref{3};
  // Offset 0 stays unused, so that it can mean none.
  text_ = 1;
  reserveEnd_ = textEnd_ + kReserveBlocks * kReserveUnits * kUnit;
  untouched_ = reserveEnd_;
  contexts_ = static_cast<Ref>(textEnd_ + units * kUnit);
  reserveUsed_ = false;
  free_.fill(0);
}

PpmMemory::Ref PpmMemory::AppendText(uint8_t byte) {
  // Keeps the returned offset below textEnd_, so it can't be mistaken for that of a block.
  if (text_ + 1 >= textEnd_) return 0;
  *At<uint8_t>(text_) = byte;
  return ++text_;
}

void PpmMemory::Put(Ref block, size_t sizeClass) {
  // The link to the next free block overwrites the block's first bytes, so its contents must be
  // copied before it is freed.
  std::memcpy(At<void>(block), &free_[sizeClass], sizeof(Ref));
  free_[sizeClass] = block;
}

PpmMemory::Ref PpmMemory::Take(size_t sizeClass) {
  const Ref block = free_[sizeClass];
  if (block != 0) std::memcpy(&free_[sizeClass], At<void>(block), sizeof(Ref));
  return block;
}

// Frees the rest of a block that was split. Its size may need two size classes.
void PpmMemory::PutRest(Ref block, size_t units) {
  if (units == 0) return;
  size_t sizeClass = kClassOfUnits[units];
  // 5 units become blocks of 4 and 1. Size classes lie at most 4 apart, so what remains here is 1
  // to 3 units, which always fits a class exactly.
  if (kUnitsOfClass[sizeClass] != units) {
    const size_t first = kUnitsOfClass[--sizeClass];
    PutRest(static_cast<Ref>(block + first * kUnit), units - first);
  }
  Put(block, sizeClass);
}

PpmMemory::Ref PpmMemory::TakeFromLarger(size_t sizeClass) {
  // The reserve is released once, when everything else has failed, and in descending order so that
  // its lowest block is taken first.
  if (!reserveUsed_) {
    reserveUsed_ = true;
    for (size_t i = kReserveBlocks; i-- > 0;) {
      Put(static_cast<Ref>(textEnd_ + i * kReserveUnits * kUnit), kClasses - 1);
    }
  }
  // Starts at the class itself, because a request for 128 units may now be met by the reserve.
  for (size_t larger = sizeClass; larger < kClasses; ++larger) {
    const Ref block = Take(larger);
    if (block == 0) continue;
    const size_t units = kUnitsOfClass[sizeClass];
    PutRest(static_cast<Ref>(block + units * kUnit), kUnitsOfClass[larger] - units);
    return block;
  }
  return 0;
}

PpmMemory::Ref PpmMemory::AllocateContext() {
  // Both ends move by whole units from the same base, so they meet exactly and a test for
  // inequality will do.
  if (untouched_ != contexts_) return contexts_ -= kUnit;
  const Ref block = Take(0);
  return block != 0 ? block : TakeFromLarger(0);
}

PpmMemory::Ref PpmMemory::Allocate(size_t units) {
  const size_t sizeClass = kClassOfUnits[units];
  if (const Ref block = Take(sizeClass); block != 0) return block;
  const Ref block = untouched_;
  const size_t bytes = kUnitsOfClass[sizeClass] * kUnit;
  if (contexts_ - block < bytes) return TakeFromLarger(sizeClass);
  untouched_ += static_cast<Ref>(bytes);
  return block;
}

// `units` may be 127 at most. Growing from 5 to 6 units keeps the block, from 6 to 7 moves it. On
// 0 the old block is still valid.
PpmMemory::Ref PpmMemory::Grow(Ref block, size_t units) {
  if (kClassOfUnits[units] == kClassOfUnits[units + 1]) return block;
  const Ref grown = Allocate(units + 1);
  if (grown != 0) {
    std::memcpy(At<void>(grown), At<void>(block), units * kUnit);
    Free(block, units);
  }
  return grown;
}

PpmMemory::Ref PpmMemory::Shrink(Ref block, size_t units, size_t newUnits) {
  const size_t oldClass = kClassOfUnits[units], newClass = kClassOfUnits[newUnits];
  if (oldClass == newClass) return block;
  // Prefers to move, which frees the old block whole; otherwise the tail is split off in place.
  // Either way it can't fail.
  if (const Ref smaller = Take(newClass); smaller != 0) {
    std::memcpy(At<void>(smaller), At<void>(block), newUnits * kUnit);
    Put(block, oldClass);
    return smaller;
  }
  const size_t kept = kUnitsOfClass[newClass];
  PutRest(static_cast<Ref>(block + kept * kUnit), kUnitsOfClass[oldClass] - kept);
  return block;
}

// `units` must fall in the class the block was allocated with, or it lands in the wrong list.
void PpmMemory::Free(Ref block, size_t units) { Put(block, kClassOfUnits[units]); }

}  // namespace krv
