// Maps install errors to questions for the user, and the answers to the status of the run.

#include "run_report.h"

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

int RunReport::Run(const Step& work, const Step& cleanUp) {
  lastInstallError_ = failure_ = None;
  stepFailure_ = status::kSuccess;
  abortable = true;
  const auto endEarly = [&] {
    Say(kFailed);
    cleanUp();
  };
  try {
    work();
  } catch (const CBsrException& error) {
    endEarly();
    // With messages off, no box has named the error.
    if (!options_.errorMessages) Say(MessageOf(error, GetText));
    LogEnd(error);
    throw;
  } catch (const std::exception& error) {
    endEarly();
    log.Line(kLogAborted);
    const auto* cause = dynamic_cast<const CInstallException*>(&error);
    if (cause && !options_.errorMessages) Say(MessageOf(*cause, GetText));
    Say(kSetupAborted);
    PumpMessages();
    throw CBsrException(status::kAborted);
  }
  lastInstallError_ = failure_;
  const int failure = AllFilesDone() ? stepFailure_ : static_cast<int>(failure_);
  log.EmptyLine();
  if (failure != status::kSuccess) {
    log.EndWithErrors(failure);
    return failure;
  }
  log.EndWithSuccess();
  return restartRequired ? status::kRestartRequired : status::kSuccess;
}

void RunReport::LogEnd(const CBsrException& error) {
  log.WriteLog(MessageOf(error, GetProgramText), true);
  log.EndWithErrors(error.code);
}

void RunReport::Say(std::string_view text, bool endLine) {
  if (summary) summary->AppendText(text, endLine);
}

void RunReport::Say(int text, bool endLine) { Say(GetText(text), endLine); }

void RunReport::Pump() {
  PumpMessages();
  if (abortable && CloseRequested()) throw CBsrAbortException(status::kAborted);
}

void RunReport::BeginStep(int text) {
  Say(text, false);
  Pump();
}

void RunReport::EndStep(bool done) { Say(done ? kDone : kFailed); }

void RunReport::FailStep(int failureStatus) {
  if (stepFailure_ == status::kSuccess) stepFailure_ = failureStatus;
}

void RunReport::FailStep(int failureStatus, const CBsrException& error) {
  log.WriteLog(MessageOf(error, GetProgramText), true);
  FailStep(failureStatus);
}

bool RunReport::GuardedStep(int text, int logText, int failureStatus, const Step& step) {
  if (text) BeginStep(text);
  log.Begin(logText);
  try {
    step();
    log.Line(kLogDone);
    if (text) EndStep(true);
    return true;
  } catch (const CBsrException& error) {
    log.Line(kLogFailed);
    EndStep(false);
    FailStep(failureStatus, error);
    return false;
  }
}

Answer RunReport::Ask(const CInstallException& error) {
  if (error.code == None) return Answer::None;
  const bool hasOwnDialog = error.code == InUse && options_.errorMessages && options_.gui;
  if (!hasOwnDialog) log.WriteLog(MessageOf(error, GetProgramText), true);
  if (error.code == Shared) return Answer::None;

  lastInstallError_ = error.code;
  Answer answer = hasOwnDialog ? AskLockedFile(error.first) : ShowError(error);
  PumpMessages();
  if (CloseRequested()) answer = Answer::Abort;
  log.WriteAnswer(answer);
  return answer == Answer::Cancel ? Answer::Abort : answer;
}

Answer RunReport::ShowError(const CInstallException& error) const {
  const Question question = QuestionFor(error.code);
  MessageBox box = {MessageOf(error, GetText), MessageBox::Icon::Error};
  box.unattended = options_.gui && question != Question::Unknown ? Answer::Abort : Answer::Ignore;
  if (question == Question::AtFile) box.buttons = MessageBox::Buttons::AbortRetryIgnore;
  if (question == Question::YesOrNo)
    box = {box.text, MessageBox::Icon::Warning, MessageBox::Buttons::YesNo, Answer::Yes};
  return options_.errorMessages && error.code != InUse ? ShowMessage(box) : box.unattended;
}

InstallCode RunReport::Attempt(const Step& operation) {
  for (;;) {
    try {
      operation();
      return None;
    } catch (const CInstallException& error) {
      const Answer answer = Ask(error);
      if (answer == Answer::Abort) throw;
      if (answer != Answer::Retry) return error.code;
    }
  }
}

void RunReport::ReportOnly(const Step& operation) {
  try {
    operation();
  } catch (const CInstallException& error) {
    if (error.code != Shared) Ask(error);
  }
}

bool RunReport::Record(InstallCode failure) {
  if (failure != None) failure_ = failure;
  return failure == None;
}

}  // namespace dorwin
