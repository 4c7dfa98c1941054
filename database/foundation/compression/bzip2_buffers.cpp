/*
 * Compresses and decompresses whole buffers in memory with libbzip2, returning an empty result on
 * failure. Compression is one call into a buffer of the largest size needed, while decompression
 * fills an output that grows until the stream ends or passes the expected size.
 */
#include <bzlib.h>

#include <limits>
#include <span>

#include "compressors.h"
#include "growing_output.h"

namespace krv {

CodedBuffer BZip2CompressBuffer(std::span<const std::byte> input, int blockSize100k) {
  // Incompressible data grow by up to 1 % and 600 bytes.
  const size_t bound = input.size() + input.size() / 100 + 600;
  // The library takes sizes as unsigned, so a larger bound would be cut off.
  if (bound > std::numeric_limits<unsigned>::max()) return {};
  auto size = static_cast<unsigned>(bound);
  std::vector<std::byte> output(size);
  const int result = BZ2_bzBuffToBuffCompress(
      reinterpret_cast<char*>(output.data()), &size,
      reinterpret_cast<char*>(const_cast<std::byte*>(input.data())),
      static_cast<unsigned>(input.size()), blockSize100k, /*verbosity=*/0, /*workFactor=*/0);
  if (result != BZ_OK) return {};
  output.resize(size);
  return output;
}

CodedBuffer BZip2DecompressBuffer(std::span<const std::byte> input, size_t expectedSize) {
  if (input.size() > std::numeric_limits<unsigned>::max()) return {};
  bz_stream stream{};
  stream.next_in = reinterpret_cast<char*>(const_cast<std::byte*>(input.data()));
  stream.avail_in = static_cast<unsigned>(input.size());
  if (BZ2_bzDecompressInit(&stream, /*verbosity=*/0, /*small=*/0) != BZ_OK) return {};
  GrowingOutput output(input.size(), expectedSize);
  size_t used = 0;
  int result;
  for (;;) {
    const std::span free = output.Free(used);
    stream.next_out = reinterpret_cast<char*>(free.data());
    // The cap keeps the size within unsigned; more free space is filled in further turns.
    stream.avail_out = static_cast<unsigned>(std::min<size_t>(free.size(), 1 << 30));
    const unsigned offered = stream.avail_out;
    result = BZ2_bzDecompress(&stream);
    used += offered - stream.avail_out;
    // If output space is left over, the input has ended: the library reports no error for a
    // truncated input.
    if (result != BZ_OK || stream.avail_out != 0 || used > expectedSize) break;
  }
  BZ2_bzDecompressEnd(&stream);
  // Only a stream that reached its end counts. Output shorter than expected is still returned, and
  // the caller has to compare sizes.
  if (result != BZ_STREAM_END || used > expectedSize) return {};
  return output.Finish(used);
}

}  // namespace krv
