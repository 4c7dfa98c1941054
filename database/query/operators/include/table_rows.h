// The records of a table as rows for expressions.
#pragma once

#include <string>
#include <string_view>

#include "row_source.h"

namespace krv {

class TKRVLocalCursor;
struct TKRVFieldDef;

// Describes a field of a table as the column of a row.
TKRVColumn DescribeColumn(const TKRVFieldDef& field, size_t fieldNo);

// Columns are found by their names in the table, and by those under which the cursor shows them. Where a
// name is one of each, it is that of the table, or with `shownFirst` the shown one unless it is qualified.
class TKRVTableRows final : public TKRVScanRows {
 public:
  TKRVTableRows(TKRVLocalCursor& cursor, std::string_view alias, bool shownFirst = false)
      : cursor_(cursor), alias_(alias), shownFirst_(shownFirst) {}
  TKRVTableRows(const TKRVTableRows&) = delete;  // columns point into it

  TKRVLocalCursor& Cursor() const { return cursor_; }

  using TKRVRowSource::FindColumn;
  bool FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                  TKRVColumn& column) override;
  void ReadLargeObject(const TKRVColumn& column, const std::byte* field,
                       TKRVVariant& value) override;

 private:
  TKRVLocalCursor& cursor_;
  const std::string alias_;
  const bool shownFirst_;
};

}  // namespace krv
