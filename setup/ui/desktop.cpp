#include "desktop.h"

#include <algorithm>
#include <cstdlib>
#include <iostream>

#include "file_system.h"
#include "front.h"

namespace dorwin {
namespace {

std::vector<Dialog*> windows;
bool closeRequested = false;
bool inputEnded = false;
std::string language = "Us";
bool languageChanged = true;

Front* TheFront() {
  static const std::unique_ptr<Front> front = [] {
    const char* choice = std::getenv("DUVO_UI");
    return choice && std::string_view(choice) == "text" ? StartTextFront() : StartTkFront();
  }();
  return front.get();
}

// The front, after showing it the present windows. Null when there is no front, or its input has
// ended.
Front* ReadyFront() {
  Front* front = inputEnded ? nullptr : TheFront();
  if (front && std::exchange(languageChanged, false)) front->SetLanguage(language);
  if (front) front->Show(windows);
  return front;
}

// Enters an event for a control into the dialog. True when it is the press of a button.
bool Apply(const Event& event, Dialog& dialog) {
  using enum ControlKind;
  Control* control = dialog.Find(event.control);
  if (!control || !control->enabled || !control->visible) return false;
  const bool pressed = event.kind == Event::Kind::Press;
  if (event.kind == Event::Kind::Text) {
    if (control->kind == Edit) control->text = event.text;
  } else if (control->kind == CheckBox) {
    dialog.Check(control->id, pressed ? !control->checked : event.checked);
  } else if (control->kind == RadioButton) {
    dialog.Check(control->id, pressed || event.checked);
  }
  return pressed && (control->kind == Button || control->kind == DefaultButton);
}

}  // namespace

bool CanOpenWindows() { return TheFront(); }

void SetWindowLanguage(const std::string& locale) {
  language = locale;
  languageChanged = true;
}

OpenWindow::OpenWindow(Dialog& dialog) : level_(windows.size()) { windows.push_back(&dialog); }

OpenWindow::~OpenWindow() {
  windows.pop_back();
  ReadyFront();
}

void OpenWindow::Replace(Dialog& dialog) { windows[level_] = &dialog; }

OpenWindow::Command OpenWindow::Wait(std::optional<std::chrono::milliseconds> limit) {
  while (Front* front = ReadyFront()) {
    const Event event = front->Wait(*windows[level_], limit);
    if (event.kind == Event::Kind::Timeout) return {Command::Nothing};
    if (event.kind == Event::Kind::Escape) return {Command::Escape};
    if (event.kind == Event::Kind::Close) return {Command::Close};
    if (event.kind == Event::Kind::EndOfInput)
      inputEnded = true;
    else if (Apply(event, *windows[level_]))
      return {Command::Button, event.control};
  }
  return {Command::EndOfInput};
}

void PumpMessages() {
  if (windows.empty()) return;
  if (Front* front = ReadyFront()) closeRequested |= front->Pump();
}

bool CloseRequested() { return closeRequested || inputEnded; }

Answer ShowMessage(const MessageBox& box) {
  if (!TheFront()) {
    std::cerr << box.text << '\n';
    return box.unattended;
  }
  Front* front = ReadyFront();
  const auto answer = front ? front->Ask(box) : std::nullopt;
  inputEnded = !answer;
  return answer.value_or(CautiousAnswer(box.buttons));
}

std::optional<std::string> BrowseForFolder(const std::string& start,
                                           const std::vector<std::string>& drives) {
  Front* front = ReadyFront();
  if (!front) return std::nullopt;
  std::string existing = FullPath(start);
  const auto holdsIt = [&](const std::string& drive) { return existing.starts_with(drive); };
  if (std::ranges::none_of(drives, holdsIt)) existing = drives.front();
  while (existing.size() > drives.front().size() && !FolderExists(existing))
    existing = FullPath(existing + "\\..");
  const std::string chosen = front->ChooseFolder(existing, drives);
  return chosen.empty() ? std::nullopt : std::optional(chosen);
}

std::vector<std::string> Subfolders(const std::string& folder) {
  std::vector<FolderEntry> entries;
  ListFolder(folder, "*.*", entries);
  std::vector<std::string> names;
  for (const FolderEntry& entry : entries)
    if (entry.kind == FileKind::Folder) names.push_back(entry.name);
  return names;
}

}  // namespace dorwin
