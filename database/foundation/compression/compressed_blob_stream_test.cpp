/*
 * Drives the BLOB stream over an image in memory and compares it with a plain byte vector that
 * goes through the same changes. The parameterized fixture runs its tests once per algorithm, None
 * included: it writes through one stream and reads back both through that one and through a second
 * stream opened on the same image. The remaining tests fix the algorithm to pin down the block
 * layout, the default block size and the error codes that damage raises. A stored value is read
 * back from image and descriptor together, and asking for the descriptor flushes the image first.
 */
#include "compressed_blob_stream.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "krv_exception.h"
#include "little_endian.h"

namespace krv {
namespace {

using Bytes = std::vector<std::byte>;

// Not zero, so that an offset counted from the start of the stream instead of the start of the
// image gives wrong data.
constexpr int64_t kStart = 7;  // something else comes first in the image's stream

// The same size gives the same bytes, and a shorter sample is the beginning of a longer one. The
// first twelve bytes are zero (11 * 11 >> 7 is 0, 12 * 12 >> 7 is 1); later values wrap at 256.
Bytes Sample(size_t size) {
  Bytes bytes(size);
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::byte>(i * i >> 7);
  return bytes;
}

Bytes ReadAll(TKRVStream& stream) {
  Bytes bytes(static_cast<size_t>(stream.GetSize()));
  stream.SetPosition(0);
  EXPECT_EQ(stream.Read(bytes), bytes.size());
  return bytes;
}

// The block size is given, so the mode doesn't choose it. Mode 1 is one that each of the
// compressors accepts.
TKRVBlobDescriptor Descriptor(TKRVCompressionAlgorithm algorithm) {
  return {.BlockSize = 102400,
          .StartPosition = kStart,
          .CompressionAlgorithm = algorithm,
          .CompressionMode = 1};
}

class CompressedBlobStream : public testing::TestWithParam<TKRVCompressionAlgorithm> {
 protected:
  // The value as another stream over the same image reads it.
  Bytes Stored() {
    // Descriptor flushes blob_ before the second stream looks at the image, which would otherwise
    // lack the block still kept uncompressed.
    TKRVCompressedBLOBStream stored(image_, /*isNew=*/false, blob_.Descriptor());
    return ReadAll(stored);
  }

