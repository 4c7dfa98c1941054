// The setup program: it reads the command line and the configuration, then installs or removes the
// package, with the wizard or without a window.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base_app.h"
#include "installation.h"
#include "machine_lock.h"
#include "run_report.h"
#include "setup_options.h"

namespace dorwin {

class CSetupApp : public CBsrApp {
 public:
  // The arguments after the program's name.
  explicit CSetupApp(std::vector<std::string> arguments) : arguments_(std::move(arguments)) {}

  // The whole run. Returns the exit code: 0 when the status is success, else -1. In remove mode the
  // process is replaced by a copy of the program in the temporary folder.
  int Main();

  // The members from here on serve the wizard's pages.

  // Stores the status of an installation when it has changed. The caller holds the machine's lock:
  // later, another run may have removed the package together with the stored status.
  void StoreStatus();
  // Shows the error where messages are on, and makes it the status.
  void ReportSetupError(const CBsrException& error);
  // Asks whether to leave, unless the work is done or the user has aborted it already.
  bool AskExit() const;
  // Takes the machine's lock, so that no other run changes the machine while the result lives.
  // While another run holds the lock, tells the user so and waits. Returns nothing when the user
  // gives up. A run without window throws CBsrException with status::kMachineBusy after a while.
  std::optional<MachineLock> TakeMachine();
  // Checks the destination, and whether there is room.
  void Prepare();
  // All applications share one install folder. If another run has installed an application since
  // this wizard was opened, takes over the folder of that one. Returns whether the folder has
  // changed. The caller holds the machine's lock.
  bool AdoptInstallFolder();
  void TellInstallFolder() const;

  SetupOptions options;
  RunReport runReport{options};
  Installation installation{options, runReport};
  int status = status::kRunning;
  bool aborted = false;
  bool finished = false;
  uint16_t systemLanguage = 0;       // its primary id
  bool wasInstalled = false;         // the application to remove, at the start of the run
  bool installFolderExists = false;  // at the start of the run
  std::string agreedFolder;          // a missing folder that the user has agreed to create

 private:
  bool InitInstance();
  void StartOnMachine();
  void RelaunchFromTemp();
  void RunTextMode() override { RunSilent(); }
  void RunSilent();
  void TellSilentEnd() const;
  void RunWizard();
  int ExitInstance();

  std::vector<std::string> arguments_;
  bool storesStatus_ = false;  // as `SetupStatus`; only an installation does
  std::optional<int> storedStatus_;
  bool restartDone_ = false;  // this run has applied the machine's restart list
  // Held until the status is stored: a removal that waits for this run has to delete the status,
  // too.
  std::optional<MachineLock> silentRun_;
};

}  // namespace dorwin
