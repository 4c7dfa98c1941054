// A cache of a correlated subquery's results, by the outer values that it reads: many orders, say,
// have the same customer.
#pragma once

#include <cstddef>
#include <vector>

#include "key_table.h"
#include "row_source.h"

namespace krv {

class TKnownResults {
 public:
  // Sets all columns of the enclosing queries that the subquery reads. Empties the cache.
  void SetColumns(std::vector<TKRVColumn> columns);

  // The result for the current values of the columns, or null. It is valid until the next call.
  const TKRVVariant* Find();
  // Stores the result for the values that Find has just looked for.
  void Add(const TKRVVariant& result);

 private:
  bool MakeKey();

  std::vector<TKRVColumn> columns_;
  bool isUseful_ = false;
  size_t hits_ = 0, misses_ = 0;
  TKeyTable keys_;
  std::vector<std::byte> key_;  // the last one that was made
  bool hasKey_ = false;
  TKRVVariant value_;
  std::vector<TKRVVariant> results_;  // by key
  static constexpr size_t kRoomForLong = 16 << 20;
  size_t roomForLong_ = kRoomForLong;  // bytes left for results that are long memos or pictures
};

}  // namespace krv
