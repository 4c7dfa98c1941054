// The records of older setups: read once, and written on, since their programs may install an update
// or remove their package on this machine later.
//
// They know whose a file is from three places: the digests of support files (file_record.h), the
// names of runtime files that were there before and were kept, and the names of key files.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "file_table.h"

namespace dorwin {

// File names in one value of the setup's registry key. Changes are stored by the next commit.
class RecordedNames {
 public:
  explicit constexpr RecordedNames(const char* valueName) : valueName_(valueName) {}

  void Add(const std::string& name) const;
  void Remove(const std::string& name) const;
  bool Contains(const std::string& name) const;
  std::vector<std::string> List() const;

 private:
  const char* valueName_;
};

// Files of the table whose names belonged to somebody else's, and key files of the network server.
inline constexpr RecordedNames kFoundFiles("FoundFiles"), kServerFiles("ServerFiles");

// For the start of an installation or removal: records whose files there are, where an older setup
// was the last to install or none has been yet. The table has its target folders.
void CompleteFileRecords(const std::string& installFolder, std::span<const FileTableEntry> files);

// The help of older control panels, and what its viewer made of it.
std::vector<std::string> ControlPanelHelpFiles();

}  // namespace dorwin
