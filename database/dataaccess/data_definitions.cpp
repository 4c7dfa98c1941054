#include "data_definitions.h"

#include <algorithm>

#include "code_page.h"
#include "database_error.h"

namespace krv {

std::vector<std::string> SplitNameList(std::string_view names) {
  std::vector<std::string> list;
  while (!names.empty()) {
    const size_t end = std::min(names.find_first_of(";,"), names.size());
    std::string_view name = names.substr(0, end);
    while (name.starts_with(' ')) name.remove_prefix(1);
    while (name.ends_with(' ')) name.remove_suffix(1);
    if (!name.empty()) list.emplace_back(name);
    names.remove_prefix(std::min(end + 1, names.size()));
  }
  return list;
}

std::string JoinNameList(const std::vector<std::string>& names) {
  std::string list;
  for (const std::string& name : names) {
    if (!list.empty()) list += ';';
    list += name;
  }
  return list;
}

template <class Def>
const Def* TDefinitionList<Def>::Find(std::string_view name) const {
  const auto found = std::ranges::find_if(
      *this, [name](const Def& def) { return EqualIgnoringCase(def.Name, name); });
  return found == this->end() ? nullptr : &*found;
}
template class TDefinitionList<TFieldDef>;
template class TDefinitionList<TIndexDef>;

const TIndexDef& FindIndexForFields(const TIndexDefs& indexes, std::string_view fields) {
  const auto wanted = SplitNameList(fields);
  const auto hasAny = [&wanted](const std::string& list) {
    const auto names = SplitNameList(list);
    return std::ranges::any_of(wanted, [&](const std::string& field) {
      return std::ranges::any_of(
          names, [&](const std::string& name) { return EqualIgnoringCase(name, field); });
    });
  };
  const TIndexDef* best = nullptr;
  int leastOdd = 0;
  for (const TIndexDef& index : indexes) {
    const auto names = SplitNameList(index.Fields);
    if (names.size() < wanted.size() ||
        !std::equal(wanted.begin(), wanted.end(), names.begin(), EqualIgnoringCase))
      continue;
    const int odd = 2 * (index.Descending || hasAny(index.DescFields)) +
                    (index.CaseInsensitive || hasAny(index.CaseInsFields));
    if (best && odd >= leastOdd) continue;
    best = &index;
    leastOdd = odd;
  }
  if (best) return *best;
  DatabaseError("No index for fields '" + std::string(fields) + "'");
}

}  // namespace krv
