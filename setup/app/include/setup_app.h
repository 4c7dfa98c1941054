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

  // What follows is for the wizard's pages.

  // Stores the status of an installation when it has changed. Call it while the machine is this run's own: later
  // another run may have removed the package, and with it all that is stored.
  void StoreStatus();
  // Shows the error where messages are on, and makes it the status.
  void ReportSetupError(const CBsrException& error);
  // Asks whether to leave, unless the work is done or the user has aborted it already.
  bool AskExit() const;
  // Makes this the only run that changes the machine while the result lives. Where another run has
  // the machine, it tells that and waits: nothing when the user gives up, and after a while, in a run
  // without window, a CBsrException with status::kMachineBusy.
  std::optional<MachineLock> TakeMachine();
  // Checks the destination, and whether there is room.
  void Prepare();
  // All applications share one install folder. This takes over that of an application which another
  // run has installed since this wizard was opened, and returns whether it was another one. The
  // machine is this run's own.
  bool AdoptInstallFolder();
  void TellInstallFolder() const;

  SetupOptions options;
  RunReport runReport{options};
  Installation installation{options, runReport};
  int status = status::kRunning;
  bool aborted = false;
  bool finished = false;
  uint16_t systemLanguage = 0;       // its primary id
  bool wasInstalled = false;         // what is to be removed, at the start of the run
  bool installFolderExists = false;  // at the start of the run
  std::string agreedFolder;          // that the user wants to be made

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
  bool restartDone_ = false;  // this run has worked off what waited for the machine's start
  // Until the status is stored too: a removal that waits for this run deletes it with the rest.
  std::optional<MachineLock> silentRun_;
};

}  // namespace dorwin
