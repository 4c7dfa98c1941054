// The command line of kvxhost.
#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "kvx32.h"
#include "settings.h"

extern const char* const kUsage;

struct Options {
  std::array<std::string, KEL_HOLDOUT_MATTE + 1> inputs;  // by slot; the foreground's stays empty
  std::string settings;
  std::optional<std::array<int, 3>> backing;
  std::vector<Setting> single;
  bool edit = false;
  std::filesystem::path folder;
  std::vector<std::string> frames;
};

// Throws UserError.
Options ParseOptions(int count, char** words);
