// An in-memory hash index over a table's records, for a correlated subquery that runs once for each
// outer row.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "base_expression.h"
#include "cursor.h"
#include "key_table.h"
#include "row_arena.h"

namespace krv {

// Finds the records that have certain values in some fields by hashing these.
class TKeptTable {
 public:
  // The fields by which such comparisons can be answered; empty: none.
  static std::vector<size_t> ChooseFields(const TKRVLocalCursor& cursor,
                                          std::span<const TKRVFieldComparison> comparisons);

  // Reads all that the cursor shows.
  TKeptTable(TKRVLocalCursor& cursor, std::vector<size_t> fields, bool useFiles);

  // The records for which all comparisons with the chosen fields may be true, in the order in which
  // the cursor showed them. False when they have no comparison for one of these fields: then only
  // the table can tell.
  using TRecords = std::span<const std::byte* const>;
  bool Find(std::span<const TKRVFieldComparison> comparisons, TRecords& records);

 private:
  void AddToKey(const TKRVVariant& value);

  const TKRVFieldDefs& defs_;
  const std::vector<size_t> fields_;
  TRowArena arena_;
  TKeyTable keys_;
  std::vector<std::byte> key_;             // the last one
  std::vector<const std::byte*> records_;  // those of one key together
  std::vector<size_t> starts_;             // by key, and the end
};

}  // namespace krv
