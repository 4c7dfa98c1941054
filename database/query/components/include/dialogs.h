// Dialogs of the database components: passwords, confirmations, and the progress of long work.
#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace krv {

class TComponent;

// The base class is silent: it gives no password, and answers every question with no.
class TKRVDialogs {
 public:
  virtual ~TKRVDialogs() = default;

  virtual std::optional<std::string> AskPassword(std::string_view /*fileName*/) { return {}; }
  virtual bool Confirm(std::string_view /*question*/) { return false; }
  virtual void ShowMessage(std::string_view /*text*/) {}

  virtual void StartWait(std::string_view /*message*/) {}
  virtual bool ShowProgress(int /*percent*/) { return true; }  // false: the user wants it to end
  virtual void StopWait() {}
};

// Dialogs on the terminal that the program was started from, even when its input and output are
// files. Without a terminal they answer like the class above, and tell on standard error what they
// refused. An interrupt (Ctrl+C) during long work first ends the work in good order, and then the
// program.
std::unique_ptr<TKRVDialogs> MakeTerminalDialogs();

// The dialogs in use: silent ones until a program sets others.
TKRVDialogs& Dialogs();
void SetDialogs(std::unique_ptr<TKRVDialogs> dialogs);

using TKRVNotifyEvent = std::function<void(TComponent& sender)>;
using TKRVProgressEvent =
    std::function<void(TComponent& sender, int percentDone, bool& continueWork)>;

// Reports one piece of long work from its beginning to its end: to the component's events where it
// has them, else, unless silent, to the dialogs.
class TKRVProgressReport {
 public:
  TKRVProgressReport(TComponent& sender, const TKRVNotifyEvent& before,
                     const TKRVProgressEvent& onProgress, const TKRVNotifyEvent& after,
                     std::string_view message, bool silent);
  ~TKRVProgressReport() noexcept(false);  // raises what the last event does, if nothing else failed
  TKRVProgressReport(const TKRVProgressReport&) = delete;

  bool Show(int percent);  // false: end the work

 private:
  TComponent& sender_;
  const TKRVProgressEvent& onProgress_;
  const TKRVNotifyEvent& after_;
  const bool isWaiting_;  // the dialogs show the work
  const int failures_ = std::uncaught_exceptions();
};

}  // namespace krv
