// The network server's key files and its service. Failures are CBsrException.
#pragma once

#include <string>
#include <vector>

namespace dorwin {

// The key files that a package brings for the server.
struct KeyFiles {
  std::string folder;              // of the installed copies
  std::vector<std::string> paths;  // as the package names them; no two end with one name
  // That of the installed copy if `path` ends with the name of one, else `path`.
  std::string InstalledPath(const std::string& path) const;
};

// From the package's profile file, which may be missing.
std::vector<std::string> CollectServerFiles(const std::string& packageProfile);
// Points the settings of an older installation at the installed copies.
void RewriteServerFiles(const KeyFiles& files);

// The settings that list the HLM files are "File1", "File2" and so on.
std::string HlmKey(size_t number);

// An installed service is replaced. The new one runs or pauses if the old one did; else it starts with
// the machine.
void InstallService(const std::string& serverProgram);
bool HasServerService();
// Whether the service still names a folder that this program has left.
bool IsServiceLeftBehind(const std::string& serverProgram);
// Never fails: a service that can't be stopped ends with the machine's next start.
void RemoveService(const std::string& serverProgram);

}  // namespace dorwin
