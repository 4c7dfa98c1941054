// The file of a database: a SharedFile that throws the engine's errors, and waits for locks that
// other processes hold.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "krv_exception.h"
#include "shared_file.h"

namespace krv {

// Thrown when the file can't grow: the disk is full, or the user's quota or the largest file size
// is reached. Existing content can still be overwritten.
class EKRVDiskFull : public EKRVWriteFailure {
  using EKRVWriteFailure::EKRVWriteFailure;
};

class TKRVDatabaseFile {
 public:
  using Access = platform::SharedFile::Access;
  using Others = platform::SharedFile::Others;

  // Makes an empty file, opened exclusively. It replaces a file of that name unless that is open
  // elsewhere. Throws when it can't (DatabaseFileNotCreated) and for an empty name
  // (DatabaseFileNameBlank).
  void CreateFile(const std::string& fileName);
  void OpenFile(const std::string& fileName, Access access,
                Others others);  // DatabaseFileNotOpened

  // All or nothing: the caller's `errorCode` is raised when there are fewer bytes.
  void ReadBuffer(std::span<std::byte> buffer, int32_t errorCode, int64_t position);
  // Functions that change the file throw an EKRVWriteFailure, on a full disk an EKRVDiskFull.
  void WriteBuffer(std::span<const std::byte> data, int32_t errorCode, int64_t position);

  std::unique_ptr<platform::FileMapping> Map(int64_t position, size_t size) const {
    return file_.Map(position, size);
  }

  uint64_t GetNumber() const { return file_.GetNumber(); }
  bool IsNamed() const { return file_.IsNamed(name_); }  // else it was deleted or replaced since
  // RequireName throws DatabaseFileGone when this file was deleted, or another one has its name now: later changes would be
  // lost. RequirePlace throws it only in the second case.
  void RequireName() const;
  void RequirePlace() const;

  int64_t GetSize();           // DatabaseFileSizeUnknown
  void SetSize(int64_t size);  // DatabaseFileNotTruncated; growing reserves the space
  void FlushFileBuffers();     // DatabaseFileNotFlushed
  // Throws (SavePage) where overwriting these parts takes new room, which the disk doesn't have.
  void CheckRoomToOverwrite(std::span<const platform::SharedFile::ByteRange> parts);

  // Locks on bytes, which exclude all others that have the file open, and this object itself. On a
  // file system without such locks they hold only within this object, and don't keep processes
  // apart.
  bool HasLocks() const { return hasLocks_ != false; }  // as found by the first that was tried
  bool LockByte(int64_t position, int64_t count = 1);
  bool LockShared(int64_t position, int64_t count);  // others may have such a lock there, too
  bool UnlockByte(int64_t position, int64_t count = 1);
  bool IsLockedElsewhere(int64_t position, int64_t count);  // by another object
  bool IsOpenElsewhere();
  std::vector<platform::SharedFile::ByteRange> FindLocksElsewhere(int64_t position, int64_t count);

  // Where the database begins: behind other data, if it was appended to some. 0 when there is none.
  int64_t FindSignature();

  const std::string& FileName() const { return name_; }

 private:
  template <class Action>
  bool Locking(Action action);

  platform::SharedFile file_;
  std::string name_;
  std::optional<bool> hasLocks_;
};

}  // namespace krv
