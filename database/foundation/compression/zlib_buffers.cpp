#include <zlib.h>

#include <limits>
#include <span>

#include "compressors.h"
#include "growing_output.h"

namespace krv {

CodedBuffer ZlibCompressBuffer(std::span<const std::byte> input, int level) {
  uLongf size = compressBound(input.size());
  std::vector<std::byte> output(size);
  const int result = compress2(reinterpret_cast<Bytef*>(output.data()), &size,
                               reinterpret_cast<const Bytef*>(input.data()), input.size(), level);
  if (result != Z_OK) return {};
  output.resize(size);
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
    stream.avail_out = static_cast<uInt>(std::min<size_t>(free.size(), 1 << 30));
    // Ends with an error when the input is used up or no room is left.
    result = inflate(&stream, Z_NO_FLUSH);
  } while (result == Z_OK);
  const size_t size = stream.total_out;
  inflateEnd(&stream);
  if (result != Z_STREAM_END || size > expectedSize) return {};
  return output.Finish(size);
}

}  // namespace krv
