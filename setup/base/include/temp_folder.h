// A run's private folder for temporary copies, "~drvXXXX.tmp" in the machine's temporary folder. It
// is locked while the run uses it, so that a later run can tell, and delete, what killed runs left.
#pragma once

#include <string>

#include "file_descriptor.h"

namespace dorwin {

class TempFolder {
 public:
  // Creates the folder, and deletes the folders of killed runs. Throws CBsrFileException.
  void Create();
  // The folder's path; empty while there is none.
  const std::string& Path() const { return path_; }
  // Deletes the folder with its files. Returns the path of a file that can't be deleted, if any.
  std::string Remove();

  static void RemoveAbandoned();

 private:
  std::string path_;
  platform::FileDescriptor lock_;
};

}  // namespace dorwin
