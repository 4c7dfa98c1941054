// Indexes as an application describes them, with what only this engine can make of them.
#pragma once

#include <string>
#include <vector>

#include "data_definitions.h"
#include "index_definitions.h"

namespace krv {

struct TKRVAdvIndexDef : TIndexDef {
  // For each of Fields, separated by ";": how many leading bytes of its value a key holds. 20 where
  // there is no number.
  std::string MaxIndexedSizes = {};
  bool Temporary = false;  // made for sorting; no part of the table's structure
  // Of an index that was read from a table, what the lists of names say. It counts until they are changed: names of
  // columns may hold separators.
  std::vector<TKRVIndexColumn> Columns = {};
};

using TKRVAdvIndexDefs = std::vector<TKRVAdvIndexDef>;

}  // namespace krv
