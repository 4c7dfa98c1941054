// The failure of an install operation. It isn't derived from CBsrException: code that has to stop
// both must catch both.
#pragma once

#include <exception>
#include <string>

namespace dorwin {

// Code N is shown as the message 11000 + N.
enum class InstallCode {
  None = 0,
  Shared = 5,
  Internal = 100,
  WrongSystem = 106,
  InvalidParameter = 107,
  NotImplemented = 108,
  Cancelled = 109,
  RegistryRead = 111,
  RegistryWrite = 112,
  InUse = 200,
  ReadOnly = 201,
  AccessDenied = 202,
  CannotRename = 203,
  CannotCopy = 204,
  CannotDelete = 205,
  CannotMove = 206,
  NotFound = 208,
  NoKernelDriver = 209,
  CannotCreate = 210,
  CannotInstall = 211,
  CannotUninstall = 212,
  Corrupt = 213,
  WrongProcessor = 214,
  TargetNewer = 230,
  ModuleOutOfDate = 231,
};

class CInstallException : public std::exception {
 public:
  explicit CInstallException(InstallCode installCode, std::string firstText = {},
                             std::string secondText = {})
      : code(installCode), first(std::move(firstText)), second(std::move(secondText)) {}
  const char* what() const noexcept override { return "an install operation failed"; }

  InstallCode code;
  std::string first;   // as a rule the path that the message names
  std::string second;  // a second path, or a detail
  // For TargetNewer: the versions of the source (`first`) and of the target (`second`).
  std::string firstVersion, secondVersion;
};

}  // namespace dorwin
