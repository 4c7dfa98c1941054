// Replaces a file whole. The new content is written beside the old file and takes its name when it
// is complete, so that a reader, a full disk or a kill never meets half of it:
//
//   FileReplacement file(path, FileReplacement::Devices::AreRefused);
//   file.Write(text);
//   if (const std::error_code error = file.Finish()) ...
//
// An existing file keeps its owner and mode, and a link goes on pointing to it. One that its owner
// may not write is refused.
#pragma once

#include <string>
#include <string_view>
#include <system_error>

#include "file_descriptor.h"

namespace platform {
inline namespace quennel {

class FileReplacement {
 public:
  // How to treat a path that names a device or a pipe, which must never be replaced by a file.
  enum class Devices {
    AreRefused,
    AreWritten,  // for output whose place the user chose. /dev/stdout is continued, file or not
  };

  // Errors are kept for Finish; what is written after one is ignored.
  FileReplacement(const std::string& path, Devices devices);
  ~FileReplacement();  // without Finish, the old file stays
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  void Write(std::string_view bytes);
  int Descriptor() const { return file_.Get(); }  // of the new file; negative if it can't be made

  // Waits until all that was written is on the disk. Without it a power failure soon after Finish may
  // leave an empty file, so whatever can't be made again needs it.
  void Sync();
  std::error_code Finish();

 private:
  void Open(const std::string& path, Devices devices);

  FileDescriptor file_;
  std::string target_;      // empty: written in place
  std::string unfinished_;  // the new file's name until it is complete
  std::error_code error_;
};

// Writes all at once, and on the disk before the file gets its name.
std::error_code ReplaceFile(const std::string& path, std::string_view bytes,
                            FileReplacement::Devices devices);

// A text that is the same for all names of a file: other paths, symbolic and hard links. A file
// that isn't there yet has one, too. Programs compare the identities of input and output, so that
// they don't overwrite what they read.
std::string FileIdentity(const std::string& path);

// Gives an open file the owner, group and mode of the file at `original`, as far as this user may;
// its own user can always write it. Where the mount decides on rights, they stay as they are. False when the
// original can't be read, or the disk fails.
bool TakeRights(int file, const std::string& original);

// Whether a killed process may have left `name` when it replaced the file `replaced` of the same
// folder.
bool IsUnfinishedReplacement(std::string_view name, std::string_view replaced);
// Deletes what killed processes left when they replaced the file at `path`. Replacements that are
// being written, by processes of this machine or of others, stay.
void RemoveAbandonedReplacements(const std::string& path);

}  // namespace quennel
}  // namespace platform
