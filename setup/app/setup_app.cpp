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
#include "setup_errors.h"
#include "setup_ini.h"
#include "setup_registry.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {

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
  CommandLine line;
  try {
    line = ParseCommandLine(GetCommandTail(arguments_), options, reporter);
  } catch (const CBsrException&) {
    ReportException();
    storesStatus_ = !options.removeMode;
    return end(status::kBadCommandLine);
  }
  if (line.usageRequested) {
    ShowUsage();
    return end(status::kSuccess);
  }
  storesStatus_ = !options.removeMode;
  if (storesStatus_) WriteSetupStatus(status);
  // Going on would remove the package of the default id, which may not be the one that was meant.
  if (options.removeMode && !line.valid) return end(status::kBadCommandLine);
  if (!line.isTemporaryCopy) ApplyRestartOperations();

  engine.emplace(options);
  engine->languages.front().selected = true;
  if (!options.removeMode) {
    if (!ReadSetupIni(options, engine->files)) return end(status::kBadConfiguration);
    ApplySetupSettings(options, engine->files, engine->languages);
  } else if (!line.isTemporaryCopy) {
    RelaunchFromTemp();
  }

  systemLanguage = PrimaryLanguage(ReadSystemLanguage());
  if (options.setupLanguageId == 0) options.setupLanguageId = systemLanguage;
  SelectUILanguage(kInternalName, options.setupLanguageId);
  installFolderExists = ReadInstallFolders(options);
  return true;
}

// Replaces the process by a copy of the program, which can delete the installed one. Returns where
// that can't be done, on a full disk for one: then this process does the removal.
void CSetupApp::RelaunchFromTemp() {
  const std::string program = AppendPath(FolderOrWindows(kTempFolder), kProgramFile);
  if (IsSameFile(program, ModuleFile())) return;  // this is the copy, started by hand
  // The next start deletes the copies, also those of a run that is killed here.
  const auto copy = [](const std::string& from, const std::string& to, CopyMode mode) {
    Succeeds([&] { ScheduleDeleteAtRestart(to); });
    return CopyFile(from, to, mode) == CopyResult::Done;
  };
  if (!copy(ModuleFile(), program, CopyMode::PrivateProgram)) return;
  for (const LanguageEntry& language : engine->languages) {
    const std::string module = LanguageModulePath(ModuleFile(), language.code, false);
    if (FileExists(module))
      copy(module, LanguageModulePath(program, language.code, false), CopyMode::Plain);
  }

  std::vector<std::string> arguments = arguments_;
  arguments.insert(arguments.begin(), "/X");
  ReplaceProcess(program, arguments);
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
  if (storesStatus_) WriteSetupStatus(status);
  return status == status::kSuccess ? 0 : -1;
}

void CSetupApp::ReportSetupError(const CBsrException& error) {
  status = error.code;
  if (error.code == status::kAborted) {
    aborted = true;
    if (const InstallCode last = engine->LastInstallError(); last != InstallCode::None)
      status = static_cast<int>(last);
  }
  const std::string text = MessageOf(error, GetText);
  if (options.errorMessages && !text.empty()) ShowMessage({text, MessageBox::Icon::Error});
}

bool CSetupApp::AskExit() const { return aborted || AskExitSetup(); }

void CSetupApp::Prepare() {
  engine->PrepareInstall();
  Succeeds([this] { WriteInstallFolders(options); });
}

}  // namespace dorwin
