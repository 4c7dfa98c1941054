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
      unknown;  // in a section that isn't transferred, or kept by the setup itself
  std::vector<std::string> malformed;  // no number, each with what is wrong
};

// A value that differs from the stored one is overwritten with `forceOverwrite`, else kept in a run
// without window, else asked about. Throws CBsrException at once when the registry can't be written,
// and after all other values when one is a malformed number. Where the package names one of its key
// files, the installed copy is meant.
void TransferSettings(const SetupOptions& options, const std::string& packageProfile,
                      const KeyFiles& keyFiles, SettingsLeft& left);

// Renames the settings file of an older runtime, so that the next run doesn't transfer it again.
// The file still belongs to that runtime: RestoreKeyProfile gives it its name back. Throws
// CBsrException.
void RetireKeyProfile();
void RestoreKeyProfile();

// The name of the server in a section's name: the part after "VaRur" and one separator. Empty for
// any other section.
std::string ServerNameOf(const std::string& section);

}  // namespace dorwin
