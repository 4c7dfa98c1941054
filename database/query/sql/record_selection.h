// Selects the records that an UPDATE or a DELETE changes.
#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "expression.h"
#include "record_list.h"
#include "sql_tables.h"

namespace krv {

// They are all found before the first one changes, so that a change never meets a record again or
// hides another.
class TKRVRecordSelection {
 public:
  // Without a condition: all records. `onFound` is called for each while it is the current one.
  TKRVRecordSelection(TOpenTable& table, TKRVExpression& condition, std::string_view pseudonym,
                      const std::function<void()>& onFound = {});

  // Calls `change` with the number of each record, which is then the cursor's current one, and
  // returns how many there were.
  int64_t ForEach(const std::function<void(size_t number)>& change);

 private:
  TOpenTable& table_;
  TRecordList records_;
};

// All records of the table, at once. Returns how many there were; nothing, and all stay, while somebody
// is editing one.
std::optional<int64_t> RemoveAllRecords(TKRVLocalCursor& cursor);

// Runs `work` as one change of the cursor's table: all of it is kept or nothing, and nobody else
// changes the table meanwhile. ScanTableLocked when the table stays locked. `work` starts anew when
// others keep it from a table that it reads, or edit a record that it changes. Before it, `prepare` finds out what
// is to be changed: meanwhile others may go on reading the table, where that is possible.
void AsOneChange(TKRVSQLTables& tables, TKRVLocalCursor& cursor, const std::function<void()>& work,
                 const std::function<void()>& prepare = {});

}  // namespace krv
