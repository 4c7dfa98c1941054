/*
 * Numbers distinct byte strings in the order in which they first come, and finds these numbers
 * again by hashing. Each key is copied into an arena behind a small header; a list of the copies
 * leads from number to key, and open-addressed slots lead from key to number. A slot packs the
 * copy's 48-bit address with the upper 16 bits of the hash, and 0 marks it as empty.
 */
#include "key_table.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>

namespace krv {

namespace {

constexpr int kAddressBits = 48;
constexpr uint64_t kAddressMask = (uint64_t{1} << kAddressBits) - 1;
constexpr size_t kFirstSlots = 64;

const std::byte* AddressIn(uint64_t slot) {
  return reinterpret_cast<const std::byte*>(slot & kAddressMask);
}
uint64_t MakeSlot(const std::byte* stored, uint64_t hash) {
  return reinterpret_cast<uint64_t>(stored) | (hash & ~kAddressMask);
}

}  // namespace

// Needs a number of slots that is a power of two, and at least one empty slot, or the search
// wouldn't end; Insert keeps half of them empty.
size_t TKeyTable::FindSlot(TKey key, uint64_t hash) const {
  const size_t mask = slots_.size() - 1;
  for (size_t slot = hash & mask;; slot = (slot + 1) & mask) {
    const uint64_t entry = slots_[slot];
    if (entry == 0) return slot;
    // Differing upper hash bits rule a key out without a visit to its memory.
    if ((entry ^ hash) >> kAddressBits != 0) continue;
    const TKey stored = BytesOf(AddressIn(entry));
    if (stored.size() == key.size() &&
        (key.empty() || std::memcmp(stored.data(), key.data(), key.size()) == 0)) {
      return slot;
    }
  }
}

std::optional<size_t> TKeyTable::Find(TKey key) const {
  if (keys_.empty()) return {};
  const uint64_t entry = slots_[FindSlot(key, HashKey(key))];
  if (entry == 0) return {};
  return reinterpret_cast<const THeader*>(AddressIn(entry))->number;
}

TKeyTable::TPlace TKeyTable::Insert(TKey key) {
  // Growing comes first, as it moves the slots: with 64 of them, it happens once 32 keys are
  // there.
  if (keys_.size() * 2 >= slots_.size()) Grow();
  const uint64_t hash = HashKey(key);
  uint64_t& slot = slots_[FindSlot(key, hash)];
  if (slot != 0) return {reinterpret_cast<const THeader*>(AddressIn(slot))->number, false};
  if (std::max(key.size(), keys_.size()) > UINT32_MAX) throw std::bad_alloc();
  // Keys are aligned to 8 bytes, since records may be read in place.
  std::byte* const stored = arena_.Allocate((sizeof(THeader) + key.size() + 7) & ~size_t{7});
  new (stored) THeader{static_cast<uint32_t>(key.size()), static_cast<uint32_t>(keys_.size())};
  std::ranges::copy(key, stored + sizeof(THeader));
  keys_.push_back(stored);
  slot = MakeSlot(stored, hash);
  return {keys_.size() - 1, true};
}

// Rehashing writes slots at random, so each slot is prefetched a few keys ahead.
void TKeyTable::Grow() {
  constexpr size_t kMany = 1 << 20, kAhead = 16;
  slots_.assign(std::max(slots_.size() * (slots_.size() < kMany ? 4 : 2), kFirstSlots), 0);
  const size_t mask = slots_.size() - 1;
  std::array<uint64_t, kAhead> hashes;
  // Key i is hashed now and placed 16 rounds later, so the loop runs 16 rounds beyond the last
  // key.
  for (size_t i = 0; i < keys_.size() + kAhead; ++i) {
    uint64_t& hash = hashes[i % kAhead];
    if (i >= kAhead) {
      size_t slot = hash & mask;
      while (slots_[slot] != 0) slot = (slot + 1) & mask;
      slots_[slot] = MakeSlot(keys_[i - kAhead], hash);
    }
    if (i < keys_.size()) {
      hash = HashKey(BytesOf(keys_[i]));
      __builtin_prefetch(&slots_[hash & mask], 1);
    }
  }
}

void TKeyTable::Clear() {
  keys_.clear();
  slots_.clear();
  arena_.Clear();
}

}  // namespace krv
