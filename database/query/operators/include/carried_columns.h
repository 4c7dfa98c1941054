// Copies of the input columns from which details (query_operator.h) are computed, carried along in
// a record. So the details can still be computed when the input has moved on.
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

  // Adds a column; for a detail, also the bytes from which it is computed. All are added before the
  // first Write.
  void Add(const TKRVColumn& column);
  size_t Size() const { return size_; }

  // Copies the added columns of the current row.
  void Write(std::byte* to) const;
  // Restores a row from such a copy. Only its added columns are valid, and only until the next
  // call.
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
  std::vector<std::vector<std::byte>> records_;  // filled by Read; empty where nothing is carried
  std::vector<const std::byte*> row_;            // of these
};

}  // namespace krv
