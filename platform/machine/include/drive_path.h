// Paths with a drive letter, and the host files that they name.
//
// C: is the folder "C" of the machine's root. Z: is the host's whole file system, for reading only.
// There are no other drives. Both "\" and "/" separate names, ".." stops at the drive, and a name
// is found ignoring case (the exact spelling first) or else kept as written. No symbolic link on C:
// is followed, so a path on C: can't lead out of the root. Texts are UTF-8.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

inline constexpr char kWindowsFolder[] = "C:\\WINDOWS";

// The path with drive, without "." and "..", and with single backslashes: "C:\A\b.txt". A relative
// path starts from `base`, which is a full path itself. Looks at no file. A network path
// ("\\server\share") is returned as it is.
std::string FullDrivePath(std::string_view path, std::string_view base = "C:\\");

struct ResolvedPath {
  enum class State {
    Exists,
    NameMissing,    // its folder exists: it can be created
    FolderMissing,  // a folder on the way is missing, or is a file
    Link,           // refused: a symbolic link on C:, on the way or at the end
    BadDrive,       // refused: neither C: nor Z:, or a zero byte in the path
  };

  State state = State::BadDrive;
  std::string host;       // empty when refused
  bool writable = false;  // lies on C:
};

// Finds the host file of a drive path. A path without drive starts from "C:\".
ResolvedPath ResolveDrivePath(std::string_view path);

// The host path, existing or not, for a path that a library found in the registry or in a profile
// file. One that begins with "/" is a host path already. Nothing when the path is refused.
std::optional<std::string> HostPathOf(std::string_view storedPath);

// The drive path of a host path: on C: when it lies there, else on Z:. A relative host path starts
// from the current folder of the process.
std::string DrivePathOf(const std::string& hostPath);

}  // namespace platform
