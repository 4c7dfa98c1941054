// Notes which tables of a database the threads of a program have found. A program that found no
// table doesn't mean to replace one: such a table was made since, by another program or thread, or
// was there when the look for it failed.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace krv {

class TKRVTableLooks {
 public:
  // Notes what this thread has found. A look that fails has found no table.
  void Note(std::string_view table, bool isThere);
  void NoteAll(const std::vector<std::string>& tables);  // all that there are
  bool IsMissed(std::string_view table) const;

 private:
  struct Look {
    std::string table;  // empty: all for which there is no other look
    bool isThere;
  };
  std::vector<Look>& Own();

  std::unordered_map<int, std::vector<Look>> looks_;  // by thread
};

}  // namespace krv
