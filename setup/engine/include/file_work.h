// What installing and removing a file have in common: it is changed whole or left as it was, and one that
// is in use or read-only is changed with the user's leave.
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

  // Both must outlive the work.
  FileWork(const SetupOptions& options, RunReport& report) : options_(options), report_(report) {}

  // The operation for the kind of file, owned by the application.
  std::unique_ptr<CInstallFile> MakeOperation(const FileTableEntry& entry,
                                              const std::string& sourceFolder) const;
  // Does the steps for one file and ends them with Finish, or with Rollback after an error: the file
  // is either changed whole or as it was. False when that failed, which the report has recorded.
  bool Run(const FileTableEntry& entry, const std::string& sourceFolder, const Steps& steps);

  // Ignoring that the installed file is read-only clears the mark; ignoring that it is in use defers
  // its change to the next start. Once one file is deferred, the others follow without a question.
  void GainAccess(CInstallFile& file);
  // The kernel driver can't be stopped while its runtime is in use. A service that doesn't exist is made.
  bool DriverMustStay(const CInstallFile& file) const;

 private:
  const SetupOptions& options_;
  RunReport& report_;
  bool runtimeBusy_ = false;  // NqWin32.dll is in use, and with it the kernel driver
};

}  // namespace dorwin
