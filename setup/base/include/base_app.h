// Base class of the setup's program: its error reporter, its interface language and its signal
// handlers.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "languages.h"
#include "reporter.h"

namespace dorwin {

class CBsrApp {
 public:
  // Installs the signal handlers: an interrupt prints "Program aborted." before it ends the
  // process.
  CBsrApp();
  CBsrApp(const CBsrApp&) = delete;
  CBsrApp& operator=(const CBsrApp&) = delete;
  virtual ~CBsrApp() = default;

  // For a catch block: reports the exception being handled and returns the reporter's answer, or
  // the exit code of a CBsrAbortException. An exception that isn't derived from std::exception is
  // thrown on.
  int ReportException();

  // Loads the program's language module for this language, or for the system's when it is 0. Falls
  // back to English: silently when there is no module, with a message when it doesn't fit.
  void SelectUILanguage(std::string_view expectedName, uint16_t language);

  CBsrReporter reporter;

 protected:
  // The program's work in a run without a window. This one only prompts on standard error.
  virtual void RunTextMode();

 private:
  bool LoadLanguageModule(std::string_view expectedName, const std::string& code);

  uint16_t language_ = kEnglish | kDefaultSublanguage;
};

}  // namespace dorwin
