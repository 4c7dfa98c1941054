/*
 * Converts whole buffers to and from the zlib format, with a z_stream that lives for one call.
 * Compression reserves the worst case up front and runs deflate once; decompression repeats
 * inflate, asking GrowingOutput for room behind what is already written. When zlib fails, both
 * return `{}`.
 */
#include <zlib.h>

#include <algorithm>
#include <bit>
#include <limits>
#include <span>

#include "compressors.h"
#include "growing_output.h"

namespace krv {

CodedBuffer ZlibCompressBuffer(std::span<const std::byte> input, int level) {
  // avail_in is a uInt, so the cast below would cut a longer input short.
  if (input.size() > std::numeric_limits<uInt>::max()) return {};
  // With a short input, deflate spends most of its time clearing its tables, so their size follows
  // the input's.
  const int windowBits = std::clamp(static_cast<int>(std::bit_width(input.size())), 9, MAX_WBITS);
  // 1000 bytes have bit width 10: a window of 1024 bytes and a memory level of 4.
  const int tableSize = std::clamp(windowBits - 6, 1, 8);
  z_stream stream{};
  if (deflateInit2(&stream, level, Z_DEFLATED, windowBits, tableSize, Z_DEFAULT_STRATEGY) != Z_OK)
    return {};
  // The bound depends on the parameters set by deflateInit2, and lets a single Z_FINISH call
  // complete.
  std::vector<std::byte> output(deflateBound(&stream, static_cast<uLong>(input.size())));
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<std::byte*>(input.data()));
  stream.avail_in = static_cast<uInt>(input.size());
  stream.next_out = reinterpret_cast<Bytef*>(output.data());
  stream.avail_out = static_cast<uInt>(output.size());
  const int result = deflate(&stream, Z_FINISH);
  output.resize(stream.total_out);
  deflateEnd(&stream);
  if (result != Z_STREAM_END) return {};
  return output;
}

CodedBuffer ZlibDecompressBuffer(std::span<const std::byte> input, size_t expectedSize) {
  if (input.size() > std::numeric_limits<uInt>::max()) return {};
  z_stream stream{};
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<std::byte*>(input.data()));
  stream.avail_in = static_cast<uInt>(input.size());
  if (inflateInit(&stream) != Z_OK) return {};
  GrowingOutput output(input.size(), expectedSize);
  int result;
  do {
    const std::span free = output.Free(stream.total_out);
    stream.next_out = reinterpret_cast<Bytef*>(free.data());
    // avail_out is a uInt too; larger room is used up over several rounds.
    stream.avail_out = static_cast<uInt>(std::min<size_t>(free.size(), 1 << 30));
    // Ends with an error when the input is used up or no room is left.
    result = inflate(&stream, Z_NO_FLUSH);
  } while (result == Z_OK);
  const size_t size = stream.total_out;
  inflateEnd(&stream);
  // Only Z_STREAM_END proves that the stream was complete and its checksum matched.
  if (result != Z_STREAM_END || size > expectedSize) return {};
  return output.Finish(size);
}

}  // namespace krv
