// Settings by command, the way the library reads them from files. Errors are thrown as UserError.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct Setting {
  std::string control;
  std::vector<int> values;
};

// Runs a settings file on a control block. An error names the line at fault.
void LoadSettings(int32_t* controls, const std::string& path);

// Runs the editing window's preferences file, as far as it exists and works.
void LoadPreferences(int32_t* controls);

// Sets one control. Colours are told as red, green, blue. An error about its name suggests the names that exist.
void ApplySetting(int32_t* controls, const Setting& setting);
