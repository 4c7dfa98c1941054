// The wizard's pages and the dialogs, as tables of controls. Places and sizes are in dialog units.
#pragma once

#include <string>
#include <vector>

namespace dorwin {

// Adding a dialog and forgetting it in a `switch` is a compile error.
enum class DialogId {
  NextDisk = 132,
  Restart = 133,
  Exit = 134,
  Destination = 1021,
  Components = 1023,
  Welcome = 1110,
  Summary = 1111,
  Finish = 1112,
  Uninstall = 1113,
  Overwrite = 1114,
  Languages = 1115,
  LockedFile = 1116,
  Waiting = 1117,
};

// The numbers of controls. Buttons that end a dialog may carry the number of their Answer instead.
namespace control {
enum : int {
  kUnnumbered = -1,
  kProgress = 1000,
  kReadme = 1001,
  kBack = 1002,
  kFinish = 1003,
  kHeading = 1004,
  kNext = 1005,
  kUninstallHint = 1006,
  kReadmeHint = 1008,
  kFinishHint = 1009,
  kCancel = 1010,
  kCurrentValue = 1018,
  kSettingName = 1019,
  kNewValue = 1020,
  kFolder = 1022,
  kBrowse = 1024,
  kServer = 1025,
  kMonitor32 = 1026,
  kNetwareServer = 1027,
  kMonitor16 = 1028,
  kService = 1029,
  kAdditionalTools = 1030,
  kRestartNow = 1031,
  kRestartLater = 1032,
  kDiskPrompt = 1033,
  kDiskPath = 1034,
  kVersion = 1036,
  kEnglish = 1116,
  kFirstLanguage = 1117,  // one for each language of kLanguages but English
};
}  // namespace control

// How a message box or a dialog ended.
enum class Answer {
  None = 0,
  Ok = 1,
  Cancel = 2,
  Abort = 3,
  Retry = 4,
  Ignore = 5,
  Yes = 6,
  No = 7,
  YesToAll = 1016,
  NoToAll = 1017,
};

constexpr int ButtonOf(Answer answer) { return static_cast<int>(answer); }

enum class ControlKind {
  Text,
  RightText,
  Line,
  Group,
  Picture,
  Icon,
  Button,
  DefaultButton,
  CheckBox,
  RadioButton,
  Edit,
  ValueView,  // one read-only line in bold
  TextView,   // read-only lines that follow their end
};

struct Rectangle {
  int x, y, width, height;
};

struct Control {
  ControlKind kind;
  int id;
  Rectangle place;
  std::string text = {};  // "&" marks the key of a button
  bool enabled = true;
  bool visible = true;
  bool checked = false;
};

struct DialogTemplate {
  int width, height;
  std::string caption;
  std::vector<Control> controls;
};

// The template in the language of the loaded language module. The module's texts are matched with
// the controls by their numbers; the unnumbered controls that have a text are matched in their
// order.
DialogTemplate LoadDialogTemplate(DialogId id);

}  // namespace dorwin
