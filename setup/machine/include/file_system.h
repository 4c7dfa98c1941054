// The machine's files, by drive path. Every change to a file goes through here, and is refused
// unless its path lies on C: (drive_path.h): this is what confines the setup to the machine's root.
//
// A relative path starts from the current folder. A file or folder without the owner's write bit is
// read-only, for the superuser too. A file is in use while somebody holds a `flock` on it or runs
// it.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "file_descriptor.h"
#include "system_error_code.h"

namespace dorwin {

// The machine's own drive, and the host's files, for reading only.
inline constexpr char kSystemDrive[] = "C:\\", kHostDrive[] = "Z:\\";

// The drive path of the process's current folder, and a path made full against it.
std::string CurrentFolder();
std::string FullPath(std::string_view path);

// Whether the path, as it is written, is a full path on C:.
bool IsOnSystemDrive(std::string_view path);

// Whether the path leads through the folder, which may be a drive's root. Looks at no file.
bool IsInFolder(std::string_view path, std::string_view folder);

// The path on the host; empty when the path is refused.
std::string HostPath(std::string_view path);

enum class FileKind { Regular, Folder, Special };

struct FileInfo {
  FileKind kind;
  bool readOnly;
  uint64_t size;
  timespec written;
};

SystemError GetFileInfo(std::string_view path, FileInfo& info);
bool FileExists(std::string_view path);  // and is no folder
bool FolderExists(std::string_view path);
bool IsSameFile(std::string_view a, std::string_view b);
bool IsInUse(std::string_view path);
// Identifies a file and its content. Another file under the same name has another stamp, and so has
// the same file after a change. A file that is moved keeps its stamp. Empty when there is no such
// file.
std::string FileStamp(std::string_view path);
// Whether the file has this stamp. If the whole machine has been moved, copied or restored from a
// backup since, the same size and time are enough.
bool HasStamp(std::string_view path, std::string_view stamp);
// To be called when no stamp is kept any more. Deletes the file by which HasStamp knows the machine: should a backup
// that has it be put back, it is a new file.
void EndStamps();

enum class FileAccess { Read, ReadWrite };
enum class Disposition { OpenExisting, OpenAlways, CreateNew, CreateAlways };

// Opens regular files only. Reading is always shared. Writing needs a file that isn't in use, and
// keeps it in use.
SystemError OpenFile(std::string_view path, FileAccess access, Disposition disposition,
                     platform::FileDescriptor& file);

// Refuses a folder.
SystemError SetReadOnly(std::string_view path, bool readOnly);

// Refuses a file that is read-only or in use.
SystemError RemoveFile(std::string_view path);

// Moves a file, even one in use. With IfExists::Replace the target is replaced in one step.
enum class IfExists { Fail, Replace };
SystemError MoveFile(std::string_view from, std::string_view to, IfExists ifExists);

// Keeps the old content of a file that is about to be replaced under a new name; MoveFile puts it
// back. Where the host has hard links the file keeps its old name too, so that a kill can't leave
// that name without a file.
SystemError BackUpFile(std::string_view path, std::string_view backup);

SystemError MakeFolder(std::string_view path);
SystemError RemoveEmptyFolder(std::string_view path);

struct FolderEntry {
  std::string name;
  FileKind kind;  // a symbolic link is special
};

// Adds the entries that match, sorted by name and without "." and "..". The pattern has "*" and "?"
// and ignores case; "*.*" matches every name.
SystemError ListFolder(std::string_view folder, std::string_view pattern,
                       std::vector<FolderEntry>& entries);

// The number of bytes that can still be written there; nothing when it is unknown.
std::optional<uint64_t> FreeSpace(std::string_view path);

}  // namespace dorwin
