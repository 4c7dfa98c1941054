// What the threads of a program were last told of the tables of a database. A program that knows of no table doesn't
// mean to replace one: that has come since, from another program or thread, or was there when looking for it failed.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace krv {

class TKRVTableLooks {
 public:
  // This thread knows it now. A look that fails has found none.
  void Note(std::string_view table, bool isThere);
  void NoteAll(const std::vector<std::string>& tables);  // that there are; others aren't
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
