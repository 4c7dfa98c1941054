// Moves the key's settings from profile files into the registry: first those of an older
// installation in the Windows folder, then the package's.
#pragma once

#include <string>
#include <vector>

#include "network_server.h"
#include "setup_options.h"

namespace dorwin {

// The names of settings whose value in a profile file isn't taken over.
struct SettingsLeft {
  std::vector<std::string> kept;  // another value is stored, and stays
  std::vector<std::string>
      unknown;  // in no section that goes into the registry, or not for the setup
  std::vector<std::string> malformed;  // no number, each with what is wrong
};

// A value that differs from the stored one is overwritten with `forceOverwrite`, else kept in a run
// without window, else asked about. Throws CBsrException at once when the registry can't be written,
// and after all other values when one is a malformed number. Where the package names one of its key
// files, the installed copy is meant.
void TransferSettings(const SetupOptions& options, const std::string& packageProfile,
                      const KeyFiles& keyFiles, SettingsLeft& left);

// Keeps the settings file of an older runtime out of the way of the next run, under another name. It stays
// that runtime's, and RestoreKeyProfile gives it its name back. Throws CBsrException.
void RetireKeyProfile();
void RestoreKeyProfile();

// What follows "VaRur" and one separator in a section's name; empty for any other section.
std::string ServerNameOf(const std::string& section);

}  // namespace dorwin
