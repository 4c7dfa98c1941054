// Files that need more than a copy. Their Install fails with CannotInstall and their Uninstall with
// CannotUninstall, naming the step that failed.
#pragma once

#include "install_file.h"

namespace dorwin {

class RegisteredFile : public CInstallFile {
 public:
  using CInstallFile::CInstallFile;

 private:
  bool NeedsRegistering() const final { return true; }
};

// The kernel driver, which becomes the running service "DUVOKEY".
class CInstallKernelDriver : public RegisteredFile {
 public:
  using RegisteredFile::RegisteredFile;
  bool IsInstalled() const override;
  bool IsForeignOneInstalled() const override;

 private:
  void OnInstall() override;
  void OnUninstall() override;
};

// The VxD, which the driver INF installs on Windows 95.
class CInstallDriverInf : public RegisteredFile {
 public:
  using RegisteredFile::RegisteredFile;
  bool IsInstalled() const override;

 private:
  void OnInstall() override;
  void OnUninstall() override;
};

// The device driver, which the driver INF installs. The key's devices, INF files and class keys of
// earlier versions go first.
class CInstallDeviceInf : public RegisteredFile {
 public:
  using RegisteredFile::RegisteredFile;
  bool IsInstalled() const override;

 private:
  void OnInstall() override;
  void OnUninstall() override;
};

// A library with the functions DllRegisterServer and DllUnregisterServer.
class CInstallSelfRegister : public RegisteredFile {
 public:
  using RegisteredFile::RegisteredFile;
  bool IsInstalled() const override;
  bool IsForeignOneInstalled() const override { return true; }

 private:
  void OnInstall() override;
  void OnUninstall() override;
};

// Where the driver INF lies.
std::string DriverInfPath();

bool HasKernelDriverService();

// False only when a VxD is loaded whose version differs from that of its installed file.
bool IsVxdCurrent();

}  // namespace dorwin
