// A buffered file. One buffer holds either bytes that were read ahead, or accepted bytes that the
// system has not taken yet. These stay until it takes them: on a full disk a write fails, and the
// same write succeeds later without a gap or a repetition.

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <utility>

#include "errors.h"
#include "memory.h"
#include "standard_streams.h"
#include "stores.h"

namespace binder {
namespace {

class FileStore;

// The list of open files. Their buffers are written at the latest when the binder stops or the
// program exits, since nobody can release a stream after that.
struct OpenFiles {
  std::mutex lock;
  FileStore* first = nullptr;

  void Flush();
  ~OpenFiles() { Flush(); }
};
OpenFiles openFiles;

class FileStore : public Store {
 public:
  FileStore(const char* name, const char* mode) : opened_(Open(name, mode)) {
    if (!opened_) {
      whyNot_.append(name).append(" could not be opened: ").append(std::strerror(errno));
      return;
    }
    file_ = fileno(opened_);
    isWritable_ = (fcntl(file_, F_GETFL) & O_ACCMODE) != O_RDONLY;
    const off_t position = lseek(file_, 0, *mode == 'a' ? SEEK_END : SEEK_CUR);
    appends_ = *mode == 'a' && position >= 0;
    position_ = std::max<int64_t>(position, 0);  // a pipe has none
    const std::lock_guard guard(openFiles.lock);
    Link(openFiles.first);
  }
  FileStore(const FileStore&) = delete;
  FileStore& operator=(const FileStore&) = delete;
  ~FileStore() override {
    if (!opened_) return;
    {
      const std::lock_guard guard(openFiles.lock);
      Unlink();
    }
    FlushAtEnd();
    if (std::fclose(opened_) != 0) Report(kWriteError);
  }

  size_t Read(int64_t position, std::span<std::byte> bytes) override {
    if (!opened_) return 0;
    Flush();
    size_t count = 0;
    while (count < bytes.size()) {
      const std::span<std::byte> rest = bytes.subspan(count);
      const int64_t from = position + static_cast<int64_t>(count);
      size_t got = ReadBuffer(from, rest);
      if (!got && rest.size() >= kBuffer) {
        got = ReadFile(from, rest);
      } else if (!got) {
        FillBuffer(from);
        got = ReadBuffer(from, rest);
      }
      if (!got) break;
      count += got;
    }
    return count;
  }

  int64_t Write(int64_t position, std::span<const std::byte> bytes) override {
    if (!opened_) ThrowMisuse(whyNot_.c_str());
    if (bytes.empty()) return position;
    if (!isWritable_) throw HVNException(kWriteError);
    const bool goesOn = isAccepted_ && (appends_ || position == BufferEnd());
    if (!goesOn || length_ + bytes.size() > kBuffer) {
      Flush();
      length_ = 0;
      start_ = appends_ ? End() : position;
    }
    if (bytes.size() > kBuffer) {
      WriteWhole(start_, bytes);
      return position_;
    }
    std::memcpy(buffer_ + length_, bytes.data(), bytes.size());
    length_ += bytes.size();
    isAccepted_ = true;
    return BufferEnd();
  }

  int64_t End() override {
    if (!opened_) return 0;
    Flush();
    const off_t end = lseek(file_, 0, SEEK_END);
    if (end < 0) throw HVNException(kInvalidMark);
    return position_ = end;
  }

  // A file may be written beyond its end.
  bool IsValidPosition(int64_t position) override { return position >= 0; }

  int64_t Position() const { return position_; }

  // Flushes for the last time. A failure can only be reported to the host's callback.
  void FlushAtEnd() {
    const bool isWritten = ResultOr(false, [this] {
      Flush();
      return true;
    });
    if (!isWritten) Report(kWriteError);
  }
  void Unlink() {
    if (!link_) return;
    *link_ = next_;
    if (next_) next_->link_ = link_;
    link_ = nullptr;
  }

 private:
  static constexpr size_t kBuffer = 4096;
  static constexpr char kWriteError[] = "stream write error";
  static constexpr char kInvalidMark[] = "Invalid mark";

