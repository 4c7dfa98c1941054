// The frame for installing or removing one file: the file is changed whole or stays as it was, and
// one that is in use or read-only is changed only if the user agrees.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "file_table.h"
#include "install_file.h"
#include "run_report.h"

namespace dorwin {

class FileWork {
 public:
  // Returns the code of an error that was ignored, and None after success.
  using Steps = std::function<InstallCode(CInstallFile&)>;

  // The options and the report must outlive this object.
  FileWork(const SetupOptions& options, RunReport& report) : options_(options), report_(report) {}

  // Creates the operation that the kind of file needs, with this application as the owner.
  std::unique_ptr<CInstallFile> MakeOperation(const FileTableEntry& entry,
                                              const std::string& sourceFolder) const;
  // Does the steps for one file and ends them with Finish, or with Rollback after an error: the file
  // is either changed whole or as it was. False when that failed, which the report has recorded.
  bool Run(const FileTableEntry& entry, const std::string& sourceFolder, const Steps& steps);

  // Ignoring that the installed file is read-only clears the mark; ignoring that it is in use defers
  // its change to the next start. Once one file is deferred, the others follow without a question.
  void GainAccess(CInstallFile& file);
  // True for the kernel driver while its runtime is in use: its service can't be stopped then.
  // False when it has no service yet.
  bool DriverMustStay(const CInstallFile& file) const;

 private:
  const SetupOptions& options_;
  RunReport& report_;
  bool runtimeBusy_ = false;  // NqWin32.dll is in use, and with it the kernel driver
};

}  // namespace dorwin
