// A file's name and, while it is open, its handle. Every failure is a CBsrFileException.
#pragma once

#include <cstdint>
#include <ctime>
#include <span>
#include <string>

#include "file_system.h"

namespace dorwin {

class CBsrFile {
 public:
  explicit CBsrFile(std::string name = {}) : name_(std::move(name)) {}

  const std::string& GetName() const { return name_; }
  bool IsOpen() const { return static_cast<bool>(handle_); }
  const platform::FileDescriptor& Handle() const { return handle_; }

  // Open and Create differ in the message of their failure, and in what they do by default.
  void Open(FileAccess access, Disposition disposition = Disposition::OpenExisting);
  void Create(Disposition disposition = Disposition::CreateAlways);
  // Closing a file that isn't open is an error.
  void Close();
  // Closes, if open, and forgets the name.
  void Clear() { *this = CBsrFile(); }

  // Fewer bytes than asked for only at the end of the file.
  size_t Read(std::span<char> buffer);
  // A little-endian number of up to four bytes, all of which must be there.
  uint32_t ReadValue(size_t size);
  void Write(std::string_view bytes);
  void ZeroFill(uint64_t size);
  // Ends the file at the current position.
  void Truncate();
  // Waits until the content is on the disk. False when that fails.
  bool Flush();

  struct Times {
    timespec accessed, written;
  };
  Times GetTimes() const;
  void SetTimes(const Times& times);

  // The operations from here on need only the name, not an open file.
  FileInfo GetAttributes() const;
  void SetAttributes(bool readOnly);
  // False for a missing file, unless it must exist.
  bool Delete(bool mustExist = false);
  // Renames the file within its folder: only the file name of `newName` counts.
  void Rename(const std::string& newName);
  // Overwrites the content with zeros and leaves an empty file of 1980 under a temporary name,
  // which becomes this object's. False for a missing file.
  bool Wipe();

 private:
  void Check(SystemError error, int messageNumber) const;
  void Check(bool hostCallSucceeded, int messageNumber) const;

  std::string name_;
  platform::FileDescriptor handle_;
};

}  // namespace dorwin
