// The record of what the setup itself has put on the machine. A removal deletes that and nothing
// else.
//
// A file of the table belongs to the applications in its list of owners (install_file.h), which is
// stored before the file is touched, so that a removal finds what a killed run has left. A file
// that was there before, and was kept, is used but not owned: it is recorded as found, and stays.
//
// The setup's own program, texts and help are known by their names. The network server's key files
// can have any name, so these are recorded too. Where the setup needs a name that somebody else's
// file has, that file is set aside until the removal.
#pragma once

#include <string>
#include <vector>

namespace dorwin {

// File names in one value of the setup's registry key. Changes are stored by the next commit.
class RecordedNames {
 public:
  explicit RecordedNames(const char* valueName) : valueName_(valueName) {}

  void Add(const std::string& name) const;
  void Remove(const std::string& name) const;
  void Clear() const;
  bool Contains(const std::string& name) const;
  std::vector<std::string> List() const;

 private:
  const char* valueName_;
};

inline constexpr char kFoundFilesValue[] = "FoundFiles";
inline constexpr char kServerFilesValue[] = "ServerFiles";

// Gives a file that isn't the setup's a second name, so that the setup can take the first. Returns
// the new path, or throws CInstallException.
std::string SetAside(const std::string& path);
// Gives all such files of the folder their names again, unless these are taken still.
void GiveBack(const std::string& folder);

// The paths that the setup's files beside those of the table may have, also those of older
// versions. The installed program comes last: it is what a removal is started with.
std::vector<std::string> SupportFiles(const std::string& installFolder);

// Whether the application has a record, an uninstall entry or a file.
bool IsInstalled(const std::string& appId);
// Whether any other application has an uninstall entry or a file.
bool OthersAreInstalled(const std::string& appId);

}  // namespace dorwin
