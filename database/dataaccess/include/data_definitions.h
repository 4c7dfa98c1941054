// The columns and indexes of a data set, as an application describes and reads them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "sql_types.h"

namespace krv {

struct TFieldDef {
  std::string Name = {};
  TFieldType DataType = ftUnknown;
  int32_t Size = 0;  // characters of text, bytes of ftBytes and ftVarBytes; else 0
  bool Required = false;
};

// Names are separated by `;` or `,`; blanks around them don't count.
std::vector<std::string> SplitNameList(std::string_view names);
std::string JoinNameList(const std::vector<std::string>& names);

struct TIndexDef {
  std::string Name = {};
  std::string Fields = {};  // lists of names
  std::string DescFields = {}, CaseInsFields = {};
  bool Primary = false, Unique = false;
  bool Descending = false, CaseInsensitive = false;  // all its fields
};

// Definitions in order, found by name in any case.
template <class Def>
class TDefinitionList : public std::vector<Def> {
 public:
  using std::vector<Def>::vector;

  const Def* Find(std::string_view name) const;
  Def* Find(std::string_view name) {
    return const_cast<Def*>(static_cast<const TDefinitionList*>(this)->Find(name));
  }
};

using TFieldDefs = TDefinitionList<TFieldDef>;
using TIndexDefs = TDefinitionList<TIndexDef>;

// The first index whose first fields are these; one in which any of them is descending, or ignores case,
// only where no other is there. EDatabaseError when there is none.
const TIndexDef& FindIndexForFields(const TIndexDefs& indexes, std::string_view fields);

}  // namespace krv
