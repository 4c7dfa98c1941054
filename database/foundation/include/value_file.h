// A temporary file for large values that would fill the memory; it disappears with this object. Threads may share it.
// Access is by system calls, which are many times faster here than a mapping.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>

#include "stream.h"

namespace krv {

class TKRVValueFile {
 public:
  // Reserves `size` bytes, and returns their offset.
  int64_t Allocate(int64_t size);
  // Access any part of the reserved bytes. Write throws EKRVWriteFailure, for example when the disk is full.
  void Write(int64_t place, std::span<const std::byte> data);
  void Read(int64_t place, std::span<std::byte> buffer);

 private:
  std::mutex lock_;
  std::unique_ptr<TKRVFileStream> file_;  // from the first value on
  int64_t end_ = 0;
};

}  // namespace krv
