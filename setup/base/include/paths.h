// Paths as texts. "\" separates names, and "/" is accepted. file_system.h has FileExists,
// FolderExists, CurrentFolder and FullPath.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "file_system.h"

namespace dorwin {

inline constexpr size_t kMaxPath = 4096;  // in bytes, with a terminating zero, as on the host

// The parts of a path, as bits.
enum : unsigned {
  kExtension = 1,  // with its dot
  kName = 2,
  kFolder = 4,
  kDrive = 8,  // "X:" or "\\server\share"
  kFileName = kName | kExtension,
  kParentFolder = kDrive | kFolder,
  kAllButExtension = kDrive | kFolder | kName,
};

// Where one part starts.
size_t FindPart(std::string_view path, unsigned part);
// The span from the first to the last selected part. A folder at its end loses its separator,
// unless it is the root.
std::string PathPart(std::string_view path, unsigned selection);

// The path and the pieces, with a backslash wherever a separator is missing.
std::string AppendPath(std::string path, std::string_view piece);
std::string AppendPath(std::string path, std::string_view subfolder, std::string_view piece);
// Likewise, but without a separator when either is empty.
std::string JoinParts(const std::string& first, std::string_view second);
// Adds an extension, with its dot, where the path has none.
std::string AddExtension(std::string path, std::string_view extension);
// A path with a drive as it is; any other joined to the base, with "." and ".." resolved. Throws
// std::bad_alloc for a base beyond kMaxPath.
std::string RelativeTo(const std::string& path, std::string_view base);

// The new path of a file after the folder `from` was moved to `to`. Nothing when the file isn't in
// that folder.
std::optional<std::string> PathAfterMove(const std::string& path, const std::string& from,
                                         const std::string& to);

// The path of a 16-bit sibling, before its "16": the name cut to six characters less trailing
// digits, without extension.
std::string Name16(std::string_view path);

// Quotes a path that holds a blank, as a command line needs it; and removes the quotes.
std::string QuotedIfNeeded(const std::string& path);
std::string Unquoted(const std::string& path);

enum : unsigned {
  kRelativeForm = 0x200,  // relative to the current folder; an empty path shows "<none>"
  kUnquotedForm = 0x400,
};
// A path for messages. Beyond `maximum` characters (0: no limit) leading folders give way to
// "\...".
std::string DisplayForm(std::string_view path, size_t maximum, unsigned flags);

std::string WindowsFolder();
std::string SystemFolder();
std::string ModuleFile();  // the running program
std::string ComputerName(bool withBackslashes);

// Passes over folders that exist or are denied; any other failure is a CBsrFileException.
void CreateFolderChain(const std::string& path);
// Creates an empty file of a new name in the folder and returns its path, or throws
// CBsrFileException.
std::string TempFileName(const std::string& folder);

}  // namespace dorwin
