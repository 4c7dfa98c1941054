// Read-only mappings of files that survive the truncation of the file, which is how `cp` and many
// editors overwrite one. What the file no longer holds reads as zeros.
//
// While a mapping exists, this module handles SIGBUS. A signal that no mapping caused goes on to
// the handler that the host had set.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace platform {
inline namespace quennel {

class FileMapping {
 public:
  FileMapping() = default;
  // Bytes() shows at once what other processes write into the file, unless it lies on a network
  // file system. Bytes() is empty when the file can't be mapped.
  FileMapping(int descriptor, int64_t position, size_t size);
  ~FileMapping();
  FileMapping(const FileMapping&) = delete;
  FileMapping& operator=(const FileMapping&) = delete;

  std::span<const std::byte> Bytes() const { return bytes_; }

  // After fork(), the child reads zeros here, and doesn't keep the file open.
  void KeepFromForks() { pages_.isForgotten = true; }

  struct Pages {  // as the signal handler finds them
    std::byte* start = nullptr;
    size_t size = 0;
    Pages* next = nullptr;
    bool isForgotten = false;  // by the child after fork()
  };

 private:
  std::span<const std::byte> bytes_;
  Pages pages_;
};

}  // namespace quennel
}  // namespace platform
