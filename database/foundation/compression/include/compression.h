// Compression and decompression of BLOB blocks and internal files, by algorithm number.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace krv {

// The values are stored in database files.
enum class TKRVCompressionAlgorithm : uint8_t { None, Zlib, Bzip, Ppm };

// "NONE", "ZLIB", "BZIP" or "PPM" in any case. Any other name means None.
TKRVCompressionAlgorithm GetCompressionAlgorithmByName(std::string_view name);

// The bytes of a BLOB block where its column doesn't say. Modes go from 0 to 9, fastest to
// smallest.
int32_t GetDefaultBlockSize(uint8_t mode);

// Compresses `input`. Returns nothing for an empty input, for no algorithm, and for a mode that the
// algorithm doesn't have (ZLIB takes 0 to 9, the others 1 to 9).
std::optional<std::vector<std::byte>> CompressBuffer(TKRVCompressionAlgorithm algorithm,
                                                     uint8_t mode,
                                                     std::span<const std::byte> input);

// The input may be damaged or hostile. Nothing comes back when it is no whole stream of the
// algorithm or holds more than `expectedSize` bytes; less than that is returned as it is. Memory
// grows with what really comes out, not with what `expectedSize` promises.
std::optional<std::vector<std::byte>> DecompressBuffer(TKRVCompressionAlgorithm algorithm,
                                                       std::span<const std::byte> input,
                                                       size_t expectedSize);

}  // namespace krv
