#include "key_table.h"

#include <algorithm>
#include <cstring>

namespace krv {

namespace {

constexpr int kNumberBits = 40;
constexpr uint64_t kNumberMask = (uint64_t{1} << kNumberBits) - 1;
constexpr size_t kFirstSlots = 64;

// Eight bytes at a time. Every bit of the key reaches all bits of the hash.
uint64_t HashOf(TKeyTable::TKey key) {
  const auto mix = [](uint64_t a, uint64_t b) {
    const auto product = static_cast<unsigned __int128>(a) * b;
    return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
  };
  constexpr uint64_t kFactor = 0x9E3779B97F4A7C15, kStart = 0xD1B54A32D192ED03;
  uint64_t hash = kStart ^ key.size();
  while (!key.empty()) {
    uint64_t part = 0;
    const size_t size = std::min(key.size(), sizeof part);
    std::memcpy(&part, key.data(), size);
    hash = mix(hash ^ part, kFactor);
    key = key.subspan(size);
  }
  return mix(hash, kFactor);
}

}  // namespace

size_t TKeyTable::FindSlot(TKey key, uint64_t hash) const {
  const size_t mask = slots_.size() - 1;
  for (size_t slot = hash & mask;; slot = (slot + 1) & mask) {
    const uint64_t entry = slots_[slot];
    if (entry == 0) return slot;
    if ((entry ^ hash) >> kNumberBits != 0) continue;
    const TStored& stored = keys_[(entry & kNumberMask) - 1];
    if (stored.hash == hash && stored.size == key.size() &&
        std::memcmp(stored.bytes, key.data(), key.size()) == 0) {
      return slot;
    }
  }
}

std::optional<size_t> TKeyTable::Find(TKey key) const {
  if (keys_.empty()) return {};
  const uint64_t entry = slots_[FindSlot(key, HashOf(key))];
  if (entry == 0) return {};
  return (entry & kNumberMask) - 1;
}

TKeyTable::TPlace TKeyTable::Insert(TKey key) {
  if (keys_.size() * 2 >= slots_.size()) Grow();
  const uint64_t hash = HashOf(key);
  const size_t slot = FindSlot(key, hash);
  if (slots_[slot] != 0) return {(slots_[slot] & kNumberMask) - 1, false};
  // In steps of 8, since records may be read where they lie.
  std::byte* const bytes = arena_.Allocate((key.size() + 7) & ~size_t{7});
  std::ranges::copy(key, bytes);
  keys_.push_back({bytes, key.size(), hash});
  slots_[slot] = keys_.size() | (hash & ~kNumberMask);
  return {keys_.size() - 1, true};
}

void TKeyTable::Grow() {
  slots_.assign(std::max(slots_.size() * 2, kFirstSlots), 0);
  const size_t mask = slots_.size() - 1;
  for (size_t i = 0; i < keys_.size(); ++i) {
    size_t slot = keys_[i].hash & mask;
    while (slots_[slot] != 0) slot = (slot + 1) & mask;
    slots_[slot] = (i + 1) | (keys_[i].hash & ~kNumberMask);
  }
}

void TKeyTable::Clear() {
  keys_.clear();
  slots_.clear();
  arena_.Clear();
}

}  // namespace krv
