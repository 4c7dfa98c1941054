// Installs and removes the package. An installation is PrepareInstall, PlanInstall and RunInstall,
// in this order; the wizard may go back and repeat any of them.
//
// TryFolders, RunInstall and RunUninstall change the machine, so the caller holds its lock
// (machine_lock.h) meanwhile. The others may ask the user something, and need no lock.
//
// Each step is told in the summary view, if there is one, and in the log. An error at a file is put
// to the user, or takes a fixed answer when messages are off. A file whose error is ignored is
// rolled back, and the run goes on. So it does after a failed step, such as making the shortcuts.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "desktop.h"
#include "exceptions.h"
#include "file_record.h"
#include "file_table.h"
#include "install_file.h"
#include "older_setups.h"
#include "setup_log.h"
#include "setup_options.h"
#include "temp_folder.h"

namespace dorwin {

struct KeyFiles;

class InstallEngine {
 public:
  // The options must outlive the engine; it sees their changes. `wasInstalled` tells whether the
  // application was there when the run started.
  InstallEngine(const SetupOptions& options, bool wasInstalled);
  InstallEngine(const InstallEngine&) = delete;
  InstallEngine& operator=(const InstallEngine&) = delete;
  ~InstallEngine();

  std::vector<FileTableEntry> files;
  std::vector<LanguageEntry> languages;
  CBsrProgressView* summary = nullptr;

  // Whether the folders can be made: makes them, and takes them away again. These two throw
  // CBsrException with a status.
  void TryFolders();
  // Creates the temporary folder and checks the free space.
  void PrepareInstall();
  // Selects among the listed files by system, tools and languages, and tells the plan.
  void PlanInstall(unsigned tools);

  // These two return the status of a run that came to its end: the install code of the last file
  // that failed, else the code of the first step that failed, else (after installing) that a
  // restart is required, else success. An aborted run throws CBsrException: with status::kAborted
  // if the user did it. Removing what isn't installed returns message::kNotInstalled, unless another
  // run has removed it since this one started: that is a success.
  int RunInstall();
  int RunUninstall();

  bool RestartRequired() const { return restartRequired_; }
  // Whether a file of this run still waits for the machine's start.
  bool AwaitsRestart() const;
  InstallCode LastInstallError() const { return lastInstallError_; }

 private:
  using Step = std::function<void()>;
  // The setup's own program, texts and help, or a key file of the network server.
  struct SupportFile {
    std::string source, target;
    Holder holder = Holder::Nobody;  // of the target
  };

  // install_progress.cpp: telling what happens, and asking about errors.
  void Say(std::string_view text, bool endLine = true);
  void Say(int text, bool endLine = true);
  void Pump();
  void BeginStep(int text);
  bool GuardedStep(int text, int logText, int failureStatus, const Step& step);
  void RecordFailedStep(int failureStatus, const CBsrException& error);
  int RunAbortable(const Step& run);
  void CleanUp();
  Answer ReportInstallError(const CInstallException& error);
  Answer AskAbout(const CInstallException& error);
  InstallCode Attempt(const Step& operation);
  void ReportOnly(const Step& operation);
  bool Record(InstallCode failure);

  // install_plan.cpp
  void SetTargetFolders();
  void SelectSystemFiles();
  void DeselectLanguages();
  void TellSystem();
  void TellLanguages();
  void TellComponents();

  // install_preparation.cpp
  void MakeFolders();
  void RequireFolder(const std::string& folder);
  void UndoFolders();
  void CreateTempFolder();
  void CheckFreeSpace(const std::string& folder, int kilobytes, int text);
  void CopySupportFiles(KeyFiles& keyFiles);
  std::vector<SupportFile> ListSupportFiles(KeyFiles& keyFiles);
  bool ClaimSupportFiles(std::vector<SupportFile>& supportFiles);
  void CopySupportFile(const SupportFile& file);
  void AskForDisk(int disk);
  void CopyToTemp();
  bool CheckTempModules();
  bool CheckInstalledModules();
  int CheckModule(LanguageModules& modules, const std::string& code);
  void RemoveTempFiles();

  // install_engine.cpp
  void InstallAndVerifyFiles(KeyFiles& keyFiles);
  void RegisterInstallation(const KeyFiles& keyFiles);
  void InstallFiles();
  bool ClaimFiles();
  void ReleaseClaims();
  InstallCode InstallOneFile(size_t index, CInstallFile& file);
  InstallCode CompareWithInstalled(size_t index, CInstallFile& file);
  InstallCode PutInPlace(CInstallFile& file);
  InstallCode WorkOnFile(size_t index, InstallCode (InstallEngine::*work)(size_t, CInstallFile&));
  void GainAccess(CInstallFile& file);
  bool DriverMustStay(const CInstallFile& file) const;

  // uninstall.cpp
  void SelectRecordedFiles();
  bool UninstallFiles();
  InstallCode UninstallOneFile(size_t index, CInstallFile& file);
  void ForgetInstallation();
  void RemoveSupportFiles();
  bool RemoveFolders(const std::vector<std::string>& foldersAbove);

  const SetupOptions& options_;
  const bool wasInstalled_;
  SetupLog log_;
  unsigned tools_ = 0;
  std::string installTime_;
  TempFolder tempFolder_;
  std::vector<std::string> createdFolders_;  // by MakeFolders
  std::string diskPath_;                     // of the current disk
  const RecordedNames foundFiles_{kFoundFilesValue}, serverFiles_{kServerFilesValue};
  InstallCode lastInstallError_ = InstallCode::None;
  InstallCode failure_ = InstallCode::None;
  int stepFailure_ = status::kSuccess;
  bool abortable_ = true;  // closing the window ends the run
  bool restartRequired_ = false;
  std::vector<std::string> replacedAtRestart_;
  bool runtimeBusy_ = false;  // NqWin32.dll is in use, and with it the kernel driver
  bool driverShared_ = false, toolsShared_ = false;
};

}  // namespace dorwin
