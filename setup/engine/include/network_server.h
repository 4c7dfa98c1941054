// The network server's key files and its service. Failures are CBsrException.
#pragma once

#include <string>
#include <vector>

namespace dorwin {

// The key files that a package brings for the server.
struct KeyFiles {
  std::string folder;              // of the installed copies
  std::vector<std::string> paths;  // as the package names them; no two end with one name
  // The path of the installed copy if `path` ends with the name of a key file, else `path` itself.
  std::string InstalledPath(const std::string& path) const;
};

// Lists the key files that the package's profile file names. The profile file may be missing.
std::vector<std::string> CollectServerFiles(const std::string& packageProfile);
// Points the settings of an older installation at the installed copies.
void RewriteServerFiles(const KeyFiles& files);

// The settings that list the HLM files are "File1", "File2" and so on.
std::string HlmKey(size_t number);

// Installs the server as a service, replacing an older one. The new service runs or pauses if the
// old one did; else it starts with the machine.
void InstallService(const std::string& serverProgram);
bool HasServerService();
// Whether the service still leads to a former folder of the server program.
bool IsServiceLeftBehind(const std::string& serverProgram);
// Stops and removes the service. Never fails: a service that can't be stopped ends with the
// machine's next start.
void RemoveService(const std::string& serverProgram);

}  // namespace dorwin
