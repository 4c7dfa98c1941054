// Removes a package. Each file loses the application as an owner, and is deleted when no other owner is
// left. The settings and folders go only with the last application.
#pragma once

#include "file_table.h"
#include "file_work.h"
#include "run_report.h"

namespace dorwin {

class Removal {
 public:
  // The options and the report must outlive the removal.
  Removal(const SetupOptions& options, RunReport& report) : options_(options), report_(report) {}

  // Returns the status, or throws (RunReport::Run); the caller holds the machine's lock
  // (machine_lock.h). `wasInstalled` tells whether the application was there when the program
  // started: if not, the status is message::kNotInstalled. If it was there and is gone now, another
  // run has removed it, which counts as success.
  int Run(bool wasInstalled);

 private:
  void RemovePackage();
  bool RemoveFiles();
  void TellRemains(bool remains);
  InstallCode RemoveOneFile(size_t index, CInstallFile& file);

  const SetupOptions& options_;
  RunReport& report_;
  FileWork work_{options_, report_};
  std::vector<FileTableEntry> files_ = BuildFileTable();
  bool driverShared_ = false, toolsShared_ = false;  // with other applications
  bool toldRemains_ = false;
};

}  // namespace dorwin
