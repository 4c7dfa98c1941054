// Tells whether a subquery or a derived table is correlated, and by which columns.
#pragma once

#include <algorithm>
#include <memory>
#include <string_view>
#include <vector>

#include "row_source.h"

namespace krv {

// The rows of an enclosing query, which remember the columns that are bound to them.
struct TWatchedRows final : TKRVRowSource {
  explicit TWatchedRows(TKRVRowSource& rows) : Rows(rows) { AreChanged = rows.AreChanged; }

  bool FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                  TKRVColumn& column) override;
  void ReadLargeObject(const TKRVColumn& column, const std::byte* field,
                       TKRVVariant& value) override {
    Rows.ReadLargeObject(column, field, value);
  }
  bool IsRead() const { return !Columns.empty(); }

  TKRVRowSource& Rows;
  std::vector<TKRVColumn> Columns;
  std::vector<TKRVColumnName> Names;  // by which these were found
};

// All rows of a scope, watched. It must outlive everything that is bound to `Scope`.
struct TWatchedScope {
  explicit TWatchedScope(const TKRVScope& scope = {});
  bool IsRead() const { return std::ranges::any_of(Watches, &TWatchedRows::IsRead); }

  std::vector<std::unique_ptr<TWatchedRows>> Watches;
  TKRVScope Scope;
};

}  // namespace krv
