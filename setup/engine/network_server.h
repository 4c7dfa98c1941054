// The network server's key files and its service. Failures are CBsrException.
#pragma once

#include <string>
#include <vector>

namespace dorwin {

// The names of the files that the server serves.
struct ServerFileNames {
  std::vector<std::string> servers, hlm;
  bool Empty() const { return servers.empty() && hlm.empty(); }
};

// From the package's profile file, which may be missing.
ServerFileNames CollectServerFiles(const std::string& packageProfile);
// Points the settings of an older installation at the installed copies in `serverFolder`.
void RewriteServerFiles(const ServerFileNames& names, const std::string& serverFolder);

// An installed service is replaced; the new one isn't started.
void InstallService(const std::string& serverProgram);
// Never fails: a service that can't be stopped ends with the machine's next start.
void RemoveService(const std::string& serverProgram);

}  // namespace dorwin
