// A buffer compressed by PPM is a header word and what the interval coder wrote:
//
//   bits 0-3    model order - 1
//   bits 4-11   model memory in megabytes - 1
//   bits 12-15  variant: 6
//   bits 16-31  0
//
// The data end with a symbol of their own.

#include <algorithm>

#include "compressors.h"
#include "little_endian.h"
#include "ppm_model.h"
#include "range_coder.h"

namespace krv {
namespace {

constexpr uint32_t kVariant = 6;
constexpr size_t kMegabyte = 1 << 20;

}  // namespace

CodedBuffer PPMCompressBuffer(std::span<const std::byte> input, int modelOrder,
                              int modelMegabytes) {
  std::vector<std::byte> output(sizeof(uint32_t));
  output.reserve(input.size() / 2);
  Store(std::span(output), 0,
        static_cast<uint32_t>(modelOrder - 1) | static_cast<uint32_t>(modelMegabytes - 1) << 4 |
            kVariant << 12);
  PpmModel model(modelOrder, modelMegabytes * kMegabyte);
  RangeEncoder coder(output);
  for (const std::byte byte : input) {
    coder.SetSymbol(static_cast<int>(byte));
    model.Code(coder);
  }
  coder.SetSymbol(PpmModel::kEnd);
  model.Code(coder);
  coder.Flush();
  return output;
}

CodedBuffer PPMDecompressBuffer(std::span<const std::byte> input, size_t expectedSize) {
  if (input.size() < sizeof(uint32_t)) return {};
  const auto header = Load<uint32_t>(input, 0);
  const int order = static_cast<int>(header & 15) + 1;
  if (header >> 12 != kVariant || order < PpmModel::kSmallestOrder) return {};
  PpmModel model(order, ((header >> 4 & 0xFF) + 1) * kMegabyte);
  RangeDecoder coder(input.subspan(sizeof header));
  std::vector<std::byte> output;
  output.reserve(std::min(expectedSize, 8 * input.size()));
  for (;;) {
    const int symbol = model.Code(coder);
    if (coder.IsTruncated()) return {};
    if (symbol == PpmModel::kEnd) return output;
    if (output.size() == expectedSize) return {};
    output.push_back(static_cast<std::byte>(symbol));
  }
}

}  // namespace krv
