// A table that nobody sees until it is complete. Then it gets its name in one step, also that of one
// whose place it takes.
#pragma once

#include <string>
#include <string_view>

#include "cursor.h"
#include "table_structure.h"

namespace krv {

class TUnfinishedTable {
 public:
  // Makes it, empty, with the errors of CreateTable.
  TUnfinishedTable(TKRVLocalSession& session, std::string_view name,
                   const TKRVTableStructure& structure);
  // Deletes it, or the table whose place it took. Where the disk refuses that, the next one who builds a
  // table does it.
  ~TUnfinishedTable();
  TUnfinishedTable(const TUnfinishedTable&) = delete;

  TKRVLocalCursor& Cursor() { return cursor_; }

  // That it was made for. False when a table has it that may not be replaced, or has come since.
  [[nodiscard]] bool TakeName(bool replaces);
  void TakePlaceOf(TKRVLocalCursor& old) { isDone_ = !old.ExchangeNames(cursor_); }

 private:
  bool IsGone() const { return !cursor_.Session->TableExists(cursor_.TableName); }
  bool Create(const TKRVTableStructure& structure);

  TKRVLocalCursor cursor_;
  const std::string name_;
  bool isDone_ = false;
};

}  // namespace krv
