// Names for the columns of a result, all different.
#pragma once

#include <string>
#include <unordered_map>

namespace krv {

class TColumnNames {
 public:
  // The name that a column wants or, when another has it (in whatever case), with "_1", "_2" …
  // behind it.
  std::string Take(const std::string& wanted);

 private:
  std::unordered_map<std::string, int> taken_;  // in capitals, with the next number for each
};

}  // namespace krv
