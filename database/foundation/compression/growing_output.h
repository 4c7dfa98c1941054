// A growing output buffer for a decompressor, when only an upper limit of the size is known.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <vector>

namespace krv {

class GrowingOutput {
 public:
  // The limit is one byte above the expected size, so that too long an output is noticed.
  GrowingOutput(size_t inputSize, size_t expectedSize)
      : limit_(expectedSize + 1), bytes_(std::min(limit_, 4 * inputSize + 256)) {}

  // The free end, made larger when it is empty. It stays empty once the limit is reached.
  std::span<std::byte> Free(size_t used) {
    if (used == bytes_.size()) bytes_.resize(std::min(limit_, 2 * bytes_.size()));
    return std::span(bytes_).subspan(used);
  }

  std::vector<std::byte> Finish(size_t used) {
    bytes_.resize(used);
    return std::move(bytes_);
  }

 private:
  size_t limit_;
  std::vector<std::byte> bytes_;
};

}  // namespace krv
