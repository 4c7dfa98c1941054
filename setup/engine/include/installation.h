// Installs a package: Prepare and Plan, in any order, then Run; the wizard may go back and repeat any of
// them. Run changes the machine, so the caller holds its lock (machine_lock.h) meanwhile. The others
// may ask the user something, and need no lock.
#pragma once

#include <string>
#include <vector>

#include "file_table.h"
#include "file_work.h"
#include "run_report.h"
#include "temp_folder.h"

namespace dorwin {

struct KeyFiles;

class Installation {
 public:
  // The options and the report must outlive the installation. Later changes of the options take
  // effect.
  Installation(const SetupOptions& options, RunReport& report)
      : options_(options), report_(report) {}
  ~Installation() { RemoveTempFiles(); }

  std::vector<FileTableEntry> files = BuildFileTable();
  std::vector<LanguageEntry> languages = BuildLanguageTable();

  // Creates the temporary folder and checks the free space. Throws CBsrException with a status.
  void Prepare();
  // Selects among the listed files by system, chosen tools and languages, and writes the plan to
  // the report.
  void Plan();
  // Returns the status, or throws (RunReport::Run). A first installation that is aborted before any file
  // is in place leaves nothing.
  int Run();

  // Whether a file of this run still waits for the machine's start.
  bool AwaitsRestart() const;

 private:
  void InstallPackage();
  void CleanUp();
  void CreateTempFolder();
  void RemoveTempFiles();

  void InstallAndVerifyFiles(KeyFiles& keyFiles);
  void CopyToTemp();
  void InstallFiles();
  bool ClaimFiles();
  void ReleaseClaims();
  InstallCode InstallOneFile(const FileTableEntry& entry, CInstallFile& file);
  InstallCode CompareWithInstalled(const FileTableEntry& entry, CInstallFile& file,
                                   Verdict& verdict);
  InstallCode KeepInstalled(const FileTableEntry& entry, CInstallFile& file);
  InstallCode ReplaceInstalled(const FileTableEntry& entry, CInstallFile& file);
  void NoteWaiting(const CInstallFile& file);
  InstallCode PutInPlace(CInstallFile& file);
  void RegisterInstallation(const KeyFiles& keyFiles);

  const SetupOptions& options_;
  RunReport& report_;
  FileWork work_{options_, report_};
  std::string installTime_;
  TempFolder tempFolder_;
  std::string diskPath_;                        // of the current disk
  std::vector<std::string> replacedAtRestart_;  // paths of installed files that were in use
};

}  // namespace dorwin