  // Declared before blob_, which refers to it, so that it is built first and destroyed last.
  TKRVMemoryStream image_{Bytes(kStart)};
  TKRVCompressedBLOBStream blob_{image_, /*isNew=*/true, Descriptor(GetParam())};
};

TEST_P(CompressedBlobStream, KeepsAValueThatGrowsAndShrinks) {
  Bytes expected = Sample(250000);
  EXPECT_EQ(blob_.Write(expected), expected.size());
  EXPECT_EQ(Stored(), expected);

  // The steps build on each other: each starts from the value that the one before left behind, so
  // their order matters. `expected` is kept in step by hand.
  const struct {
    const char* name;
    std::function<void()> change;
  } changes[] = {
      {"append",
       [&] {
         const Bytes more = Sample(100);
         blob_.SetPosition(blob_.GetSize());
         blob_.Write(more);
         expected.insert(expected.end(), more.begin(), more.end());
       }},
      {"write behind the end",
       [&] {
         // The value ends at 250100 here, so the stream has to fill 49900 bytes with zeros, as
         // resize does in `expected`.
         blob_.SetPosition(300000);
         blob_.Write(Sample(3000));
         expected.resize(300000);
         const Bytes more = Sample(3000);
         expected.insert(expected.end(), more.begin(), more.end());
       }},
      {"write nothing behind the end",
       [&] {
         // An empty write must not fill the gap either: the value stays at 303000 bytes.
         blob_.SetPosition(400000);
         blob_.Write({});
       }},
      {"cut inside a block",
       [&] {
         // One full block of 102400 bytes and a single byte of the second remain.
         blob_.SetSize(102401);
         expected.resize(102401);
       }},
      {"cut the open block",
       [&] {
         // Drops the one-byte second block, which is also the block that blob_ read last.
         blob_.SetSize(102400);
         expected.resize(102400);
       }},
      {"extend",
       [&] {
         // Two full blocks and one byte: the zeros fill a second block and begin a third.
         blob_.SetSize(204801);
         expected.resize(204801);
       }},
      {"cut to whole blocks",
       [&] {
         blob_.SetSize(102400);
         expected.resize(102400);
       }},
      {"empty",
       [&] {
         blob_.SetSize(0);
         expected.clear();
       }},
      {"begin again",
       [&] {
         expected = Sample(5);
         blob_.SetPosition(0);
         blob_.Write(expected);
       }},
  };
  for (const auto& c : changes) {
    c.change();
    EXPECT_TRUE(ReadAll(blob_) == expected) << c.name;
    EXPECT_TRUE(Stored() == expected) << c.name;
    // Blocks that were cut off or rewritten must not stay behind in the image. Each block may cost
    // its header of 20 bytes, and the 50 bytes leave room for tiny values, such as the last one of
    // five bytes, that grow when compressed.
    EXPECT_LE(image_.GetSize(), kStart + 20 * blob_.Descriptor().BlockCount + expected.size() + 50)
        << c.name;
  }
}

TEST_P(CompressedBlobStream, ReadsFromAnywhere) {
  const Bytes expected = Sample(250000);
  blob_.Write(expected);
  // The positions jump back and forth between blocks. 102399 is the last byte of the first block,
  // so its read goes on into the second; 204800 begins the third. With both ends clamped to the
  // size, 249999 expects one byte, and 250000 and 300000 expect none.
  for (const size_t at : {249999, 102399, 0, 204800, 250000, 300000}) {
    blob_.SetPosition(static_cast<int64_t>(at));
    Bytes part(3);
    part.resize(blob_.Read(part));
    const size_t from = std::min(at, expected.size()), to = std::min(at + 3, expected.size());
    EXPECT_EQ(part, Bytes(expected.begin() + from, expected.begin() + to)) << at;
  }
}

INSTANTIATE_TEST_SUITE_P(All, CompressedBlobStream,
                         testing::Values(TKRVCompressionAlgorithm::None,
                                         TKRVCompressionAlgorithm::Zlib,
                                         TKRVCompressionAlgorithm::Bzip,
                                         TKRVCompressionAlgorithm::Ppm));

TEST(CompressedBlobImage, IsARowOfBlocks) {
  TKRVMemoryStream image{Bytes(kStart)};
  TKRVCompressedBLOBStream blob(image, true, Descriptor(TKRVCompressionAlgorithm::Zlib));
  blob.Write(Sample(250000));
  EXPECT_EQ(blob.Descriptor().BlockCount, 3);
  EXPECT_EQ(blob.Descriptor().UncompressedSize, 250000);
  // Walks the headers: compressed size at 0, plain size at 4, and at 12 the distance to the next
  // block, which is the 20 bytes of header plus the compressed data. 250000 bytes make two full
  // blocks and one of 45200.
  size_t at = kStart;
  for (const int32_t plainSize : {102400, 102400, 45200}) {
    const auto compressedSize = Load<int32_t>(image.Memory(), at);
    EXPECT_EQ(Load<int32_t>(image.Memory(), at + 4), plainSize);
    EXPECT_EQ(Load<int64_t>(image.Memory(), at + 12), 20 + compressedSize);
    at += 20 + compressedSize;
  }
  EXPECT_EQ(image.GetSize(), static_cast<int64_t>(at));

  // Only the end can be written.
  blob.SetPosition(100);
  EXPECT_EQ(blob.Write(Sample(10)), 0u);
}

TEST(CompressedBlobImage, TakesABlockSizeFromTheModeWhereNoneIsGiven) {
  TKRVMemoryStream image;
  TKRVCompressedBLOBStream blob(
      image, true, {.CompressionAlgorithm = TKRVCompressionAlgorithm::Zlib, .CompressionMode = 5});
  EXPECT_EQ(blob.Descriptor().BlockSize, 1048576);
}

TEST(CompressedBlobImage, RaisesWhenItIsDamaged) {
  TKRVMemoryStream intact{Bytes(kStart)};
  TKRVCompressedBLOBStream blob(intact, true, Descriptor(TKRVCompressionAlgorithm::Zlib));
  const Bytes value = Sample(150000);
  blob.Write(value);
  // A copy, taken after the flush, so `intact` now holds both blocks, of 102400 and 47600 plain
  // bytes.
  const TKRVBlobDescriptor descriptor = blob.Descriptor();

  // Each case damages its own copy of the image or the descriptor and names the error code it
  // expects. Offsets count from kStart, where the first header lies: 4 is its plain size, 8 its
  // checksum, 12 the distance to the next block, and 20 the first compressed byte. Cutting the
  // image to 19 bytes leaves less than one header.
  const struct {
    int32_t code;
    std::function<void(TKRVMemoryStream&, TKRVBlobDescriptor&)> damage;
  } cases[] = {
      {10081,
       [](auto& image, auto& d) {
         d.CompressionAlgorithm = TKRVCompressionAlgorithm::None;
         d.UncompressedSize = image.GetSize() - kStart + 1;
       }},
      {10081,
       [](auto&, auto& d) {
         d.CompressionAlgorithm = TKRVCompressionAlgorithm::None;
         d.UncompressedSize = -1;
       }},
      {10088, [](auto&, auto& d) { d.BlockCount = int64_t{1} << 40; }},
      {10088, [](auto&, auto& d) { d.BlockCount = -1; }},
      {10082, [](auto& image, auto&) { image.SetSize(kStart + 19); }},
      {10083, [](auto& image, auto&) { Store<int32_t>(image.Memory(), kStart, -1); }},
      {10083, [](auto& image, auto&) { Store<int64_t>(image.Memory(), kStart + 12, 0); }},
      {10086, [](auto& image, auto&) { image.SetSize(image.GetSize() - 1); }},
      {10087, [](auto& image, auto&) { image.Memory()[kStart + 20] ^= std::byte{0xFF}; }},
      {10087, [](auto&, auto& d) { d.CompressionAlgorithm = TKRVCompressionAlgorithm{9}; }},
      {10088, [](auto&, auto& d) { d.BlockSize = 102401; }},
      {10088, [](auto& image, auto&) { Store<int32_t>(image.Memory(), kStart + 4, 0x7FFFFFFF); }},
      {10089, [](auto& image, auto&) { image.Memory()[kStart + 8] ^= std::byte{1}; }},
  };
  for (const auto& c : cases) {
    TKRVMemoryStream image;
    image.LoadFromStream(intact);
    TKRVBlobDescriptor damaged = descriptor;
    c.damage(image, damaged);
    try {
      // Damage may come to light in the constructor or only when the data are read, so both stand
      // inside the try.
      TKRVCompressedBLOBStream stored(image, false, damaged);
      ReadAll(stored);
      ADD_FAILURE() << c.code;
    } catch (const EKRVException& e) {
      EXPECT_EQ(e.NativeError, c.code) << e.what();
    }
  }
}

TEST(CompressedBlobImage, RaisesWhenItCannotBeCompressed) {
  TKRVMemoryStream image;
  TKRVCompressedBLOBStream blob(
      image, true, {.CompressionAlgorithm = TKRVCompressionAlgorithm::Bzip, .CompressionMode = 0});
  // BZIP has no mode 0, but Write only keeps these few bytes uncompressed. The failure comes when
  // Flush has to compress them.
  blob.Write(Sample(10));
  try {
    blob.Flush();
    FAIL();
  } catch (const EKRVException& e) {
    EXPECT_EQ(e.NativeError, 10085);
  }
}

}  // namespace
}  // namespace krv
