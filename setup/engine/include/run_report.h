// The messages, questions and status of a run. Each step is reported in the summary view, if there
// is one, and in the log. After an error at a file the user decides how to go on; with messages
// off, a fixed answer is taken, and the view names an error that ends the run. An ignored error
// doesn't end it, and neither does a failed step, such as making the shortcuts.
#pragma once

#include <functional>
#include <string_view>

#include "desktop.h"
#include "exceptions.h"
#include "install_exception.h"
#include "setup_log.h"
#include "setup_options.h"

namespace dorwin {

class RunReport {
 public:
  using Step = std::function<void()>;

  // The options must outlive the report; it sees their changes.
  explicit RunReport(const SetupOptions& options) : options_(options) {}

  CBsrProgressView* summary = nullptr;
  SetupLog log;
  bool abortable = true;         // closing the window ends the run
  bool restartRequired = false;  // a file in use is changed at the machine's next start

  // Does the work of a run and returns its status: the install code of the last file that failed,
  // else the code of the first step that failed, else that a restart is required, else success. A
  // run that is aborted is cleaned up, and throws CBsrException: with status::kAborted if the user
  // did it.
  int Run(const Step& work, const Step& cleanUp);
  // The last lines of the log of a run that the error has ended.
  void LogEnd(const CBsrException& error);
  InstallCode LastInstallError() const { return lastInstallError_; }

  void Say(std::string_view text, bool endLine = true);
  void Say(int text, bool endLine = true);
  // Handles the events of the window. Called only between files, where a run can stop: throws
  // CBsrAbortException when the user has closed the window.
  void Pump();

  void BeginStep(int text);
  void EndStep(bool done);
  // The failure of a step, which doesn't end the run.
  void FailStep(int failureStatus);
  void FailStep(int failureStatus, const CBsrException& error);
  // Runs a whole step and reports it. False when it failed. A step without `text` is reported only
  // if it fails. A removal has no log, and so no `logText`.
  bool GuardedStep(int text, int logText, int failureStatus, const Step& step);

  // Returns the user's answer to an error at a file.
  Answer Ask(const CInstallException& error);
  // Repeats the operation while the answer to its error is Retry, and passes the error on at Abort.
  // Returns the code of an error that was ignored.
  InstallCode Attempt(const Step& operation);
  // Runs an operation on the old file. Its failure is reported, but doesn't keep the new file from
  // being installed.
  void ReportOnly(const Step& operation);
  // Remembers the failure of a file for the status. True when there was none.
  bool Record(InstallCode failure);
  // Attempts the operation, and records its failure.
  bool Do(const Step& operation) { return Record(Attempt(operation)); }
  bool AllFilesDone() const { return failure_ == InstallCode::None; }

 private:
  Answer ShowError(const CInstallException& error) const;

  const SetupOptions& options_;
  InstallCode lastInstallError_ = InstallCode::None;
  InstallCode failure_ = InstallCode::None;
  int stepFailure_ = status::kSuccess;
};

}  // namespace dorwin
