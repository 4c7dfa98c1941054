#include "column_names.h"

#include "code_page.h"

namespace krv {

std::string TColumnNames::Take(const std::string& wanted) {
  const auto [place, isFree] = taken_.emplace(UpperCaseName(wanted), 1);
  if (isFree) return wanted;
  int& number = place->second;  // stays where it is when others come
  for (;;) {
    std::string name = wanted + '_' + std::to_string(number++);
    if (taken_.emplace(UpperCaseName(name), 1).second) return name;
  }
}

}  // namespace krv
