#include "setup_app.h"

#include <algorithm>
#include <chrono>
#include <iostream>
#include <thread>
#include <utility>

#include "command_line.h"
#include "file_copy.h"
#include "install_folders.h"
#include "install_record.h"
#include "machine.h"
#include "main_window.h"
#include "paths.h"
#include "processes.h"
#include "questions.h"
#include "removal.h"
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
  std::optional<CommandLine> parsed;
  try {
    parsed = ParseCommandLine(GetCommandTail(arguments_), options, reporter);
  } catch (const CBsrException&) {
    ReportException();
  }
  if (parsed && parsed->usageRequested) {
    ShowUsage();
    return end(status::kSuccess);
  }
  StartMachine();  // not needed for the usage
  storesStatus_ = !options.removeMode;
  if (!parsed) return end(status::kBadCommandLine);
  const CommandLine& line = *parsed;
  StoreStatus();
  // Going on would remove the package of the default id, which may not be the one that was meant.
  if (options.removeMode && !line.valid) return end(status::kBadCommandLine);

  // The temporary copy is started only for an application that is installed. Another run may have
  // removed the application since.
  wasInstalled = line.isTemporaryCopy || IsInstalled(options.appId);
  restartDone_ = line.isTemporaryCopy;
  if (!restartDone_) StartOnMachine();
  if (!options.removeMode) {
    if (!FindSetupIni(options)) return end(status::kBadConfiguration);
    // Going on would install the default package, which may not be the one that was meant.
    if (!line.valid) return end(status::kBadCommandLine);
    const bool isSound = ReadSetupIni(options, installation.files);
    for (const std::string& name : options.unknownFiles)
      if (options.errorMessages || !isSound)
        ShowMessage(
            {FormatText(GetText(message::kUnknownFile), {name}), MessageBox::Icon::Warning});
    if (!isSound) return end(status::kBadConfiguration);
    ApplySetupSettings(options, installation.files, installation.languages);
  }

  systemLanguage = PrimaryLanguage(ReadSystemLanguage());
  if (!options.removeMode && options.gui)
    ChooseAtFirst(options, installation.files, installation.languages, systemLanguage);
  if (options.setupLanguageId == 0) options.setupLanguageId = systemLanguage;
  SelectUILanguage(kInternalName, options.setupLanguageId);
  installFolderExists = ReadInstallFolders(options);
  return true;
}

// Every run acts as a start of the machine: it applies the changes that wait for files in use.
// While another run holds the machine's lock, this is postponed until the work begins, and a
// removal is done by this very process instead of a copy.
void CSetupApp::StartOnMachine() {
  MachineLock machine;
  if (!machine.TryTake()) return;
  ApplyRestartOperations();
  restartDone_ = true;
  if (options.removeMode && IsInstalled(options.appId)) RelaunchFromTemp();
}

std::optional<MachineLock> CSetupApp::TakeMachine() {
  using namespace std::chrono_literals;
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kUnnoticed = 300ms, kLongestSilentWait = 45s;
  MachineLock machine;
  const auto start = Clock::now();
  for (bool told = false; !machine.TryTake(); std::this_thread::sleep_for(50ms)) {
    const auto waited = Clock::now() - start;
    if (waited < kUnnoticed) continue;
    if (options.gui) {
      if (!WaitForOtherSetup([&] { return machine.TryTake(); })) return std::nullopt;
      break;
    }
    if (waited > kLongestSilentWait) throw CBsrException(status::kMachineBusy);
    if (options.errorMessages && !std::exchange(told, true))
      std::cerr << GetText(message::kWaitingForOtherSetup) << std::endl;
  }
  if (!std::exchange(restartDone_, true)) ApplyRestartOperations();
  // Without the registry nothing could be recorded.
  if (const std::string fault = RegistryFault(); !fault.empty())
    throw CBsrException(status::kRegistryError, fault);
  return machine;
}

