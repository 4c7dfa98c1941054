#include "table_looks.h"

#include <algorithm>

#include "code_page.h"
#include "thread_number.h"

namespace krv {

void TKRVTableLooks::Note(std::string_view table, bool isThere) {
  std::erase_if(looks_, [=](const Look& look) {
    return look.thread == ThisThread() ? EqualIgnoringCase(look.table, table)
                                       : !IsThreadAlive(look.thread);
  });
  looks_.push_back({ThisThread(), std::string(table), isThere});
}

void TKRVTableLooks::NoteAll(const std::vector<std::string>& tables) {
  std::erase_if(looks_, [](const Look& look) { return look.thread == ThisThread(); });
  for (const std::string& table : tables) looks_.push_back({ThisThread(), table, true});
  Note("", false);
}

const TKRVTableLooks::Look* TKRVTableLooks::Find(std::string_view table) const {
  const auto found = std::ranges::find_if(looks_, [=](const Look& look) {
    return look.thread == ThisThread() && EqualIgnoringCase(look.table, table);
  });
  return found == looks_.end() ? nullptr : &*found;
}

bool TKRVTableLooks::IsMissed(std::string_view table) const {
  const Look* look = Find(table);
  if (!look) look = Find("");
  return look && !look->isThere;
}

}  // namespace krv
