// The front for terminals and scripts. Whenever the program waits it prints the top window and the
// line "?", and reads one line:
//
//   dialog 1023                       message
//   control 1026 enabled checked      | one line of its text
//   | one line of its text            ?
//   ?
//
// A dialog takes "press ID", "check ID 0|1", "text ID [TEXT]" and "close"; a message box takes
// "answer N" and "close". After any other line the window is printed again.
//
// The folder browser is printed as "dialog 0": the folder, a button for its parent and for each of
// its subfolders, OK (1) and Cancel (2).

#include <algorithm>
#include <iostream>
#include <sstream>
#include <vector>

#include "file_system.h"
#include "front.h"
#include "text_file.h"

namespace dorwin {
namespace {

void PrintText(std::string_view text) {
  while (!text.empty()) std::cout << "| " << platform::TakeLine(text) << '\n';
}

void PrintDialog(int number, std::span<const Control> controls) {
  std::cout << "dialog " << number << '\n';
  for (const Control& control : controls) {
    const bool decoration = control.id == control::kUnnumbered && control.text.empty();
    if (!control.visible || decoration) continue;
    std::cout << "control " << control.id << (control.enabled ? " enabled" : " disabled")
              << (control.checked ? " checked\n" : "\n");
    PrintText(control.text);
  }
}

struct Input {
  std::string verb;
  std::optional<int> number;
  std::string rest;
};

std::optional<Input> Prompt() {
  std::cout << "?" << std::endl;
  std::string line;
  if (!std::getline(std::cin, line)) return std::nullopt;
  if (line.ends_with('\r')) line.pop_back();
  std::istringstream words(line);
  Input input;
  if (int number; words >> input.verb >> number) input.number = number;
  std::getline(words.ignore(), input.rest);
  return input;
}

bool Offers(MessageBox::Buttons buttons, Answer answer) {
  if (buttons == MessageBox::Buttons::Ok) return answer == Answer::Ok;
  if (buttons == MessageBox::Buttons::YesNo) return answer == Answer::Yes || answer == Answer::No;
  return answer >= Answer::Abort && answer <= Answer::Ignore;
}

Event WaitIn(int dialogNumber, std::span<const Control> controls) {
  using enum Event::Kind;
  for (;;) {
    PrintDialog(dialogNumber, controls);
    const auto input = Prompt();
    if (!input) return {EndOfInput};
    const auto& [verb, number, rest] = *input;
    if (verb == "close") return {Close};
    if (verb == "press" && number) return {Press, *number};
    if (verb == "text" && number) return {Text, *number, false, rest};
    if (verb == "check" && number && (rest == "0" || rest == "1"))
      return {Check, *number, rest == "1"};
    std::cerr << "Say: press ID, check ID 0|1, text ID TEXT, or close.\n";
  }
}

constexpr int kBrowserDialog = 0, kParentButton = 100;

std::vector<Control> BrowserControls(const std::string& title, const std::string& folder) {
  using enum ControlKind;
  std::vector<Control> controls = {{Text, control::kUnnumbered, {}, title},
                                   {Text, control::kUnnumbered, {}, folder},
                                   {Button, kParentButton, {}, ".."}};
  std::vector<FolderEntry> entries;
  ListFolder(folder, "*.*", entries);
  for (const FolderEntry& entry : entries)
    if (entry.kind == FileKind::Folder)
      controls.push_back({Button, controls.back().id + 1, {}, entry.name});
  controls.push_back({DefaultButton, ButtonOf(Answer::Ok), {}, "OK"});
  controls.push_back({Button, ButtonOf(Answer::Cancel), {}, "Cancel"});
  return controls;
}

class TextFront : public Front {
 public:
  void SetLanguage(const std::string&) override {}
  void Show(std::span<Dialog* const>) override {}
  bool Pump() override { return false; }
  Event Wait(const Dialog& top) override { return WaitIn(static_cast<int>(top.id), top.controls); }

  std::string ChooseFolder(const std::string& title, const std::string& start) override {
    using enum Event::Kind;
    for (std::string folder = start;;) {
      const std::vector<Control> controls = BrowserControls(title, folder);
      const Event event = WaitIn(kBrowserDialog, controls);
      if (event.kind == Close || event.kind == EndOfInput) return {};
      if (event.kind != Press) continue;
      if (event.control == ButtonOf(Answer::Ok)) return folder;
      if (event.control == ButtonOf(Answer::Cancel)) return {};
      const auto pressed = std::ranges::find(controls, event.control, &Control::id);
      if (event.control >= kParentButton && pressed != controls.end())
        folder = FullPath(folder + '\\' + pressed->text);
    }
  }

  std::optional<Answer> Ask(const MessageBox& box) override {
    constexpr const char* kChoices[] = {"1 (OK)", "6 (Yes) or 7 (No)",
                                        "3 (Abort), 4 (Retry) or 5 (Ignore)"};
    for (;;) {
      std::cout << "message\n";
      PrintText(box.text);
      const auto input = Prompt();
      if (!input) return std::nullopt;
      if (input->verb == "close") return CautiousAnswer(box.buttons);
      const Answer answer{input->number.value_or(0)};
      if (input->verb == "answer" && Offers(box.buttons, answer)) return answer;
      std::cerr << "Say: answer " << kChoices[static_cast<int>(box.buttons)] << ".\n";
    }
  }
};

}  // namespace

std::unique_ptr<Front> StartTextFront() { return std::make_unique<TextFront>(); }

}  // namespace dorwin
