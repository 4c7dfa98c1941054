// Groups and shortcuts in the start menu. An object stands on one folder, at first on the menu's
// "Programs". Nothing throws. A name with a separator or a control character is refused, because
// names come from language modules.
#pragma once

#include <functional>
#include <string>
#include <vector>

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

  // Replaces a shortcut of this name that leads nowhere. Beside any other file of the name, the new
  // shortcut gets a number. `record` is told the file's path and text before it is there; where that fails,
  // there will be none.
  using Record = std::function<SystemError(const std::string& path, const std::string& text)>;
  bool CreateShortcut(const std::string& name, const std::string& workingFolder,
                      const std::string& target, const Record& record);
  // What is in the file.
  static std::string TextOfShortcut(const std::string& name, const std::string& workingFolder,
                                    const std::string& target);
  SystemError GetLastResult() const { return lastResult_; }

  struct Shortcut {
    std::string path, name, target;  // no target: a crash of the machine has emptied the file
  };
  // Those of this folder, without any that wait for their deletion.
  std::vector<Shortcut> ListShortcuts() const;
  // Also a read-only one; one in use goes at the restart. False when there is none of this name.
  bool DeleteShortcut(const std::string& name) const;

  // Deletes the group that the object stands on if it is empty, or at the restart if it will be then,
  // and never "Programs" itself. The object then stands on "Programs".
  void RemoveIfEmpty();

 private:
  std::string programs_;
  std::string folder_;
  SystemError lastResult_ = SystemError::None;
};

}  // namespace dorwin