  // The C runtime opens the file, since it knows what `mode` means; all else goes past it.
  static std::FILE* Open(const char* name, const char* mode) {
    platform::OccupyStandardStreams();  // else the file could become standard output
    return std::fopen(name, mode);
  }

  void Link(FileStore*& first) {
    next_ = std::exchange(first, this);
    link_ = &first;
    if (next_) next_->link_ = &next_;
  }

  int64_t BufferEnd() const { return start_ + static_cast<int64_t>(length_); }

  size_t ReadBuffer(int64_t position, std::span<std::byte> bytes) const {
    if (position < start_ || position >= BufferEnd()) return 0;
    const size_t skipped = position - start_;
    const size_t count = std::min(bytes.size(), length_ - skipped);
    std::memcpy(bytes.data(), buffer_ + skipped, count);
    return count;
  }
  void FillBuffer(int64_t position) {
    length_ = 0;
    start_ = position;
    length_ = ReadFile(position, buffer_);
  }

  void GoTo(int64_t position) {
    if (position != position_ && lseek(file_, position, SEEK_SET) < 0)
      throw HVNException(kInvalidMark);
    position_ = position;
  }

  size_t ReadFile(int64_t position, std::span<std::byte> bytes) {
    GoTo(position);
    ssize_t count;
    do count = read(file_, bytes.data(), bytes.size());
    while (count < 0 && errno == EINTR);
    if (count < 0) throw HVNException("stream read error");
    position_ += count;
    return count;
  }

  // Returns how many bytes the system has taken.
  size_t WriteFile(int64_t position, std::span<const std::byte> bytes) {
    GoTo(position);
    size_t taken = 0;
    while (taken < bytes.size()) {
      const ssize_t count = write(file_, bytes.data() + taken, bytes.size() - taken);
      if (count < 0 && errno == EINTR) continue;
      if (count <= 0) break;
      taken += count;
    }
    position_ = appends_ ? lseek(file_, 0, SEEK_CUR) : position + static_cast<int64_t>(taken);
    return taken;
  }

  void WriteWhole(int64_t position, std::span<const std::byte> bytes) {
    if (WriteFile(position, bytes) == bytes.size()) return;
    // Truncates an append that was written only in part, so that the next one doesn't follow it. If
    // another process has appended as well, nothing is truncated.
    const int64_t torn = position_;
    if (appends_ && torn != position && End() == torn && ftruncate(file_, position) == 0) End();
    throw HVNException(kWriteError);
  }

  // Writes the accepted bytes. Those that the system doesn't take stay in the buffer.
  void Flush() {
    if (!isAccepted_) return;
    const size_t taken = WriteFile(start_, {buffer_, length_});
    length_ -= taken;
    start_ += static_cast<int64_t>(taken);
    std::memmove(buffer_, buffer_ + taken, length_);
    isAccepted_ = length_ != 0;
    if (isAccepted_) throw HVNException(kWriteError);
  }

  std::FILE* opened_;  // null: then `whyNot_` tells the reason
  String whyNot_;
  int file_ = -1;
  bool isWritable_ = false;
  bool appends_ = false;
  int64_t position_ = 0;  // the system's, in the file

  std::byte buffer_[kBuffer];
  size_t length_ = 0;
  int64_t start_ = 0;        // where the buffer's bytes belong in the file
  bool isAccepted_ = false;  // they are to be written

  FileStore* next_ = nullptr;   // among the open files
  FileStore** link_ = nullptr;  // the pointer to this one in that list
};

void OpenFiles::Flush() {
  const std::lock_guard guard(lock);
  while (FileStore* file = first) {
    file->Unlink();
    file->FlushAtEnd();
  }
}

}  // namespace

OpenedFile NewFileStore(const char* name, const char* mode) {
  auto store =
      std::allocate_shared<FileStore>(Allocator<FileStore>(), &Required(name), &Required(mode));
  return {store, store->Position()};
}

void FlushFiles() { openFiles.Flush(); }

}  // namespace binder
