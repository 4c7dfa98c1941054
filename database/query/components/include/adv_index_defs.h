// Indexes as an application describes them, with what only this engine can make of them.
#pragma once

#include <string>
#include <vector>

#include "data_definitions.h"

namespace krv {

struct TKRVAdvIndexDef : TIndexDef {
  // For each of Fields, separated by ";": how many leading bytes of its value a key holds. 20 where
  // there is no number.
  std::string MaxIndexedSizes = {};
  bool Temporary = false;  // made for sorting; no part of the table's structure
};

using TKRVAdvIndexDefs = std::vector<TKRVAdvIndexDef>;

}  // namespace krv
