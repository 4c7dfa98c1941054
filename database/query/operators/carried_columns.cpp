/*
 * Packs the chosen parts of a row into one flat run of bytes and rebuilds a partial row from it.
 * Write and Read walk the same list of parts in the same order, so the list must not change
 * between them.
 */
#include "carried_columns.h"

#include <algorithm>
#include <cstring>

namespace krv {

void TCarriedColumns::Add(const TPart& part) {
  // Several details may be made of the same bytes, which are carried once.
  if (std::ranges::find(parts_, part) != parts_.end()) return;
  parts_.push_back(part);
  size_ += 1 + part.Size;
}

void TCarriedColumns::Add(const TKRVColumn& column) {
  // A column points at its record's slot in the row, so the distance from the first slot is the
  // record's number.
  const auto record = static_cast<size_t>(column.Record - rows_.Row().data());
  records_.resize(row_.size());
  records_[record].resize(rows_.RecordSizes()[record]);
  if (column.IsDetail()) Add({*column.MadeOf, record});
  Add({{column.FieldNo / 8, 1}, record});  // with its bit of the null bitmap
  Add({{column.Offset, column.Size}, record});
}

void TCarriedColumns::Write(std::byte* to) const {
  for (const TPart& part : parts_) {
    const std::byte* const record = rows_.Row()[part.Record];
    *to++ = std::byte{record != nullptr};
    if (record) std::memcpy(to, record + part.Offset, part.Size);
    // The space is skipped for a missing record too, which keeps all later parts at fixed places.
    to += part.Size;
  }
}

std::vector<const std::byte*>& TCarriedColumns::Read(const std::byte* from) {
  for (const TPart& part : parts_) {
    std::vector<std::byte>& record = records_[part.Record];
    const bool isThere = *from++ != std::byte{0};
    row_[part.Record] = isThere ? record.data() : nullptr;
    if (isThere) std::memcpy(record.data() + part.Offset, from, part.Size);
    from += part.Size;
  }
  return row_;
}

}  // namespace krv