// Replaces the process by a copy of the program, which can delete the installed one. Returns only
// when that fails, for example on a full disk: then this process does the removal.
void CSetupApp::RelaunchFromTemp() {
  const std::string program = AppendPath(FolderOrWindows(kTempFolder), kProgramFile);
  if (IsSameFile(program, ModuleFile())) return;  // this is the copy, started by hand
  // The deletion of the copies at the next start is scheduled first, so that it also covers a run
  // that is killed here. A file that isn't scheduled for deletion is foreign, perhaps of a package
  // that was unpacked there, and is never replaced.
  const auto copy = [](const std::string& from, const std::string& to, CopyMode mode) {
    return FileAfterRestart(to).empty() && Succeeds([&] { ScheduleDeleteAtRestart(to, ""); }) &&
           CopyFile(from, to, mode) == CopyResult::Done && !Failed(NoteFileForRestart(to));
  };
  if (!copy(ModuleFile(), program, CopyMode::PrivateProgram)) return;
  const LanguageModules modules(ModuleFile(), kInternalName, false);
  for (const Language& language : kLanguages) {
    const std::string module = modules.Path(language.code);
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
    silentRun_ = TakeMachine();
    ReadInstallFolders(options);
    if (options.removeMode) {
      status = Removal(options, runReport).Run(wasInstalled);
      if (status == message::kNotInstalled) return ReportSetupError(CBsrException(status));
      return TellSilentEnd();
    }
    for (LanguageEntry& language : installation.languages)
      language.selected |= language.preselected;
    options.chosenTools = options.offeredTools;
    if (!options.serverAsService) options.chosenTools &= ~tool::kService;
    installation.Plan();
    try {
      TryFolders(options);
      installation.Prepare();
    } catch (const CBsrException& error) {
      // Replaces the log of an earlier run, which would be mistaken for that of this one.
      if (SetupLog::IsOwn(SetupLog::PathIn(options.installFolder)) &&
          runReport.log.OpenLog(options.installFolder))
        runReport.LogEnd(error);
      throw;
    }
    status = installation.Run();
    TellSilentEnd();
  } catch (const CBsrException& error) {
    silentRun_.reset();
    ReportSetupError(error);
  }
}

// Reports on standard error: there may be nobody to close a message box.
void CSetupApp::TellSilentEnd() const {
  if (!options.errorMessages || status == status::kSuccess) return;
  if (status == status::kRestartRequired)
    std::cerr << GetText(message::kNeedsRestart) << '\n';
  else if (options.removeMode)
    std::cerr << GetText(message::kNotAllRemoved) << '\n';
  else
    std::cerr << GetText(message::kInstallTitle) << ": " << GetText(message::kFailed) << " ("
              << SetupLog::PathIn(options.installFolder) << ")\n";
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
  StoreStatus();
  return status == status::kSuccess ? 0 : -1;
}

void CSetupApp::StoreStatus() {
  if (storesStatus_ && storedStatus_ != status && WriteSetupStatus(status)) storedStatus_ = status;
}

void CSetupApp::ReportSetupError(const CBsrException& error) {
  status = error.code;
  if (error.code == status::kAborted) {
    aborted = true;
    if (const InstallCode last = runReport.LastInstallError(); last != InstallCode::None)
      status = static_cast<int>(last);
  }
  const std::string text = MessageOf(error, GetText);
  if (options.errorMessages && !text.empty()) ShowMessage({text, MessageBox::Icon::Error});
}

bool CSetupApp::AskExit() const { return aborted || finished || AskExitSetup(); }

void CSetupApp::Prepare() {
  bool adopted = false;
  // If another run holds the machine's lock, the folders can't be tried now. The installation
  // checks them later.
  if (MachineLock machine; machine.TryTake()) {
    adopted = AdoptInstallFolder();
    TryFolders(options);
  }
  if (adopted) TellInstallFolder();
  installation.Prepare();
}

bool CSetupApp::AdoptInstallFolder() {
  SetupOptions stored = options;
  if (!ReadInstallFolders(stored) || !OthersAreInstalled("") ||
      platform::EqualIgnoringCase(stored.installFolder, options.installFolder))
    return false;
  options.installFolder = stored.installFolder;
  options.companyFolder = stored.companyFolder;
  return true;
}

void CSetupApp::TellInstallFolder() const {
  ShowMessage({FormatText(GetText(message::kInstalledElsewhere), {options.installFolder}),
               MessageBox::Icon::Information});
}

}  // namespace dorwin
