// What a record carries along of the rows that it was made of, so that more can be made of them when
// they have gone by.
//
//   is there  part  is there  part  ...
//
// "is there" is 0 where the row has no record on that side, as for the missing partner of an outer
// join.
#pragma once

#include <cstddef>
#include <vector>

#include "query_operator.h"

namespace krv {

class TCarriedColumns {
 public:
  explicit TCarriedColumns(const TKRVAO& rows) : rows_(rows), row_(rows.Row().size()) {}

  // All are added before the first Write. Of a detail, also what it is made of.
  void Add(const TKRVColumn& column);
  size_t Size() const { return size_; }

  // Those of the current row.
  void Write(std::byte* to) const;
  // The row as it was, but for all other columns. It holds until the next call.
  std::vector<const std::byte*>& Read(const std::byte* from);

 private:
  struct TPart : TRecordPart {
    size_t Record;  // its number in the rows
    bool operator==(const TPart&) const = default;
  };
  void Add(const TPart& part);

  const TKRVAO& rows_;
  std::vector<TPart> parts_;
  size_t size_ = 0;
  std::vector<std::vector<std::byte>> records_;  // that Read fills; empty where nothing is carried
  std::vector<const std::byte*> row_;            // of these
};

}  // namespace krv
