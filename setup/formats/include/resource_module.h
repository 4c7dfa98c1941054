// Writes a PE library that holds nothing but resources, as a language module does.
#pragma once

#include <map>
#include <string>

#include "pe_resources.h"

namespace dorwin {

struct ResourceModule {
  uint32_t versionHigh = 0, versionLow = 0;         // as in VersionResource
  std::map<std::string, std::string> versionTexts;  // by name; written under kEnglishVersionBlock
  std::map<int, std::string> strings;
  std::map<int, DialogTexts> dialogs;  // only their texts: the program places the controls

  // The bytes of the file.
  std::string Write() const;
};

}  // namespace dorwin
