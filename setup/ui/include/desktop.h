// The setup's windows on whatever front there is: text on the standard streams with DUVO_UI=text,
// else Tk where there is a display, else none. The front starts when it is first needed.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "dialog.h"
#include "product.h"

namespace dorwin {

bool CanOpenWindows();

// Sets the language of the front's own texts, as on the buttons of message boxes: "en" at first.
void SetWindowLanguage(const std::string& locale);

// Keeps a dialog on top of the other windows while it lives. The first window is the main one.
class OpenWindow {
 public:
  explicit OpenWindow(Dialog& dialog);
  OpenWindow(const OpenWindow&) = delete;
  OpenWindow& operator=(const OpenWindow&) = delete;
  ~OpenWindow();

  // Shows another dialog in the same window.
  void Replace(Dialog& dialog);

  struct Command {
    enum Kind { Button, Escape, Close, EndOfInput, Nothing };
    Kind kind;
    int button = 0;
  };
  // Waits for a button or the wish to close. What the user types and ticks meanwhile goes into the
  // dialog. Without a front the input has ended. With a limit, Nothing is the answer when neither
  // comes in time.
  Command Wait(std::optional<std::chrono::milliseconds> limit = {});

 private:
  size_t level_;
};

// Shows what has changed in the windows and lets them react; does nothing while none is open.
void PumpMessages();
// Whether the user closed the main window while no OpenWindow waited, or the input has ended.
bool CloseRequested();

struct MessageBox {
  enum class Icon { None, Error, Warning, Question, Information };
  enum class Buttons { Ok, YesNo, AbortRetryIgnore };

  std::string text;
  Icon icon = Icon::None;
  Buttons buttons = Buttons::Ok;
  Answer unattended = Answer::Ok;  // the answer when there is no front
  std::string caption = kApplicationName;
};

// Shows a message box and returns the answer. Without a front the text goes to standard error.
Answer ShowMessage(const MessageBox& box);

// The path of the folder that the user chose on one of these drives, if any. Begins at `start`, or as near
// to it as there is a folder.
std::optional<std::string> BrowseForFolder(const std::string& start,
                                           const std::vector<std::string>& drives);

}  // namespace dorwin
