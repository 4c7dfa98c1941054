#include "file_work.h"

#include "file_record.h"
#include "file_system.h"
#include "install_classes.h"

namespace dorwin {
namespace {

using enum InstallCode;

std::unique_ptr<CInstallFile> MakeForKind(const FileTableEntry& entry, const std::string& from) {
  const std::string &name = entry.name, &to = entry.targetFolder;
  switch (entry.kind) {
    case EntryKind::KernelDriver:
      return std::make_unique<CInstallKernelDriver>(name, from, to);
    case EntryKind::DeviceDriver:
      return std::make_unique<CInstallDeviceInf>(name, from, to);
    case EntryKind::Vxd:
      return std::make_unique<CInstallDriverInf>(name, from, to);
    case EntryKind::SelfRegistering:
      return std::make_unique<CInstallSelfRegister>(name, from, to);
    default:
      return std::make_unique<CInstallFile>(name, from, to);
  }
}

}  // namespace

std::unique_ptr<CInstallFile> FileWork::MakeOperation(const FileTableEntry& entry,
                                                      const std::string& sourceFolder) const {
  std::unique_ptr<CInstallFile> file = MakeForKind(entry, sourceFolder);
  file->SetOwner(options_.appId);
  return file;
}

bool FileWork::Run(const FileTableEntry& entry, const std::string& sourceFolder,
                   const Steps& steps) {
  const std::unique_ptr<CInstallFile> file = MakeOperation(entry, sourceFolder);
  const auto undo = [&] {
    file->Rollback();
    if (entry.isForeign) GiveBack(file->TargetPath());
  };
  try {
    const InstallCode failure = steps(*file);
    if (failure == None)
      report_.Attempt(
          [&] { file->Finish(); });  // a backup that stays is no reason to undo the file
    else
      undo();
    return report_.Record(failure);
  } catch (const std::exception&) {
    undo();
    throw;
  }
}

void FileWork::GainAccess(CInstallFile& file) {
  const auto check = [&] {
    try {
      if (FileExists(file.TargetPath())) file.CheckAccess();
    } catch (const CInstallException& error) {
      if (error.code != InUse || !report_.restartRequired) throw;
      file.restartNeeded = true;
    }
  };
  InstallCode ignored = report_.Attempt(check);
  if (ignored == ReadOnly) {
    file.ClearReadOnly();
    ignored = report_.Attempt(check);  // it may be in use as well
  }
  file.restartNeeded |= ignored == InUse;
  runtimeBusy_ |= file.restartNeeded && file.NameIs("NQWIN32.DLL");
}

bool FileWork::DriverMustStay(const CInstallFile& file) const {
  return runtimeBusy_ && file.NameIs("DUVOKEY.SYS") && HasKernelDriverService();
}

}  // namespace dorwin
