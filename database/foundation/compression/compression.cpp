/*
 * Picks the compressor for an algorithm number and turns each kind of failure into an empty
 * optional. The two public buffer functions wrap their choice of compressor in a lambda and hand
 * it to a common runner, which rejects empty buffers and catches a lack of memory. Names and
 * default block sizes are looked up separately, without any shared state.
 */
#include "compression.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <new>

#include "compressors.h"

namespace krv {
namespace {

// The position of a name is the value of its enumerator, so both must keep the same order.
constexpr std::array<std::string_view, 4> kNames = {"NONE", "ZLIB", "BZIP", "PPM"};

// By mode - 1.
constexpr uint8_t kPpmOrders[9] = {2, 3, 4, 5, 7, 8, 10, 13, 16};
// Together with the orders, mode 5 means order 7 with 22 megabytes. The PPM header has four bits
// for order - 1 and eight for megabytes - 1, which limits entries to 16 and 256.
constexpr uint8_t kPpmMegabytes[9] = {2, 3, 7, 16, 22, 25, 40, 100, 100};

CodedBuffer Compress(TKRVCompressionAlgorithm algorithm, uint8_t mode,
                     std::span<const std::byte> input) {
  switch (algorithm) {
    case TKRVCompressionAlgorithm::None:
      break;
    case TKRVCompressionAlgorithm::Zlib:
      return ZlibCompressBuffer(input, mode);
    case TKRVCompressionAlgorithm::Bzip:
      return BZip2CompressBuffer(input, mode);
    case TKRVCompressionAlgorithm::Ppm:
      // Checked before the tables are indexed: mode 0 would read in front of them and mode 10
      // behind them.
      if (mode < 1 || mode > std::size(kPpmOrders)) return {};
      return PPMCompressBuffer(input, kPpmOrders[mode - 1], kPpmMegabytes[mode - 1]);
  }
  return {};
}

// Needs no mode, because PPM data carry their order and memory size in their own header.
CodedBuffer Decompress(TKRVCompressionAlgorithm algorithm, std::span<const std::byte> input,
                       size_t expectedSize) {
  switch (algorithm) {
    case TKRVCompressionAlgorithm::None:
      break;
    case TKRVCompressionAlgorithm::Zlib:
      return ZlibDecompressBuffer(input, expectedSize);
    case TKRVCompressionAlgorithm::Bzip:
      return BZip2DecompressBuffer(input, expectedSize);
    case TKRVCompressionAlgorithm::Ppm:
      return PPMDecompressBuffer(input, expectedSize);
  }
  return {};
}

// Empty input counts as a failure too.
template <class Coder>
CodedBuffer Run(std::span<const std::byte> input, Coder coder) {
  if (input.empty()) return {};
  try {
    // The coder runs inside the try, so a std::bad_alloc from a large model or output ends as an
    // empty result. Other exceptions pass through.
    CodedBuffer output = coder();
    if (output && !output->empty()) return output;
  } catch (const std::bad_alloc&) {
    // The caller reports that this buffer can't be coded.
  }
  return {};
}

}  // namespace

TKRVCompressionAlgorithm GetCompressionAlgorithmByName(std::string_view name) {
  // Independent of the locale: in Turkish, the capital of "i" isn't "I".
  const auto upper = [](char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; };
  const auto same = [=](std::string_view known) {
    return std::ranges::equal(name, known, {}, upper);
  };
  const auto found = std::ranges::find_if(kNames, same);
  // "bzip" matches at index 2, which is Bzip.
  return found != kNames.end() ? static_cast<TKRVCompressionAlgorithm>(found - kNames.begin())
                               : TKRVCompressionAlgorithm::None;
}

int32_t GetDefaultBlockSize(uint8_t mode) {
  // 100 KiB for mode 0, 512 KiB for 1 to 3, 1 MiB for 4 to 6, and 1.5 MiB for anything above.
  return mode == 0 ? 102400 : mode <= 3 ? 524288 : mode <= 6 ? 1048576 : 1572864;
}

std::optional<std::vector<std::byte>> CompressBuffer(TKRVCompressionAlgorithm algorithm,
                                                     uint8_t mode,
                                                     std::span<const std::byte> input) {
  return Run(input, [&] { return Compress(algorithm, mode, input); });
}

std::optional<std::vector<std::byte>> DecompressBuffer(TKRVCompressionAlgorithm algorithm,
                                                       std::span<const std::byte> input,
                                                       size_t expectedSize) {
  return Run(input, [&] { return Decompress(algorithm, input, expectedSize); });
}

}  // namespace krv
