#include "questions.h"

#include "desktop.h"
#include "file_system.h"
#include "text_file.h"
#include "texts.h"

namespace dorwin {
namespace {

Answer WaitForAnswer(OpenWindow& window) {
  const OpenWindow::Command command = window.Wait();
  return command.kind == OpenWindow::Command::Button ? Answer{command.button} : Answer::Cancel;
}

Answer RunModal(Dialog& dialog) {
  OpenWindow window(dialog);
  return WaitForAnswer(window);
}

}  // namespace

Answer AskOverwrite(const std::string& setting, const std::string& currentValue,
                    const std::string& newValue) {
  Dialog dialog(DialogId::Overwrite);
  dialog[control::kSettingName].text = setting;
  dialog[control::kCurrentValue].text = currentValue;
  dialog[control::kNewValue].text = newValue;
  return RunModal(dialog);
}

bool AskNextDisk(int disk, std::string& path) {
  Dialog dialog(DialogId::NextDisk);
  std::string& prompt = dialog[control::kDiskPrompt].text;
  std::string& entered = dialog[control::kDiskPath].text;
  prompt = FormatText(prompt, {std::to_string(disk)});
  entered = path;
  dialog.focus = control::kDiskPath;

  OpenWindow window(dialog);
  Answer answer;
  while (ButtonOf(answer = WaitForAnswer(window)) == control::kBrowse)
    entered = BrowseForFolder(entered, {kSystemDrive, kHostDrive}).value_or(entered);
  if (answer == Answer::Ok) path = platform::Trimmed(entered);
  return answer == Answer::Ok;
}

bool AskRestart() {
  Dialog dialog(DialogId::Restart);
  dialog.Check(control::kRestartNow);
  return RunModal(dialog) == Answer::Ok && dialog[control::kRestartNow].checked;
}

bool AskExitSetup() {
  Dialog dialog(DialogId::Exit);
  return RunModal(dialog) == Answer::Cancel;
}

bool WaitForOtherSetup(const std::function<bool()>& isOver) {
  constexpr std::chrono::milliseconds kInterval(200);
  Dialog dialog(DialogId::Waiting);
  dialog[control::kHeading].text = GetText(message::kWaitingForOtherSetup);
  OpenWindow window(dialog);
  while (window.Wait(kInterval).kind == OpenWindow::Command::Nothing)
    if (isOver()) return true;
  return false;
}

Answer AskLockedFile(const std::string& path) {
  Dialog dialog(DialogId::LockedFile);
  std::string& heading = dialog[control::kHeading].text;
  heading = FormatText(heading, {path});
  dialog.Check(ButtonOf(Answer::Retry));
  if (RunModal(dialog) != Answer::Ok) return Answer::Cancel;
  for (Answer answer : {Answer::Retry, Answer::Ignore})
    if (dialog[ButtonOf(answer)].checked) return answer;
  return Answer::Abort;
}

}  // namespace dorwin
