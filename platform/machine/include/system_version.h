// Which operating system the machine stands for. Its registry says so, and an empty one means
// NT 5.0.
#pragma once

#include <string>

#include "registry.h"

namespace platform {

// "CurrentVersion"="5.0" in the first key makes the machine NT. Where only the second key has
// "VersionNumber"="4.10", it is of the 95/98 line.
inline constexpr char kNtVersionKey[] =
    "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows NT\\CurrentVersion";
inline constexpr char kWindowsVersionKey[] =
    "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion";

struct SystemVersion {
  int majorNumber = 5;
  int minorNumber = 0;
  bool isNT = true;

  static SystemVersion Read(const Registry& registry);

  // "C:\WINDOWS\SYSTEM32" on NT, else "C:\WINDOWS\SYSTEM".
  std::string SystemFolder() const;

  bool operator==(const SystemVersion&) const = default;
};

}  // namespace platform
