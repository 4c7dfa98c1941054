// How the engine tells what it does, and how an install error becomes an answer.

#include "exceptions.h"
#include "install_engine.h"
#include "machine.h"
#include "questions.h"
#include "setup_errors.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;
using enum InstallCode;

enum class Question { Unknown, Fatal, AtFile, YesOrNo };

Question QuestionFor(InstallCode code) {
  switch (code) {
    case Internal:
    case WrongSystem:
    case InvalidParameter:
    case NotImplemented:
    case RegistryRead:
    case RegistryWrite:
      return Question::Fatal;
    case InUse:
    case ReadOnly:
    case AccessDenied:
    case CannotRename:
    case CannotCopy:
    case CannotDelete:
    case CannotMove:
    case NotFound:
    case NoKernelDriver:
    case CannotCreate:
    case CannotInstall:
    case CannotUninstall:
    case Corrupt:
    case WrongProcessor:
      return Question::AtFile;
    case TargetNewer:
    case ModuleOutOfDate:
      return Question::YesOrNo;
    default:
      return Question::Unknown;
  }
}

// `lookUp` is GetText or GetProgramText.
std::string MessageOf(const CInstallException& error, std::string (*lookUp)(int)) {
  const int code = static_cast<int>(error.code);
  if (error.code != Shared && QuestionFor(error.code) == Question::Unknown)
    return FormatText(lookUp(kUnknownInstallError), {std::to_string(code)});
  const std::string pattern = lookUp(kFirstInstallError + code);
  if (error.code == TargetNewer)
    return FormatText(pattern,
                      {error.second, error.secondVersion, error.first, error.firstVersion});
  return FormatText(pattern, {error.first, error.second});
}

}  // namespace

void InstallEngine::Say(std::string_view text, bool endLine) {
  if (summary) summary->AppendText(text, endLine);
}

void InstallEngine::Say(int text, bool endLine) { Say(GetText(text), endLine); }

// Called only between files, where a run can stop.
void InstallEngine::Pump() {
  PumpMessages();
  if (abortable_ && CloseRequested()) throw CBsrAbortException(status::kAborted);
}

void InstallEngine::BeginStep(int text) {
  Say(text, false);
  Pump();
}

// A step whose failure doesn't end the run. A removal has no log, and tells
// a step without `text` only when it fails.
bool InstallEngine::GuardedStep(int text, int logText, int failureStatus, const Step& step) {
  if (text) BeginStep(text);
  log_.Begin(logText);
  try {
    step();
    log_.Line(kLogDone);
    if (text) Say(kDone);
    return true;
  } catch (const CBsrException& error) {
    log_.Line(kLogFailed);
    Say(kFailed);
    RecordFailedStep(failureStatus, error);
    return false;
  }
}

void InstallEngine::RecordFailedStep(int failureStatus, const CBsrException& error) {
  log_.WriteLog(MessageOf(error, GetProgramText), true);
  if (stepFailure_ == status::kSuccess) stepFailure_ = failureStatus;
}

// Returns the install code of the last file that failed, else the status of the first step that
// failed, else 0.
int InstallEngine::RunAbortable(const Step& run) {
  lastInstallError_ = failure_ = None;
  stepFailure_ = status::kSuccess;
  abortable_ = true;
  try {
    run();
  } catch (const CBsrException& error) {
    CleanUp();
    log_.WriteLog(MessageOf(error, GetProgramText), true);
    log_.EndWithErrors(error.code);
    throw;
  } catch (const std::exception&) {
    CleanUp();
    log_.Line(kLogAborted);
    Say(kSetupAborted);
    PumpMessages();
    throw CBsrException(status::kAborted);
  }
  lastInstallError_ = failure_;
  return failure_ == None ? stepFailure_ : static_cast<int>(failure_);
}

// After a run that ended early. The files that were finished stay.
void InstallEngine::CleanUp() {
  Say(kFailed);
  ReleaseClaims();
  CommitRegistry();
  RemoveTempFiles();
}

Answer InstallEngine::ReportInstallError(const CInstallException& error) {
  if (error.code == None || error.code == SameFile) return Answer::None;
  const bool hasOwnDialog = error.code == InUse && options_.errorMessages && options_.gui;
  if (!hasOwnDialog) log_.WriteLog(MessageOf(error, GetProgramText), true);
  if (error.code == Shared) return Answer::None;

  lastInstallError_ = error.code;
  Answer answer = hasOwnDialog ? AskLockedFile(error.first) : AskAbout(error);
  PumpMessages();
  if (CloseRequested()) answer = Answer::Abort;
  log_.WriteAnswer(answer);
  return answer == Answer::Cancel ? Answer::Abort : answer;
}

Answer InstallEngine::AskAbout(const CInstallException& error) {
  const Question question = QuestionFor(error.code);
  MessageBox box = {MessageOf(error, GetText), MessageBox::Icon::Error};
  box.unattended = options_.gui && question != Question::Unknown ? Answer::Abort : Answer::Ignore;
  if (question == Question::AtFile) box.buttons = MessageBox::Buttons::AbortRetryIgnore;
  if (question == Question::YesOrNo)
    box = {box.text, MessageBox::Icon::Warning, MessageBox::Buttons::YesNo, Answer::Yes};
  return options_.errorMessages && error.code != InUse ? ShowMessage(box) : box.unattended;
}

// Repeats the operation while the answer to its error is Retry, and passes the error on at Abort.
// Returns the code of an error that was ignored.
InstallCode InstallEngine::Attempt(const Step& operation) {
  for (;;) {
    try {
      operation();
      return None;
    } catch (const CInstallException& error) {
      const Answer answer = ReportInstallError(error);
      if (answer == Answer::Abort) throw;
      if (answer != Answer::Retry) return error.code;
    }
  }
}

// For an operation on the old file, whose failure mustn't keep the new one out.
void InstallEngine::ReportOnly(const Step& operation) {
  try {
    operation();
  } catch (const CInstallException& error) {
    if (error.code != Shared) ReportInstallError(error);
  }
}

// Remembers a failure for the run's status. True when there was none.
bool InstallEngine::Record(InstallCode failure) {
  if (failure != None) failure_ = failure;
  return failure == None;
}

}  // namespace dorwin
