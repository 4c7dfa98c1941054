#include "carried_columns.h"

#include <algorithm>

#include "krv_exception.h"

namespace krv {

bool TCarriedColumns::FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                                 TKRVColumn& column) {
  if (!source_.FindColumn(table, name, byHiddenName, column)) return false;
  const auto carried = std::ranges::find_if(
      columns_, [&](const TKRVColumn& known) { return known.IsSameAs(column); });
  if (carried == columns_.end())
    throw EKRVException(errors::ColumnWithoutRecord, "Dataset and AO not assigned");
  column = carrier_.Fields[first_ + static_cast<size_t>(carried - columns_.begin())].Column;
  return true;
}

}  // namespace krv
