// Columns that are read further up than where they are made.
#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

#include "query_operator.h"

namespace krv {

// The rows of `source` for expressions that are evaluated once these have been put in order and cut.
// What the expressions read was carried along: `columns` stand side by side in the rows of `carrier`,
// from the one with the number `first` on.
class TCarriedColumns final : public TKRVRowSource {
 public:
  TCarriedColumns(TKRVAO& source, std::vector<TKRVColumn> columns, const TKRVAO& carrier,
                  size_t first)
      : source_(source), columns_(std::move(columns)), carrier_(carrier), first_(first) {}

  // ColumnWithoutRecord when the source has the column, but nobody has carried it.
  bool FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                  TKRVColumn& column) override;
  void ReadLargeObject(const TKRVColumn&, const std::byte*, TKRVVariant&) override {}

 private:
  TKRVAO& source_;
  const std::vector<TKRVColumn> columns_;
  const TKRVAO& carrier_;
  const size_t first_;
};

}  // namespace krv
