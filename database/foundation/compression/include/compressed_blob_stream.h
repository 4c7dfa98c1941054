// The value of a BLOB as plain bytes, over the image in which it is stored: the bytes as they are,
// or compressed block by block.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "compression.h"
#include "stream.h"

namespace krv {

// Describes a stored image. BlockCount and UncompressedSize are stored beside it; the rest comes
// from the field's definition.
struct TKRVBlobDescriptor {
  int32_t BlockSize = 0;  // of plain bytes; 0 leaves it to the mode
  int64_t BlockCount = 0;
  int64_t UncompressedSize = 0;
  int64_t StartPosition = 0;  // of the image, which goes on to the end of its stream
  TKRVCompressionAlgorithm CompressionAlgorithm = TKRVCompressionAlgorithm::None;
  uint8_t CompressionMode = 0;
};

// Damaged images raise EKRVException with a code from errors::BlobReadSeek to
// errors::BlobStartSeek.
//
// The block that was read or written last is kept uncompressed, and compressed into the image when
// another block is needed. So the image is complete only after Flush.
class TKRVCompressedBLOBStream : public TKRVStream {
 public:
  // `image` must outlive this stream. A new value starts empty, an existing one with what the image
  // holds.
  TKRVCompressedBLOBStream(TKRVStream& image, bool isNew, const TKRVBlobDescriptor& descriptor);

  int64_t GetSize() override { return descriptor_.UncompressedSize; }
  void SetSize(int64_t size) override;
  size_t Read(std::span<std::byte> buffer) override;
  // A compressed value only grows at its end: elsewhere nothing is written.
  size_t Write(std::span<const std::byte> data) override;
  int64_t GetPosition() override { return position_; }
  void SetPosition(int64_t position) override;

  void Flush();
  void Check();  // unpacks the whole value, to find damage

  // Descriptor and GetCompressedSize flush first. The descriptor is to be stored with the image.
  const TKRVBlobDescriptor& Descriptor();
  int64_t GetCompressedSize();

 private:
  struct Block {
    int64_t position = 0;  // of its header
    int64_t next = 0;      // position behind it
    int32_t compressedSize = 0, uncompressedSize = 0;
    uint32_t crc = 0;
  };

  bool IsCompressed() const {
    return descriptor_.CompressionAlgorithm != TKRVCompressionAlgorithm::None;
  }
  size_t BlockBytes() const { return static_cast<size_t>(descriptor_.BlockSize); }
  int64_t EndOfBlocks() const;
  void LoadHeaders(int64_t count);
  void OpenBlock(size_t number);
  void Append(std::span<const std::byte> data);
  void AppendZeros(int64_t count);
  void CutBlocks(int64_t size);

  TKRVStream& image_;
  TKRVBlobDescriptor descriptor_;
  int64_t position_ = 0;
  std::vector<Block> blocks_;
  std::optional<size_t> open_;    // the block whose plain bytes are kept
  std::vector<std::byte> plain_;  // those bytes
  bool changed_ = false;          // they are newer than the image; only ever in the last block
};

}  // namespace krv
