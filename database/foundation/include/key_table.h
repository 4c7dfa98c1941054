// A hash table of byte strings: groups, sets of rows and sets of values find what they met before.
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
  // The addresses of keys, which have 48 bits, below 16 bits of their hashes. 0: empty. Half of
  // them always are. So most searches touch two places in memory.
  std::vector<uint64_t> slots_;
};

}  // namespace krv
