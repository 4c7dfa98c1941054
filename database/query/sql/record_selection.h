// Selects the records that an UPDATE or a DELETE changes.
#pragma once

#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "expression.h"
#include "query_parts.h"
#include "record_list.h"
#include "sql_tables.h"

namespace krv {

// All records are found before the first one changes, so that a change can neither bring a record
// back nor hide another.
class TKRVRecordSelection {
 public:
  // An empty condition selects all records. `order` sorts them as the ORDER BY of a SELECT does.
  // `onFound` is called for each, in that order, while it is the current one.
  TKRVRecordSelection(TOpenTable& table, TKRVExpression& condition, std::string_view pseudonym,
                      const std::vector<TKRVSortSpecification>& order = {},
                      const std::function<void()>& onFound = {});

  // Calls `change` with the number of each record, which is then the cursor's current one, and
  // returns how many there were.
  int64_t ForEach(const std::function<void(size_t number)>& change);

 private:
  TOpenTable& table_;
  TRecordList records_;
};

// Deletes all records of the table at once, and returns their number. Returns nothing, and deletes
// none, while somebody is editing a record.
std::optional<int64_t> RemoveAllRecords(TKRVLocalCursor& cursor);

// Runs `work` as one atomic change of the cursor's table, which nobody else changes meanwhile.
// ScanTableLocked when the table stays locked. `work` starts anew when others lock a table that it
// reads, or edit a record that it changes. Before it, `prepare` finds out what is to be changed: if
// possible, others may go on reading the table meanwhile.
void AsOneChange(TKRVSQLTables& tables, TKRVLocalCursor& cursor, const std::function<void()>& work,
                 const std::function<void()>& prepare = {});

}  // namespace krv
