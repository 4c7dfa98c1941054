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
  const std::string& Path() const { return folder_; }
  // Make the subfolder the current one. CreateSubfolder fails when it exists, EnterSubfolder when
  // it doesn't.
  bool CreateSubfolder(const std::string& name);
  bool EnterSubfolder(const std::string& name);

  // Replaces a shortcut of this name whose target is missing. Where any other file has the name, a
  // number is added to that of the new shortcut. `record` is called with the path and text before
  // the file is written; if it fails, no file is written.
  using Record = std::function<SystemError(const std::string& path, const std::string& text)>;
  bool CreateShortcut(const std::string& name, const std::string& workingFolder,
                      const std::string& target, const Record& record);
  // The content of a shortcut's file.
  static std::string TextOfShortcut(const std::string& name, const std::string& workingFolder,
                                    const std::string& target);
  SystemError GetLastResult() const { return lastResult_; }

  struct Shortcut {
    std::string path, name, target;  // no target: a crash of the machine has emptied the file
  };
  // The shortcuts in the current folder, except for those that wait for their deletion.
  std::vector<Shortcut> ListShortcuts() const;
  // Deletes a shortcut, even a read-only one. One that is in use is deleted at the restart. False
  // when there is none of this name, or it can't be deleted.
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
