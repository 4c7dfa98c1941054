// A set of small numbers, such as the glyphs or codes that a printer has been sent.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engine_memory.h"

namespace kerjet {

// Grows as needed: callers check numbers from outside before they insert them.
class BitSet {
 public:
  bool Has(size_t number) const {
    return number / 64 < words_.size() && (words_[number / 64] >> number % 64 & 1);
  }

  // True if the number is new.
  bool Insert(size_t number) {
    if (Has(number)) return false;
    if (number / 64 >= words_.size()) words_.resize(number / 64 + 1);
    words_[number / 64] |= uint64_t{1} << number % 64;
    return true;
  }

  void Clear() { words_.clear(); }

 private:
  Vector<uint64_t> words_;
};

}  // namespace kerjet
