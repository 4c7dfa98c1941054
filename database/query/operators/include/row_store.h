// Materialised rows: kept for sorting, or to be read more than once.
#pragma once

#include <vector>

#include "row_arena.h"
#include "row_order.h"

namespace krv {

class TRowStore {
 public:
  explicit TRowStore(bool useFiles) : arena_(useFiles) {}

  // Takes over all rows of the operator, from the first one on.
  void Read(TKRVAO& input);
  // Takes over the operator's current row.
  void Add(const TKRVAO& input);
  void Clear();

  size_t Count() const { return rows_.size(); }
  TRow operator[](size_t number) const { return rows_[number].row; }

  // The same for reading in sequence. Sorted rows are scattered in memory, so the next ones are
  // prefetched.
  TRow Visit(size_t number) const {
    constexpr size_t kAhead = 8, kCacheLine = 64;
    if (number + kAhead < rows_.size()) {
      const auto* next = reinterpret_cast<const char*>(rows_[number + kAhead].row);
      __builtin_prefetch(next);
      __builtin_prefetch(next + kCacheLine);
    }
    return rows_[number].row;
  }

  void Sort(std::span<const TSortColumn> columns) { SortRows(rows_, columns); }
  uint64_t PrefixOf(size_t number) const { return rows_[number].prefix; }  // as sorting left it
  void Truncate(size_t count) {
    if (count < rows_.size()) rows_.resize(count);
  }

 private:
  TRowArena arena_;
  std::vector<TSortedRow> rows_;
};

}  // namespace krv
