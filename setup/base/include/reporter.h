// Turns an exception into a finished message, and shows or prints it:
//
//   Command line, option /q:      the context
//   Error NQ2001 -                the level, the prefix and the number
//   Invalid option.               the text
#pragma once

#include <map>
#include <string>

#include "desktop.h"
#include "exceptions.h"

namespace dorwin {

// Numbers below 2000 are fatal errors, those from 4000 on warnings.
enum class Level { Warning = -1, Error = 0, Fatal = 1 };

class CBsrReporter {
 public:
  enum class Output { MessageBox, Console, None };

  explicit CBsrReporter(std::string numberPrefix) : prefix_(std::move(numberPrefix)) {}
  virtual ~CBsrReporter() = default;

  // Returns the text. Lack of memory is always shown in a message box, and returns nothing.
  virtual std::string Report(const CBsrException& exception);
  virtual void ShowMessageBox(const std::string& text);
  virtual void PrintToConsole(const std::string& text);

  Output output = Output::MessageBox;
  bool oneLine = false;
  bool namesProgram = false;  // the executable's name stands before the context
  std::string context;        // says where the program is
  // When not empty, these texts and the English level words are used instead of the string table.
  std::map<int, std::string> builtInTexts;

  // The buttons of the next message box only.
  MessageBox::Buttons buttons = MessageBox::Buttons::Ok;
  // The button pressed where buttons were asked for, else the level of the last message.
  int answer = 0;

 protected:
  virtual std::string GetMessageText(int number) const;
  virtual std::string WriteContext(const CBsrException& exception) const;
  virtual std::string WriteLevel() const;

 private:
  std::string prefix_;
  Level level_ = Level::Error;
};

}  // namespace dorwin
