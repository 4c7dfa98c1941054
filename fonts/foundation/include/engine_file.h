// Files on disk. Functions report failure by their results; only lack of memory throws.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "engine_memory.h"

namespace kerjet {

struct FileStatus {
  uint64_t length = 0;
  int64_t time = 0;  // of the last write, in nanoseconds since 1970
  uint64_t device = 0, inode = 0;
  bool isFolder = false;
  bool isRegular = false;

  bool operator==(const FileStatus&) const = default;
};

// Follows symbolic links. Nothing when there is no such file.
std::optional<FileStatus> GetFileStatus(const char* path);
std::optional<FileStatus> GetFileStatus(const char* name, int folderDescriptor);

int64_t FileTimeNow();

class KJFile {
 public:
  enum class Mode {
    Read,
    CreateNew,         // to read and write; fails when the name is taken
    CreateNewPrivate,  // the same, for the owner's eyes only
  };

  KJFile() = default;
  KJFile(const KJFile&) = delete;
  KJFile& operator=(const KJFile&) = delete;
  ~KJFile() { Close(); }

  // Regular files only. Creating makes the missing folders of the path first.
  bool Open(const char* path, Mode mode = Mode::Read);
  bool Close();  // false when written data may be lost

  const FileStatus& StatusAtOpen() const { return status_; }
  int Descriptor() const { return descriptor_; }

  uint64_t GetLength() const;
  uint64_t GetPosition() const { return position_; }
  void Seek(uint64_t position) { position_ = position; }
  size_t Read(std::span<uint8_t> buffer);  // short at the end of the file and on failure
  bool Write(std::span<const uint8_t> bytes);

 private:
  int descriptor_ = -1;
  uint64_t position_ = 0;
  FileStatus status_;
};

// Nothing when the file can't be read or is longer than `limit`.
std::optional<String> ReadWholeFile(const char* path, size_t limit, FileStatus* status = nullptr);

// Replaces the file atomically: readers see the old contents or the new. `time` becomes the time of
// its last write. False for a path that names a device, which is left alone.
bool ReplaceFile(const String& path, std::string_view contents, int64_t time);

bool CreateFolderChain(std::string_view folder);

String JoinPath(std::string_view folder, std::string_view name);
std::string_view FolderOf(std::string_view path);
// Absolute, without "." components and doubled or trailing slashes. Links stay as they are.
String FullPath(std::string_view path);
String CurrentFolder();  // empty when it can't be told

}  // namespace kerjet
