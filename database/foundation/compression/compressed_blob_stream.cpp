// The image of a compressed value is a row of blocks. Each but the last holds `BlockSize` plain
// bytes.
//
//   offset  size  content
//        0     4  size of the compressed data
//        4     4  size of the plain data
//        8     4  CRC32 of the plain data
//       12     8  distance to the next block: 20 + the compressed size
//       20        compressed data
//
// The image of a value without compression is the value.

#include "compressed_blob_stream.h"

#include <algorithm>
#include <array>

#include "crc32.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"

namespace krv {
namespace {

constexpr int64_t kHeaderSize = 20;

}  // namespace

TKRVCompressedBLOBStream::TKRVCompressedBLOBStream(TKRVStream& image, bool isNew,
                                                   const TKRVBlobDescriptor& descriptor)
    : image_(image), descriptor_(descriptor) {
  // The stored totals are set aside and start again from zero: LoadHeaders adds them up from the
  // blocks it finds, and a new value has none.
  const int64_t storedSize = descriptor_.UncompressedSize, storedCount = descriptor_.BlockCount;
  descriptor_.UncompressedSize = descriptor_.BlockCount = 0;
  SetStreamPosition(image_, errors::BlobStartSeek, descriptor_.StartPosition);
  if (IsCompressed()) {
    if (descriptor_.BlockSize <= 0) {
      // Positions are divided by the block size later, so it must be above zero.
      descriptor_.BlockSize = GetDefaultBlockSize(descriptor_.CompressionMode);
    }
    if (!isNew) LoadHeaders(storedCount);
  } else if (!isNew) {
    // Subtracting the start from the image size, instead of adding it to the stored size, keeps a
    // huge stored size from overflowing the comparison.
    if (storedSize < 0 || storedSize > image_.GetSize() - descriptor_.StartPosition) {
      throw EKRVException::CreateFmt(errors::BlobImageTooSmall,
                                     "Stream size = %d too small. Should be at least = %d",
                                     image_.GetSize(), descriptor_.StartPosition + storedSize);
    }
    descriptor_.UncompressedSize = storedSize;
  }
}

// The last block may be cut off: what lies before it can still be read. A count below 0 ends at the
// end of the image, in an error.
void TKRVCompressedBLOBStream::LoadHeaders(int64_t count) {
  // Walks from header to header without reading the compressed data, whose presence is checked
  // only when OpenBlock needs it.
  const int64_t imageSize = image_.GetSize();
  int64_t position = descriptor_.StartPosition;
  for (int64_t i = 0; i != count; ++i) {
    if (position > imageSize - kHeaderSize) {
      throw EKRVException::CreateFmt(errors::BlobBlockBeyondEnd,
                                     "Stream size = %d too small. Should be at least = %d",
                                     imageSize, position + kHeaderSize);
    }
    std::array<std::byte, kHeaderSize> header;
    SetStreamPosition(image_, errors::BlobBlockSeek, position);
    LoadDataFromStream(header, image_, errors::LoadBlobBlockHeader);
    Block block{.position = position,
                .next = 0,
                .compressedSize = Load<int32_t>(header, 0),
                .uncompressedSize = Load<int32_t>(header, 4),
                .crc = Load<uint32_t>(header, 8)};
    const auto distance = Load<int64_t>(header, 12);
    // The distance has to agree with the compressed size. As that isn't negative, each step moves
    // at least 20 bytes on, and a negative count must reach the end of the image.
    if (block.compressedSize < 0 || distance != kHeaderSize + block.compressedSize) {
      throw EKRVException::CreateFmt(errors::BlobPositionOutOfRange,
                                     "Cannot set stream position to %d. Position = %d, Size = %d",
                                     distance, position, imageSize);
    }
    // Read and CutBlocks find a block by dividing by BlockSize, so every block but the last must
    // be exactly full. The last may be shorter but not empty.
    const bool isLast = i == count - 1;
    if (isLast ? block.uncompressedSize < 1 || block.uncompressedSize > descriptor_.BlockSize
               : block.uncompressedSize != descriptor_.BlockSize) {
      throw EKRVException::CreateFmt(
          errors::DecompressedSizeDiffers,
          "Decompress buffer failed. UncompSize = %d, Header.UncompSize = %d",
          descriptor_.BlockSize, block.uncompressedSize);
    }
    position = block.next = position + distance;
    blocks_.push_back(block);
    descriptor_.UncompressedSize += block.uncompressedSize;
  }
  descriptor_.BlockCount = count;
}

// Where the next block will start. For a block that has been changed, this is right only after
// Flush.
int64_t TKRVCompressedBLOBStream::EndOfBlocks() const {
  return blocks_.empty() ? descriptor_.StartPosition : blocks_.back().next;
}

void TKRVCompressedBLOBStream::OpenBlock(size_t number) {
  if (open_ == number) return;
  // `plain_` has room for one block, so changes must be written before it is replaced. After that
  // no block counts as open until the new one has passed all checks; a failure leaves `open_`
  // empty and the next access loads again.
  Flush();
  open_.reset();
  const Block& block = blocks_[number];
  const int64_t start = block.position + kHeaderSize;
  const int64_t left = image_.GetSize() - start;
  // Checked before the buffer is allocated, since the size comes from the image.
  if (left < block.compressedSize) {
    throw EKRVException::CreateFmt(errors::LoadBlobBlockHeader,
                                   "Cannot read from stream. Position = %d, Stream size = %d, "
                                   "Block size = %d, Bytes Read = %d",
                                   start, image_.GetSize(), block.compressedSize, left);
  }
  std::vector<std::byte> compressed(static_cast<size_t>(block.compressedSize));
  SetStreamPosition(image_, errors::BlobWriteSeek, start);
  LoadDataFromStream(compressed, image_, errors::LoadBlobBlockHeader);

  const auto expected = static_cast<size_t>(block.uncompressedSize);
  auto plain = DecompressBuffer(descriptor_.CompressionAlgorithm, compressed, expected);
  if (!plain) {
    throw EKRVException::CreateFmt(
        errors::DecompressionFailed,
        "Decompress buffer failed. CompAlg = %d, InSize = %d, OutSize = %d",
        static_cast<int>(descriptor_.CompressionAlgorithm), block.compressedSize,
        block.uncompressedSize);
  }
  if (plain->size() != expected) {
    throw EKRVException::CreateFmt(
        errors::DecompressedSizeDiffers,
        "Decompress buffer failed. UncompSize = %d, Header.UncompSize = %d", plain->size(),
        block.uncompressedSize);
  }
  // The checksum is over the plain data, so it also covers the decompression.
  if (const uint32_t crc = CRC32(0, *plain); crc != block.crc) {
    throw EKRVException::CreateFmt(errors::DecompressedChecksumDiffers,
                                   "Decompress buffer failed. CheckSum = %d, Header.Crc32 = %d",
                                   crc, block.crc);
  }
  plain_ = std::move(*plain);
  open_ = number;
}

void TKRVCompressedBLOBStream::Flush() {
  if (!changed_) return;
  const auto compressed =
      CompressBuffer(descriptor_.CompressionAlgorithm, descriptor_.CompressionMode, plain_);
  if (!compressed) {
    throw EKRVException::CreateFmt(
        errors::CompressionFailed,
        "Compress buffer failed. CompAlg = %d, CompMode = %d, InSize = %d, OutSize = %d",
        static_cast<int>(descriptor_.CompressionAlgorithm), descriptor_.CompressionMode,
        plain_.size(), 0);
  }
  // Only the last block is ever changed: Append fills it and CutBlocks shortens it. So its
  // compressed size may grow or shrink without any later block having to move.
  Block& block = blocks_.back();
  block.compressedSize = static_cast<int32_t>(compressed->size());
  block.uncompressedSize = static_cast<int32_t>(plain_.size());
  block.crc = CRC32(0, plain_);
  block.next = block.position + kHeaderSize + block.compressedSize;

  std::array<std::byte, kHeaderSize> header;
  Store(header, 0, block.compressedSize);
  Store(header, 4, block.uncompressedSize);
  Store(header, 8, block.crc);
  Store(header, 12, block.next - block.position);
  SetStreamPosition(image_, errors::BlobWriteSeek, block.position);
  SaveDataToStream(header, image_, errors::SaveBlobBlockHeader);
  SaveDataToStream(*compressed, image_, errors::SaveBlobBlock);
  // The new data may be shorter than the old, or blocks behind it may have been cut off by
  // CutBlocks. What is left over goes here.
  if (image_.GetSize() > block.next) image_.SetSize(block.next);
  // Cleared only after everything is written. If a step before throws, the block still counts as
  // changed.
  changed_ = false;
}

void TKRVCompressedBLOBStream::Check() {
  // Opening a block reads, decompresses and verifies it, and the first damaged one throws. The
  // block already open isn't read again, and a value without compression has no blocks to check.
  for (size_t i = 0; i < blocks_.size(); ++i) OpenBlock(i);
}

const TKRVBlobDescriptor& TKRVCompressedBLOBStream::Descriptor() {
  // Append counts a block as soon as it is begun. Flushing first makes the image hold all that the
  // descriptor describes.
  Flush();
  return descriptor_;
}

int64_t TKRVCompressedBLOBStream::GetCompressedSize() {
  Flush();
  return image_.GetSize();
}

size_t TKRVCompressedBLOBStream::Read(std::span<std::byte> buffer) {
  const int64_t left = GetSize() - position_;
  if (left <= 0) return 0;
  // Cut to what is left, so the loop below can fill the whole buffer without meeting the end.
  buffer = buffer.first(std::min(buffer.size(), static_cast<size_t>(left)));
  if (!IsCompressed()) {
    SetStreamPosition(image_, errors::BlobReadSeek, descriptor_.StartPosition + position_);
    const size_t count = image_.Read(buffer);
    position_ += static_cast<int64_t>(count);
    return count;
  }
  for (auto rest = buffer; !rest.empty();) {
    const auto at = static_cast<size_t>(position_);
    // The position gives the block and the place in it. With blocks of 1000, reading 300 bytes at
    // 900 takes 100 from block 0 and 200 from block 1.
    OpenBlock(at / BlockBytes());
    const auto found = std::span(plain_).subspan(at % BlockBytes());
    const size_t count = std::min(found.size(), rest.size());
    std::copy_n(found.begin(), count, rest.begin());
    rest = rest.subspan(count);
    position_ += static_cast<int64_t>(count);
  }
  return buffer.size();
}

size_t TKRVCompressedBLOBStream::Write(std::span<const std::byte> data) {
  if (data.empty()) return 0;  // also behind the end
  if (!IsCompressed()) {
    SetStreamPosition(image_, errors::BlobReadSeek, descriptor_.StartPosition + position_);
    const size_t count = image_.Write(data);
    position_ += static_cast<int64_t>(count);
    descriptor_.UncompressedSize = std::max(GetSize(), position_);
    return count;
  }
  // A compressed value can only grow at its end: writing before it does nothing and returns 0.
  // Behind the end, the gap is filled with zeros. With size 10 and position 15, 3 bytes make the
  // size 18.
  if (position_ < GetSize()) return 0;
  AppendZeros(position_ - GetSize());
  Append(data);
  position_ = GetSize();
  return data.size();
}

void TKRVCompressedBLOBStream::Append(std::span<const std::byte> data) {
  while (!data.empty()) {
    if (GetSize() % descriptor_.BlockSize != 0) {
      // The last block has room left. It is loaded if it isn't open; if it is, its unsaved bytes
      // stay and more are added.
      OpenBlock(blocks_.size() - 1);
    } else {
      // The full block must be written first, because its compressed size decides where the next
      // one starts. The new block is marked open by hand, as there is nothing to load yet.
      Flush();
      const int64_t end = EndOfBlocks();
      blocks_.push_back({.position = end, .next = end});
      descriptor_.BlockCount = static_cast<int64_t>(blocks_.size());
      open_ = blocks_.size() - 1;
      plain_.clear();
    }
    // Fills the block to its end at most. With blocks of 1000 and size 900, 1500 bytes go in as
    // 100, 1000 and 400.
    const auto piece = data.first(std::min(data.size(), BlockBytes() - plain_.size()));
    plain_.insert(plain_.end(), piece.begin(), piece.end());
    changed_ = true;
    descriptor_.UncompressedSize += static_cast<int64_t>(piece.size());
    data = data.subspan(piece.size());
  }
}

void TKRVCompressedBLOBStream::AppendZeros(int64_t count) {
  static constexpr std::array<std::byte, 4096> kZeros{};
  // Goes in pieces of up to 4096 bytes: 10000 zeros are 4096, 4096 and 1808. A count of 0 or less
  // adds nothing.
  for (; count > 0; count -= std::min<int64_t>(count, kZeros.size())) {
    Append(std::span(kZeros).first(std::min<size_t>(count, kZeros.size())));
  }
}

void TKRVCompressedBLOBStream::SetPosition(int64_t position) {
  // The position may lie behind the end; the size changes only when something is written there.
  position_ = std::max(position, int64_t{0});
}

void TKRVCompressedBLOBStream::SetSize(int64_t size) {
  size = std::max(size, int64_t{0});
  if (!IsCompressed()) {
    image_.SetSize(descriptor_.StartPosition + size);
    descriptor_.UncompressedSize = size;
  } else if (size > GetSize()) {
    AppendZeros(size - GetSize());
  } else if (size < GetSize()) {
    CutBlocks(size);
  }
  // A position behind the new end is pulled back to it, also when the value has grown.
  position_ = std::min(position_, size);
}

void TKRVCompressedBLOBStream::CutBlocks(int64_t size) {
  // `kept` counts the full blocks that stay and `rest` the bytes of a partial one. Cutting 3400
  // bytes to 1250 with blocks of 1000 keeps block 0 and shortens block 1 to 250.
  const auto kept = static_cast<size_t>(size / descriptor_.BlockSize);
  const auto rest = static_cast<size_t>(size % descriptor_.BlockSize);
  // An open block that goes away must lose its changes too, or a later Flush would write them over
  // the block that is last by then. An empty `open_` compares as less than any number.
  if (open_ > kept || (open_ == kept && rest == 0)) {
    open_.reset();
    changed_ = false;
  }
  if (rest != 0) {
    OpenBlock(kept);
    plain_.resize(rest);
    // The shortened block needs a new header and checksum. Flush writes them and cuts the image,
    // after the list below has made this block the last.
    changed_ = true;
  }
  blocks_.resize(kept + (rest != 0));
  descriptor_.BlockCount = static_cast<int64_t>(blocks_.size());
  descriptor_.UncompressedSize = size;
  // A block that was only begun lies behind the end of the image.
  if (rest == 0) image_.SetSize(std::min(image_.GetSize(), EndOfBlocks()));
}

}  // namespace krv
