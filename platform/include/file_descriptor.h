// The owner of an open file descriptor of the host. Failures leave their reason in errno.
#pragma once

#include <unistd.h>

#include <cerrno>
#include <string>
#include <string_view>
#include <utility>

namespace platform {
inline namespace quennel {

class FileDescriptor {
 public:
  FileDescriptor() = default;
  explicit FileDescriptor(int number) : number_(number) {}  // negative: not open
  FileDescriptor(FileDescriptor&& other) noexcept : number_(other.Release()) {}
  FileDescriptor& operator=(FileDescriptor other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~FileDescriptor() {
    if (number_ >= 0) close(number_);
  }

  explicit operator bool() const { return number_ >= 0; }
  int Get() const { return number_; }
  int Release() { return std::exchange(number_, -1); }

  // Appends everything from the current position to the end of the file.
  bool ReadRest(std::string& bytes) const {
    for (char block[16384];;) {
      const ssize_t count = read(number_, block, sizeof block);
      if (count == 0) return true;
      if (count < 0 && errno != EINTR) return false;
      if (count > 0) bytes.append(block, static_cast<size_t>(count));
    }
  }

  bool WriteAll(std::string_view bytes) const {
    while (!bytes.empty()) {
      const ssize_t count = write(number_, bytes.data(), bytes.size());
      if (count < 0 && errno != EINTR) return false;
      if (count > 0) bytes.remove_prefix(static_cast<size_t>(count));
    }
    return true;
  }

 private:
  int number_ = -1;
};

}  // namespace quennel
}  // namespace platform
