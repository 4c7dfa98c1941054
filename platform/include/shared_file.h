// A file that several processes use together: what each lets the others do while it has the file
// open, and locks on single bytes that end with the process.
//
// The modes and the locks on bytes are locks of the open file (F_OFD_SETLK), not of the process.
// Such locks work between two objects of one process, too, and closing one file leaves the locks of
// another alone. They are advisory: nothing stops a program that opens the file without this class.
//
// After fork(), the child can't use a file that was open, and doesn't keep it open: its copy of the
// object may only be closed.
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

  // Makes an empty file and opens it, which excludes all others. A file that has the name is
  // emptied, or replaced if it is write-protected, unless someone has it open.
  void Create(const std::string& path);

  // Reserves a name for a file that is made in several steps, between which nobody has it open:
  // makes an empty file, or takes the one that is there. False when somebody else has reserved the
  // name. The content is written through another object.
  bool Reserve(const std::string& path);

  // Whether this is still the file of that name: nobody has deleted or replaced it since.
  bool IsNamed(const std::string& path) const;
  // Whether the open file has no name any more, because somebody has deleted or replaced it: what
  // is written then is lost. A file that was renamed or moved still has one.
  bool IsNameless() const;
  // Whether another file has the name now. False in doubt, and always beyond local disks: there the system may give one
  // file several inode numbers.
  bool IsReplaced(const std::string& path) const;

  // Whether anyone has the file open now. The question itself doesn't count as a use.
  static bool IsInUse(const std::string& path);
  bool IsOpenElsewhere() const;  // by another object

  void Close();
  bool IsOpen() const { return handle_ >= 0; }

  // Returns how many bytes there were, fewer than asked for only at the end of the file.
  size_t Read(std::span<std::byte> buffer, int64_t position) const;
  void Write(std::span<const std::byte> data, int64_t position) const;

  // Maps a part of the file that is read often. The mapping shows at once what any process writes
  // there. Null when the file is only open for reading, or on a file system that may show changes
  // later.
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
  // Fails (no_space_on_device) when the disk is too full to overwrite these parts. Overwriting
  // takes new space where the file system copies on write, or where the file shares its blocks with
  // a copy. Others may still take the space first.
  void CheckRoomToOverwrite(std::span<const ByteRange> parts) const;

  // False when anyone has locked one of the bytes, this object included. An object that is open for
  // reading takes a shared lock. The bytes may lie beyond the end of the file.
  bool TryLock(int64_t position, int64_t count);
  // Takes a shared lock: others may have one on the same bytes.
  bool TryLockShared(int64_t position, int64_t count);
  // Releases exactly a range that TryLock took; false for any other.
  bool Unlock(int64_t position, int64_t count);
  // Whether someone else has locked one of the bytes.
  bool IsLockedElsewhere(int64_t position, int64_t count) const;
  // The ranges that others have locked there, in no order. Adjacent locks of one object are one
  // range.
  std::vector<ByteRange> FindLocksElsewhere(int64_t position, int64_t count) const;
  // For a file system without locks, where all of these functions fail: from now on, locks are only
  // kept in this object, and exclude nobody else.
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
