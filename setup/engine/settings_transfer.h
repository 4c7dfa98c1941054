// Moves the key's settings from profile files into the registry: first those of an older
// installation in the Windows folder, then the package's.
#pragma once

#include <string>
#include <vector>

#include "setup_options.h"

namespace dorwin {

// A value that differs from the stored one is overwritten with `forceOverwrite`, else kept in a run
// without window, else asked about. `kept` gets the names of the stored values that stay. Throws
// CBsrException at once when the registry can't be written, and after all other values when one is a
// malformed number.
void TransferSettings(const SetupOptions& options, const std::string& packageProfile,
                      std::vector<std::string>& kept);

// What follows "VaRur" and one separator in a section's name; empty for any other section.
std::string ServerNameOf(const std::string& section);

}  // namespace dorwin
