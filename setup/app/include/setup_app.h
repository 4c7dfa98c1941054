// The setup program: it reads the command line and the configuration, then installs or removes the
// package, with the wizard or without a window.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base_app.h"
#include "install_engine.h"
#include "setup_options.h"

namespace dorwin {

class CSetupApp : public CBsrApp {
 public:
  // The arguments after the program's name.
  explicit CSetupApp(std::vector<std::string> arguments) : arguments_(std::move(arguments)) {}

  // The whole run. Returns the exit code: 0 when the status is success, else -1. In remove mode the
  // process is replaced by a copy of the program in the temporary folder.
  int Main();

  // What follows is for the wizard's pages.

  // Shows the error where messages are on, and makes it the status.
  void ReportSetupError(const CBsrException& error);
  // Asks whether to leave, unless the user has aborted already.
  bool AskExit() const;
  // The engine's preparation; the folders are stored once it has succeeded.
  void Prepare();

  SetupOptions options;
  std::optional<InstallEngine> engine;  // once the command line is known
  int status = status::kRunning;
  bool aborted = false;
  uint16_t systemLanguage = 0;       // its primary id
  bool installFolderExists = false;  // at the start of the run

 private:
  bool InitInstance();
  void RelaunchFromTemp();
  void RunTextMode() override { RunSilent(); }
  void RunSilent();
  void RunWizard();
  int ExitInstance();

  std::vector<std::string> arguments_;
  bool storesStatus_ = false;  // as `SetupStatus`; only an installation does
};

}  // namespace dorwin
