// Large values that aren't to fill the memory, in a temporary file that ends with this object. It is written and read
// by calls: for memory that is mapped to a file, the system takes many times as long. Any thread may use it.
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
  // Takes so many bytes of the file, and returns where they begin.
  int64_t Allocate(int64_t size);
  // Anywhere in what was allocated. Writing throws an EKRVWriteFailure, as on a full disk.
  void Write(int64_t place, std::span<const std::byte> data);
  void Read(int64_t place, std::span<std::byte> buffer);

 private:
  std::mutex lock_;
  std::unique_ptr<TKRVFileStream> file_;  // from the first value on
  int64_t end_ = 0;
};

}  // namespace krv
