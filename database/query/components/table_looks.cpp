#include "table_looks.h"

#include <algorithm>

#include "code_page.h"
#include "thread_number.h"

namespace krv {

// Returns the notes of this thread. When a thread comes anew, the notes of ended threads are
// removed.
std::vector<TKRVTableLooks::Look>& TKRVTableLooks::Own() {
  const auto [own, isNew] = looks_.try_emplace(ThisThread());
  if (isNew) std::erase_if(looks_, [](const auto& thread) { return !IsThreadAlive(thread.first); });
  return own->second;
}

void TKRVTableLooks::Note(std::string_view table, bool isThere) {
  for (Look& look : Own())
    if (EqualIgnoringCase(look.table, table)) return void(look.isThere = isThere);
  Own().push_back({std::string(table), isThere});
}

void TKRVTableLooks::NoteAll(const std::vector<std::string>& tables) {
  std::vector<Look>& own = Own();
  own.clear();
  for (const std::string& table : tables) own.push_back({table, true});
  own.push_back({"", false});
}

bool TKRVTableLooks::IsMissed(std::string_view table) const {
  const auto own = looks_.find(ThisThread());
  if (own == looks_.end()) return false;
  bool isOtherMissed = false;
  for (const Look& look : own->second) {
    if (EqualIgnoringCase(look.table, table)) return !look.isThere;
    if (look.table.empty()) isOtherMissed = !look.isThere;
  }
  return isOtherMissed;
}

}  // namespace krv
