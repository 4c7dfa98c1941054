// A hash table of byte strings, for GROUP BY, DISTINCT and sets of values.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <vector>

#include "row_arena.h"

namespace krv {

// Hashes eight bytes at a time. Every bit of the key affects all bits of the hash.
inline uint64_t HashKey(std::span<const std::byte> key) {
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

// Keys are numbered from 0 in the order of their insertion.
class TKeyTable {
 public:
  using TKey = std::span<const std::byte>;

  explicit TKeyTable(bool useFiles = true) : arena_(useFiles) {}

  struct TPlace {
    size_t number;
    bool isNew;
  };
  TPlace Insert(TKey key);
  std::optional<size_t> Find(TKey key) const;
  bool Contains(TKey key) const { return Find(key).has_value(); }

  TKey operator[](size_t number) const { return BytesOf(keys_[number]); }
  size_t Count() const { return keys_.size(); }
  void Clear();

 private:
  // Precedes the bytes of a key.
  struct THeader {
    uint32_t size, number;
  };
  static TKey BytesOf(const std::byte* stored) {
    return {stored + sizeof(THeader), reinterpret_cast<const THeader*>(stored)->size};
  }

  // The slot of the key, or the empty slot where it belongs.
  size_t FindSlot(TKey key, uint64_t hash) const;
  void Grow();

  TRowArena arena_;
  std::vector<const std::byte*> keys_;
  // Open addressing, at most half full. A slot holds a key's 48-bit address below 16 bits of its
  // hash, or 0 when empty, so that most searches touch two cache lines.
  std::vector<uint64_t> slots_;
};

}  // namespace krv
