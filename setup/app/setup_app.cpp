#include "setup_app.h"

#include <algorithm>
#include <iostream>

#include "command_line.h"
#include "file_copy.h"
#include "machine.h"
#include "main_window.h"
#include "paths.h"
#include "processes.h"
#include "questions.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "setup_ini.h"
#include "setup_registry.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;

// Empty for an error that has no message.
std::string MessageOf(const CBsrException& error) {
  constexpr std::pair<int, int> kMessages[] = {{status::kInternalError, kInternalError},
                                               {status::kNotAdministrator, kNeedAdministrator},
                                               {status::kAborted, kProgramAborted},
                                               {status::kNoProgramManager, kNoProgramManager},
                                               {status::kCannotCreateFolder, kUnableToCreateFolder},
                                               {status::kCannotCreateGroup, kCannotCreateGroup},
                                               {status::kNoTempFolder, kNoTempFolder}};
  if (error.code == status::kNoSpace) return {};
  for (const auto& [code, text] : kMessages)
    if (code == error.code) return FormatText(GetText(text), {error.arguments[0]});
  return FormatText(GetText(kUnhandledError), {std::to_string(error.code)});
}

}  // namespace

int CSetupApp::Main() {
  try {
    if (InitInstance()) options.gui ? RunWizard() : RunTextMode();
  } catch (const std::exception&) {
    status = status::kInternalError;
    ReportException();
  }
  return ExitInstance();
}

// False when the run is over, its status set.
bool CSetupApp::InitInstance() {
  const auto end = [this](int finalStatus) {
    status = finalStatus;
    return false;
  };
  WriteSetupStatus(status);
  CommandLine line;
  try {
    line = ParseCommandLine(GetCommandTail(arguments_), options, reporter);
  } catch (const CBsrException&) {
    ReportException();
    return end(status::kBadCommandLine);
  }
  if (line.usageRequested) {
    ShowUsage();
    return end(status::kSuccess);
  }
  // Going on would remove the package of the default id, which may not be the one that was meant.
  if (options.removeMode && !line.valid) return end(status::kBadCommandLine);
  if (!line.isTemporaryCopy) ApplyRestartOperations();

  engine.emplace(options);
  engine->languages.front().selected = true;
  if (!options.removeMode) {
    if (!ReadSetupIni(options, engine->files)) return end(status::kBadConfiguration);
    ApplySetupSettings(options, engine->files, engine->languages);
  } else if (!line.isTemporaryCopy) {
    try {
      RelaunchFromTemp();
    } catch (const CBsrException& error) {
      ShowMessage({GetText(kCannotStartTempSetup) + " (" + std::to_string(error.code) + ')',
                   MessageBox::Icon::Error});
      return end(error.code);
    }
  }

  systemLanguage = PrimaryLanguage(ReadSystemLanguage());
  if (options.setupLanguageId == 0) options.setupLanguageId = systemLanguage;
  SelectUILanguage(kInternalName, options.setupLanguageId);
  installFolderExists = ReadInstallFolders(options);
  return true;
}

// Replaces the process by a copy of the program, which can delete the installed one.
void CSetupApp::RelaunchFromTemp() {
  const std::string folder = FolderOrWindows(kTempFolder);
  const std::string program = AppendPath(folder, kProgramFile);
  if (IsSameFile(program, ModuleFile())) return;  // this is the copy, started by hand
  if (FileExists(program) && Failed(RemoveFile(program)))
    throw CBsrException(static_cast<int>(InstallCode::CannotDelete), program);

  std::vector<std::string> copies = {program};
  for (const LanguageEntry& language : engine->languages) {
    const std::string copy = LanguageModulePath(program, language.code, false);
    if (CopyFile(LanguageModulePath(ModuleFile(), language.code, false), copy) == CopyResult::Done)
      copies.push_back(copy);
  }
  if (CopyFile(ModuleFile(), program, CopyMode::PrivateProgram) != CopyResult::Done)
    throw CBsrException(static_cast<int>(InstallCode::CannotCopy), ModuleFile(), program);
  for (const std::string& copy : copies) Succeeds([&] { ScheduleDeleteAtRestart(copy); });

  arguments_.insert(arguments_.begin(), "/X");
  ReplaceProcess(program, arguments_);
  throw CBsrException(status::kCannotStartCopy);
}

void CSetupApp::RunSilent() {
  try {
    CheckAdministrator();
    if (options.removeMode) {
      status = engine->RunUninstall();
      return;
    }
    for (LanguageEntry& language : engine->languages) language.selected |= language.preselected;
    Prepare();
    engine->PlanInstall(options.offeredTools);
    status = engine->RunInstall();
  } catch (const CBsrException& error) {
    ReportSetupError(error);
  }
}

void CSetupApp::RunWizard() {
  if (!CanOpenWindows()) {
    std::cerr << "Setup can't open its window: there is no display. Use DUVO_UI=text, or /nogui.\n";
    status = status::kInternalError;
    return;
  }
  CWndMain(*this).Run();
  if (status == status::kRunning) status = status::kAborted;
}

int CSetupApp::ExitInstance() {
  engine.reset();
  if (!options.removeMode) WriteSetupStatus(status);
  return status == status::kSuccess ? 0 : -1;
}

void CSetupApp::ReportSetupError(const CBsrException& error) {
  status = error.code;
  if (error.code == status::kAborted) {
    aborted = true;
    if (const InstallCode last = engine->LastInstallError(); last != InstallCode::None)
      status = static_cast<int>(last);
  }
  const std::string text = MessageOf(error);
  if (options.errorMessages && !text.empty()) ShowMessage({text, MessageBox::Icon::Error});
}

bool CSetupApp::AskExit() const { return aborted || AskExitSetup(); }

void CSetupApp::Prepare() {
  engine->PrepareInstall();
  Succeeds([this] { WriteInstallFolders(options); });
}

}  // namespace dorwin
