/*
 * Passes searches for columns on to other row sources and notes, without repeats, what was found.
 */
#include "watched_rows.h"

namespace krv {

bool TWatchedRows::FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                              TKRVColumn& column) {
  if (!Rows.FindColumn(table, name, byHiddenName, column)) return false;
  const auto isSame = [&column](const TKRVColumn& known) { return known.IsSameAs(column); };
  if (std::ranges::none_of(Columns, isSame)) Columns.push_back(column);
  // One column may be found under several names, so these are listed apart.
  TKRVColumnName found{std::string(table), std::string(name), byHiddenName};
  if (std::ranges::find(Names, found) == Names.end()) Names.push_back(std::move(found));
  return true;
}

TWatchedScope::TWatchedScope(const TKRVScope& scope) {
  for (TKRVRowSource* rows : scope) {
    // Watches owns the wrappers; Scope points to them in the given order.
    Scope.push_back(Watches.emplace_back(std::make_unique<TWatchedRows>(*rows)).get());
  }
}

}  // namespace krv
