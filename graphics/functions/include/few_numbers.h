// An array of numbers whose length is set once. Up to kWithin of them lie in the object itself, so
// that small functions take one block of memory.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <span>

#include "olm_memory.h"

namespace olm {

template <size_t kWithin>
class FewNumbers {
 public:
  // A copy of `count` values; without them, `pattern` repeated.
  FewNumbers(const float* values, size_t count, std::initializer_list<float> pattern = {})
      : count_(count) {
    if (count > kWithin) numbers_ = static_cast<float*>(Allocate(count * sizeof(float)));
    for (size_t i = 0; i < count; ++i)
      numbers_[i] = values ? values[i] : pattern.begin()[i % pattern.size()];
  }
  FewNumbers(const FewNumbers&) = delete;
  FewNumbers& operator=(const FewNumbers&) = delete;
  ~FewNumbers() {
    if (numbers_ != within_) Free(numbers_);
  }

  float operator[](size_t i) const { return numbers_[i]; }
  operator std::span<const float>() const { return {numbers_, count_}; }
  bool operator==(const FewNumbers& other) const {
    return std::equal(numbers_, numbers_ + count_, other.numbers_, other.numbers_ + other.count_);
  }

 private:
  size_t count_;
  float within_[kWithin];
  float* numbers_ = within_;
};

}  // namespace olm
