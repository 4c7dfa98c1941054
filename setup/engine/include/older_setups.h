// The records of older setups. The setup reads them once, but keeps writing them: an older setup
// program may still install an update or remove its package on this machine.
//
// Older setups tell their own files from foreign ones by three records: the digests of support
// files (file_record.h), the names of runtime files that were there before and were kept, and the
// names of key files.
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

// kFoundFiles lists the files of the table whose names belonged to foreign files. kServerFiles
// lists the key files of the network server.
inline constexpr RecordedNames kFoundFiles("FoundFiles"), kServerFiles("ServerFiles");

// Called at the start of an installation or removal. If an older setup was the last to install, or
// none has installed yet, records for each file that is there whether it is the setup's own. The
// table must have its target folders.
void CompleteFileRecords(const std::string& installFolder, std::span<const FileTableEntry> files);

// The help files of older control panels, and the index files that the help viewer has made of
// them.
std::vector<std::string> ControlPanelHelpFiles();

}  // namespace dorwin
