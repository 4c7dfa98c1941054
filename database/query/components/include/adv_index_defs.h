// Indexes as an application describes them, with the attributes that only this engine has.
#pragma once

#include <string>
#include <vector>

#include "data_definitions.h"
#include "index_definitions.h"

namespace krv {

struct TKRVAdvIndexDef : TIndexDef {
  // For each of Fields, separated by ";": the number of leading bytes of its value that a key
  // holds. Without a number it is 20.
  std::string MaxIndexedSizes = {};
  bool Temporary = false;  // made for sorting; no part of the table's structure
  // The columns of an index that was read from a table. They take precedence over the lists of
  // names until these are changed, since the name of a column may contain a separator.
  std::vector<TKRVIndexColumn> Columns = {};
};

using TKRVAdvIndexDefs = std::vector<TKRVAdvIndexDef>;

}  // namespace krv
