// A table that is hidden until it is complete. Then it gets its name in one step, even if it
// replaces a table of that name.
#pragma once

#include <string>
#include <string_view>

#include "cursor.h"
#include "table_structure.h"

namespace krv {

class TUnfinishedTable {
 public:
  // Creates the table, empty and hidden, with the errors of CreateTable.
  TUnfinishedTable(TKRVLocalSession& session, std::string_view name,
                   const TKRVTableStructure& structure);
  // Deletes the unfinished table, or the one that it has replaced. If the disk refuses that, the
  // next program that builds a table does it.
  ~TUnfinishedTable();
  TUnfinishedTable(const TUnfinishedTable&) = delete;

  TKRVLocalCursor& Cursor() { return cursor_; }

  // Gives the table the name that it was made for. False when another table has that name and
  // `replaces` is false.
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
