// A file that several processes use together: what each lets the others do while it has the file
// open, and locks on single bytes that end with the process.
//
// Both rest on locks of the open file, so they work between the files that one process opens too,
// and closing one file leaves the locks of another alone. They bind only those who ask: nothing
// stops a program that opens the file without this class.
//
// A process that is forked off can't use a file that was open then, and doesn't keep it open: its copy of
// the object may only be closed.
//
// Failures are std::system_error. Once open, an object serves several threads.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "file_mapping.h"

namespace platform {
inline namespace quennel {

class SharedFile {
 public:
  enum class Access { Read, ReadWrite };
  enum class Others { Nothing, Read, Write, ReadWrite };  // what they may do meanwhile

  SharedFile() = default;
  SharedFile(const SharedFile&) = delete;
  SharedFile& operator=(const SharedFile&) = delete;
  ~SharedFile() { Close(); }

  // Fails with std::errc::text_file_busy when someone has the file open in a way that excludes
  // this one.
  void Open(const std::string& path, Access access, Others others);

  // Makes an empty file, of others untouched until it is closed. It replaces one of that name,
  // though write-protected, unless someone has that open.
  void Create(const std::string& path);

  // Takes a name for a file that is made in several steps, between which nobody has it open: makes an empty
  // one, or takes the one that is there. False when somebody else has reserved it. Whoever makes the file
  // opens it by another object.
  bool Reserve(const std::string& path);

  // Whether this is still the file of that name: nobody has deleted or replaced it since.
  bool IsNamed(const std::string& path) const;
  // Whether it has no name at all any more, as after somebody has deleted or replaced it. What is written then
  // is lost. A file that was renamed or moved has one.
  bool IsNameless() const;

  // Whether anyone has the file open now. Nobody notices the question.
  static bool IsInUse(const std::string& path);
  bool IsOpenElsewhere() const;  // by another object

  void Close();
  bool IsOpen() const { return handle_ >= 0; }

  // Returns how many bytes there were, fewer than asked for only at the end of the file.
  size_t Read(std::span<std::byte> buffer, int64_t position) const;
  void Write(std::span<const std::byte> data, int64_t position) const;

  // A place that is read often: what any process writes there shows at once. Null when the file is
  // only open for reading, or on a file system that may show it later.
  std::unique_ptr<FileMapping> Map(int64_t position, size_t size) const;

  uint64_t GetNumber() const;  // tells the file from the others of its file system

  int64_t GetSize() const;
  // Growing takes the space on the disk at once where the file system can: later writes there don't
  // fail for want of it.
  void SetSize(int64_t size) const;
  void Sync() const;

  struct ByteRange {
    int64_t start, end;
  };
  // Fails (no_space_on_device) when these parts can't be written anew for want of space. That takes
  // some where the file system writes all changes elsewhere, or the file shares its blocks with a
  // copy. Others may still take the space first.
  void CheckRoomToOverwrite(std::span<const ByteRange> parts) const;

  // False when anyone holds one of the bytes, this object included. An object opened for reading
  // excludes writers only. Bytes may lie beyond the end of the file.
  bool TryLock(int64_t position, int64_t count);
  // The same, but others may have such a lock there, too.
  bool TryLockShared(int64_t position, int64_t count);
  // Exactly a range that TryLock took; false for any other.
  bool Unlock(int64_t position, int64_t count);
  // Whether someone else has one of the bytes.
  bool IsLockedElsewhere(int64_t position, int64_t count) const;
  // What others have locked there, in no order. One who has neighbouring bytes has one range.
  std::vector<ByteRange> FindLocksElsewhere(int64_t position, int64_t count) const;
  // For a file system without locks, where all of these fail: from now on they know this object alone.
  void LockOnlyHere() { locksOnlyHere_ = true; }

 private:
  void OpenHandle(const std::string& path, Access access, int flags);
  bool Announce(Others others);
  bool TryLock(short type, int64_t position, int64_t count);

  int handle_ = -1;
  Access access_ = Access::Read;
  std::mutex mutex_;                   // for locked_
  std::map<int64_t, int64_t> locked_;  // end of each range by its start
  bool locksOnlyHere_ = false;
  mutable std::atomic<int64_t> fileSystem_ = 0;  // its type, once it was asked for
};

}  // namespace quennel
}  // namespace platform
