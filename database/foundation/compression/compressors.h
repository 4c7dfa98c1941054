// The compressors behind compression.h. Each takes and gives whole buffers; nothing comes back when
// it fails. No decompressor gives more than `expectedSize` bytes.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

namespace krv {

using CodedBuffer = std::optional<std::vector<std::byte>>;

CodedBuffer ZlibCompressBuffer(std::span<const std::byte> input, int level);
CodedBuffer ZlibDecompressBuffer(std::span<const std::byte> input, size_t expectedSize);

CodedBuffer BZip2CompressBuffer(std::span<const std::byte> input, int blockSize100k);
CodedBuffer BZip2DecompressBuffer(std::span<const std::byte> input, size_t expectedSize);

CodedBuffer PPMCompressBuffer(std::span<const std::byte> input, int modelOrder, int modelMegabytes);
CodedBuffer PPMDecompressBuffer(std::span<const std::byte> input, size_t expectedSize);

}  // namespace krv
