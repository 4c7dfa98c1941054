// Groups and shortcuts in the start menu. An object stands on one folder, at first on the menu's
// "Programs". Nothing throws. A name with a separator or a control character is refused, because
// names come from language modules.
#pragma once

#include <string>

#include "system_error_code.h"

namespace dorwin {

class CBsrProgramFolder {
 public:
  CBsrProgramFolder() { ResetFolder(); }

  // Back to "Programs", or to the Windows folder on a machine that names none.
  void ResetFolder();
  // Both move there. Creating fails for a folder that exists, entering for one that doesn't.
  bool CreateSubfolder(const std::string& name);
  bool EnterSubfolder(const std::string& name);

  bool CreateShortcut(const std::string& name, const std::string& workingFolder,
                      const std::string& target);
  SystemError GetLastResult() const { return lastResult_; }
  bool DeleteShortcut(const std::string& name);

  // Deletes a subfolder's tree, but for hidden files and the folders that hold other folders.
  // Without a name it deletes the group that the object stands on, and never "Programs" itself.
  void RemoveFolder(const std::string& name = {});

 private:
  std::string programs_;
  std::string folder_;
  SystemError lastResult_ = SystemError::None;
};

}  // namespace dorwin
