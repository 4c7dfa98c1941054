// The record of what the setup itself has put on the machine. A removal deletes that and nothing
// else.
//
// A file of the table belongs to the applications in its list of owners (install_file.h), which is
// stored before the file is touched, so that a removal finds what a killed run has left. A file
// that was there before, and was kept, is used but not owned: it is recorded as found, and stays.
//
// The setup's own program, texts and help and the network server's key files are support files. What
// the setup put into each is recorded, so a file that the user has made or changed under such a name
// is the user's at any time. Where the setup needs the name, that file is set aside until the
// removal.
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
  bool Contains(const std::string& name) const;
  std::vector<std::string> List() const;

 private:
  const char* valueName_;
};

inline constexpr char kFoundFilesValue[] = "FoundFiles";
inline constexpr char kServerFilesValue[] = "ServerFiles";

// For the start of an installation or removal: one by a version that kept no record of its support
// files is taken to own those there are, except for what it found.
void AdoptOlderSupportFiles(const std::string& installFolder);
// Whether the setup has put this file there, as it is.
bool IsOwnSupportFile(const std::string& path);
// The same, and records that a copy of the source will be there. To be stored before that replaces the
// file: until then both are the setup's.
bool ClaimSupportFile(const std::string& path, const std::string& source);
void ForgetSupportFile(const std::string& path);
void ForgetSupportFiles();

// Gives a file that isn't the setup's a second name, so that the setup can take the first. Returns
// the new path, or throws CInstallException.
std::string SetAside(const std::string& path);
bool IsSetAside(const std::string& path);
// The first names of all such files in the installation's folders but for those of the table.
std::vector<std::string> FilesSetAside(const std::string& installFolder);
// Gives a file its first name again, unless that is taken still. One whose holder goes at the next start
// gets it then.
void GiveBack(const std::string& path);

// The paths that the setup's files beside those of the table may have, also those of older
// versions, but not its log. The installed program comes last: it is what a removal is started with.
std::vector<std::string> SupportFiles(const std::string& installFolder);

// Of the folder and those above it the ones that don't exist, the deepest first. None for a folder
// that isn't on C:.
std::vector<std::string> MissingFolders(const std::string& folder);
// Records the missing folders above this one, which an installation is about to make, except for the
// system's own folder of programs. Stored by the next commit.
void RecordFoldersAbove(const std::string& folder);
// The deepest first.
std::vector<std::string> RecordedFolders();

// Whether the application has a record, an uninstall entry or a file.
bool IsInstalled(const std::string& appId);
// Whether any other application has an uninstall entry or a file.
bool OthersAreInstalled(const std::string& appId);

}  // namespace dorwin
