#include "watched_rows.h"

namespace krv {

bool TWatchedRows::FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                              TKRVColumn& column) {
  const bool isFound = Rows.FindColumn(table, name, byHiddenName, column);
  const auto isSame = [&column](const TKRVColumn& known) {
    return known.Record == column.Record && known.FieldNo == column.FieldNo;
  };
  if (isFound && std::ranges::none_of(Columns, isSame)) Columns.push_back(column);
  return isFound;
}

TWatchedScope::TWatchedScope(const TKRVScope& scope) {
  for (TKRVRowSource* rows : scope) {
    Scope.push_back(Watches.emplace_back(std::make_unique<TWatchedRows>(*rows)).get());
  }
}

}  // namespace krv
