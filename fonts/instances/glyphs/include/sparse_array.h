// An array by glyph id that takes memory only for the pages of it that are used.
#pragma once

#include <array>
#include <cstddef>
#include <memory>

#include "engine_memory.h"

namespace kerjet {

// T() is the entry that was never set.
template <typename T>
class SparseArray {
 public:
  T Find(size_t index) const {
    const size_t page = index / kPageSize;
    return page < pages_.size() && pages_[page] ? pages_[page]->entries[index % kPageSize] : T();
  }

  T& operator[](size_t index) {
    const size_t page = index / kPageSize;
    if (page >= pages_.size()) pages_.resize(page + 1);
    if (!pages_[page]) pages_[page] = std::make_unique<Page>();
    return pages_[page]->entries[index % kPageSize];
  }

 private:
  static constexpr size_t kPageSize = 64;
  struct Page : Allocated {
    std::array<T, kPageSize> entries{};
  };

  Vector<std::unique_ptr<Page>> pages_;
};

}  // namespace kerjet
