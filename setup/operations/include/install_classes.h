// Files that need more than a copy. Their Install fails with CannotInstall and their Uninstall with
// CannotUninstall, naming the step that failed.
#pragma once

#include "install_file.h"

namespace dorwin {

// Becomes the running service "DUVOKEY".
class CInstallKernelDriver : public CInstallFile {
 public:
  using CInstallFile::CInstallFile;

 private:
  void OnInstall() override;
  void OnUninstall() override;
};

// The VxD, which the driver INF installs on Windows 95.
class CInstallDriverInf : public CInstallFile {
 public:
  using CInstallFile::CInstallFile;

 private:
  void OnInstall() override;
  void OnUninstall() override;
};

// The device driver, which the driver INF installs. The key's devices, INF files and class keys of
// earlier versions go first.
class CInstallDeviceInf : public CInstallFile {
 public:
  using CInstallFile::CInstallFile;

 private:
  void OnInstall() override;
  void OnUninstall() override;
};

// A library with the functions DllRegisterServer and DllUnregisterServer.
class CInstallSelfRegister : public CInstallFile {
 public:
  using CInstallFile::CInstallFile;

 private:
  void OnInstall() override;
  void OnUninstall() override;
};

// False only when a VxD is loaded whose version differs from that of its installed file.
bool IsVxdCurrent();

}  // namespace dorwin
