// A front end: shows the windows to the user and reports what the user does.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "desktop.h"

namespace dorwin {

struct Event {
  enum class Kind { Press, Check, Text, Escape, Close, EndOfInput, Timeout };
  Kind kind;
  int control = 0;
  bool checked = false;
  std::string text = {};
};

class Front {
 public:
  virtual ~Front() = default;

  // The language of the front's own texts, such as "de".
  virtual void SetLanguage(const std::string& locale) = 0;
  // Makes the screen agree with these windows, the main one first.
  virtual void Show(std::span<Dialog* const> windows) = 0;
  // The next event of the top window. It may name a control that is missing or disabled. With a
  // limit, returns Timeout when no event comes in time.
  virtual Event Wait(const Dialog& top, std::optional<std::chrono::milliseconds> limit) = 0;
  // Lets the windows react without waiting. True when the user asked to close the main one.
  virtual bool Pump() = 0;
  // Shows a message box and returns its answer; nothing at the end of the input.
  virtual std::optional<Answer> Ask(const MessageBox& box) = 0;
  // Lets the user choose among Subfolders, from `start` on, which exists on one of the drives. Empty when
  // the user cancels.
  virtual std::string ChooseFolder(const std::string& start,
                                   const std::vector<std::string>& drives) = 0;
};

std::unique_ptr<Front> StartTextFront();
// Returns null when there is no display.
std::unique_ptr<Front> StartTkFront();

// The names of the folders in a folder, for the browser.
std::vector<std::string> Subfolders(const std::string& folder);

// The answer that closing a box stands for.
constexpr Answer CautiousAnswer(MessageBox::Buttons buttons) {
  using enum MessageBox::Buttons;
  return buttons == Ok ? Answer::Ok : buttons == YesNo ? Answer::No : Answer::Abort;
}

}  // namespace dorwin
