// A buffered file. The position that its next operation would have is remembered, so that streams
// which read or write on never seek.

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "errors.h"
#include "memory.h"
#include "stores.h"

namespace binder {
namespace {

class FileStore : public Store {
 public:
  FileStore(const char* name, const char* mode) : file_(std::fopen(name, mode)) {
    if (!file_) {
      whyNot_.append(name).append(" could not be opened: ").append(std::strerror(errno));
      return;
    }
    appends_ = *mode == 'a' && fseeko(file_, 0, SEEK_END) == 0;
    position_ = std::max<int64_t>(ftello(file_), 0);  // a pipe has none
  }
  FileStore(const FileStore&) = delete;
  FileStore& operator=(const FileStore&) = delete;
  ~FileStore() override {
    // Closing flushes the last bytes; a destructor can only report a failure to the host's
    // callback.
    if (file_ && std::fclose(file_) != 0) Report(kWriteError);
  }

  size_t Read(int64_t position, std::span<std::byte> bytes) override {
    if (!file_) return 0;
    GoTo(position, Direction::Read);
    const size_t count = std::fread(bytes.data(), 1, bytes.size(), file_);
    position_ += count;
    if (count < bytes.size() && std::ferror(file_)) throw HVNException("stream read error");
    return count;
  }

  int64_t Write(int64_t position, std::span<const std::byte> bytes) override {
    if (!file_) ThrowMisuse(whyNot_.c_str());
    if (bytes.empty()) return position;
    GoTo(position, Direction::Write);
    if (std::fwrite(bytes.data(), bytes.size(), 1, file_) != 1) throw HVNException(kWriteError);
    position_ = appends_ ? ftello(file_) : position + bytes.size();
    return position_;
  }

  int64_t End() override {
    if (!file_) return 0;
    if (fseeko(file_, 0, SEEK_END) != 0) throw HVNException(kInvalidMark);
    position_ = ftello(file_);
    return position_;
  }

  // A file may be written beyond its end.
  bool IsValidPosition(int64_t position) override { return position >= 0; }

  int64_t Position() const { return position_; }

 private:
  enum class Direction { None, Read, Write };
  static constexpr char kWriteError[] = "stream write error";
  static constexpr char kInvalidMark[] = "Invalid mark";

  // stdio requires a seek between reading and writing.
  void GoTo(int64_t position, Direction direction) {
    const bool turns = direction_ != Direction::None && direction_ != direction;
    std::clearerr(file_);
    if ((turns || position != position_) && fseeko(file_, position, SEEK_SET) != 0)
      throw HVNException(kInvalidMark);
    position_ = position;
    direction_ = direction;
  }

  std::FILE* file_;  // null: then `whyNot_` tells the reason
  String whyNot_;
  bool appends_ = false;
  int64_t position_ = 0;
  Direction direction_ = Direction::None;
};

}  // namespace

OpenedFile NewFileStore(const char* name, const char* mode) {
  auto store =
      std::allocate_shared<FileStore>(Allocator<FileStore>(), &Required(name), &Required(mode));
  return {store, store->Position()};
}

}  // namespace binder
