// A hash table of byte strings, for GROUP BY, DISTINCT and sets of values.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "row_arena.h"

namespace krv {

// Keys have numbers, counted from 0 in the order in which they came.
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
  // In front of a key's bytes.
  struct THeader {
    uint32_t size, number;
  };
  static TKey BytesOf(const std::byte* stored) {
    return {stored + sizeof(THeader), reinterpret_cast<const THeader*>(stored)->size};
  }

  // The place of the key, or the empty one where it belongs.
  size_t FindSlot(TKey key, uint64_t hash) const;
  void Grow();

  TRowArena arena_;
  std::vector<const std::byte*> keys_;
  // Open addressing, at most half full. A slot holds a key's 48-bit address below 16 bits of its
  // hash, or 0 when empty, so that most searches touch two cache lines.
  std::vector<uint64_t> slots_;
};

}  // namespace krv
