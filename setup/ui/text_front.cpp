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
// An output that nobody reads any more counts as the end of the input, but a message box still takes an answer that
// is there: a run without window goes on.
//
// The window that waits for another setup closes by itself. Lines that aren't meant for this window
// are kept for the next one, so a script needn't know whether there was a wait.
//
// The folder browser is printed as "dialog 0": the folder, a button for its parent, for each of its
// subfolders and for any other drive, OK (1) and Cancel (2).

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <deque>
#include <iostream>
#include <sstream>
#include <utility>
#include <vector>

#include "drive_path.h"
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

std::deque<std::string> keptLines;

std::optional<std::string> ReadLine() {
  std::string line;
  if (!keptLines.empty()) {
    line = std::move(keptLines.front());
    keptLines.pop_front();
  } else if (!std::getline(std::cin, line)) {
    return std::nullopt;
  }
  return line;
}

Input Parse(std::string line) {
  if (line.ends_with('\r')) line.pop_back();
  std::istringstream words(line);
  Input input;
  if (int number; words >> input.verb >> number) input.number = number;
  std::getline(words.ignore(), input.rest);
  return input;
}

std::optional<Input> Prompt() {
  std::cout << "?" << std::endl;
  const auto line = ReadLine();
  return line ? std::optional(Parse(*line)) : std::nullopt;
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
    const auto input = std::cout.flush() ? Prompt() : std::nullopt;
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

std::vector<Control> BrowserControls(const std::string& folder,
                                     const std::vector<std::string>& drives) {
  using enum ControlKind;
  std::vector<Control> controls = {{Text, control::kUnnumbered, {}, folder},
                                   {Button, kParentButton, {}, ".."}};
  const auto add = [&](const std::string& name) {
    controls.push_back({Button, controls.back().id + 1, {}, name});
  };
  for (const std::string& name : Subfolders(folder)) add(name);
  for (const std::string& drive : drives)
    if (!folder.starts_with(drive)) add(drive);
  controls.push_back({DefaultButton, ButtonOf(Answer::Ok), {}, "OK"});
  controls.push_back({Button, ButtonOf(Answer::Cancel), {}, "Cancel"});
  return controls;
}

class TextFront : public Front {
 public:
  void SetLanguage(const std::string&) override {}
  void Show(std::span<Dialog* const>) override {}
  bool Pump() override { return false; }
  Event Wait(const Dialog& top, std::optional<std::chrono::milliseconds> limit) override {
    return limit ? WaitUntil(top, *limit) : WaitIn(static_cast<int>(top.id), top.controls);
  }

  std::string ChooseFolder(const std::string& start,
                           const std::vector<std::string>& drives) override {
    using enum Event::Kind;
    for (std::string folder = start;;) {
      const std::vector<Control> controls = BrowserControls(folder, drives);
      const Event event = WaitIn(kBrowserDialog, controls);
      if (event.kind == Close || event.kind == EndOfInput) return {};
      if (event.kind != Press) continue;
      if (event.control == ButtonOf(Answer::Ok)) return folder;
      if (event.control == ButtonOf(Answer::Cancel)) return {};
      const auto pressed = std::ranges::find(controls, event.control, &Control::id);
      if (event.control >= kParentButton && pressed != controls.end())
        folder = platform::FullDrivePath(pressed->text, folder);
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
      if (!std::cout) return std::nullopt;
    }
  }

 private:
  // Prints the window the first time only.
  Event WaitUntil(const Dialog& top, std::chrono::milliseconds limit) {
    if (std::exchange(shown_, top.serial) != top.serial) {
      PrintDialog(static_cast<int>(top.id), top.controls);
      std::cout << "?" << std::endl;
      inputEnded_ |= !std::cout;
    }
    pollfd input = {inputEnded_ ? -1 : STDIN_FILENO, POLLIN, 0};
    if (poll(&input, 1, static_cast<int>(limit.count())) <= 0) return {Event::Kind::Timeout};
    std::string line;
    inputEnded_ = !std::getline(std::cin, line);
    if (inputEnded_) return {Event::Kind::Timeout};
    const auto [verb, number, rest] = Parse(line);
    if (verb == "close") return {Event::Kind::Close};
    if (verb == "press" && std::ranges::count(top.controls, number, &Control::id) > 0)
      return {Event::Kind::Press, *number};
    keptLines.push_back(std::move(line));
    return {Event::Kind::Timeout};
  }

  uint64_t shown_ = 0;  // the window that WaitUntil has printed
  bool inputEnded_ = false;
};

}  // namespace

std::unique_ptr<Front> StartTextFront() {
  std::setvbuf(stdin, nullptr, _IONBF, 0);  // a line that was read ahead would be hidden from poll
  return std::make_unique<TextFront>();
}

}  // namespace dorwin
