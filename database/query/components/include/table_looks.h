// What the threads of a program were last told of the tables of a database. Who knows of none doesn't mean to replace
// one: that has come since, from another program or thread.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace krv {

class TKRVTableLooks {
 public:
  void Note(std::string_view table, bool isThere);       // this thread knows it now
  void NoteAll(const std::vector<std::string>& tables);  // that there are; others aren't
  bool IsMissed(std::string_view table) const;

 private:
  struct Look {
    int thread;
    std::string table;  // empty: all for which there is no other look
    bool isThere;
  };
  const Look* Find(std::string_view table) const;

  std::vector<Look> looks_;
};

}  // namespace krv
