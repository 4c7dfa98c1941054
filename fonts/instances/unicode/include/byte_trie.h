// A table over keys of one and two bytes, with a default for everything not stored.
//
// The value of a one-byte key also answers for the two-byte keys that begin with it. A look-up is
// two array reads; a row of 256 values exists only for first bytes that have two-byte keys.
#pragma once

#include <array>
#include <cstdint>

#include "code.h"
#include "engine_memory.h"

namespace kerjet {

template <typename Value>
class ByteTrie {
 public:
  explicit ByteTrie(Value absent = Value()) : absent_(absent) { byFirstByte_.fill(absent); }

  Value Find(Code key) const {
    return key.IsTwoBytes() ? Find16(key.Value()) : byFirstByte_[key.First()];
  }
  Value Find16(uint16_t key) const {
    const unsigned row = rowNumbers_[key >> 8];
    return row ? rows_[(row - 1) * kRowSize + (key & 0xFF)] : byFirstByte_[key >> 8];
  }

  // Replaces the key's value. A one-byte key also replaces all the two-byte keys below it.
  void Set(Code key, Value value) {
    if (key.IsTwoBytes()) return Set16(key.Value(), value);
    rowNumbers_[key.First()] = 0;
    byFirstByte_[key.First()] = value;
  }
  void Set16(uint16_t key, Value value) {
    uint16_t& row = rowNumbers_[key >> 8];
    if (!row) {
      rows_.insert(rows_.end(), kRowSize, byFirstByte_[key >> 8]);
      row = static_cast<uint16_t>(rows_.size() / kRowSize);
    }
    rows_[(row - 1) * kRowSize + (key & 0xFF)] = value;
  }

  // Stores the value unless the key, its first byte or a longer key below it has one.
  void SetIfAbsent(Code key, Value value) {
    const bool hasLongerKeys = !key.IsTwoBytes() && rowNumbers_[key.First()];
    if (!hasLongerKeys && Find(key) == absent_) Set(key, value);
  }

 private:
  static constexpr size_t kRowSize = 256;

  Value absent_;
  std::array<Value, kRowSize> byFirstByte_;
  std::array<uint16_t, kRowSize> rowNumbers_ = {};  // counted from 1; 0 is no row
  Vector<Value> rows_;
};

}  // namespace kerjet
