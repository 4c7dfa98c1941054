/*
 * Checks the compressors by round trips over generated inputs, by calls they must refuse, and by
 * damaged data. Most tests go through the common entry points; two call PPM directly to choose an
 * order and memory size themselves. The generators use a fixed seed, so each run sees the same
 * bytes.
 */
#include "compression.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <string>

#include "compressors.h"
#include "little_endian.h"

namespace krv {
namespace {

using Bytes = std::vector<std::byte>;

// Gives values from 0 to `values` - 1: 256 leaves nothing to compress, while 3 leaves much.
Bytes Random(size_t size, int values) {
  std::mt19937 random(7);
  Bytes bytes(size);
  for (std::byte& byte : bytes) byte = static_cast<std::byte>(random() % values);
  return bytes;
}

// Words of a small vocabulary, the frequent ones first.
Bytes Text(size_t size) {
  std::mt19937 random(7);
  std::vector<std::string> words(2000);
  for (std::string& word : words) {
    for (size_t i = 2 + random() % 8; i > 0; --i) word += static_cast<char>('a' + random() % 16);
    word += ' ';
  }
  Bytes bytes;
  while (bytes.size() < size) {
    // The exponent is at least 0 and below 1, so `at` runs from 1 to just under 2000 and the index
    // stays in range. An exponent of 0.5 gives 44.7 and so index 43; the first word alone takes
    // about 9 percent of the draws.
    const double at = std::pow(words.size(), static_cast<double>(random()) / 4294967296.0);
    for (const char c : words[static_cast<size_t>(at) - 1])
      bytes.push_back(static_cast<std::byte>(c));
  }
  // The last word may go past the size and is cut.
  bytes.resize(size);
  return bytes;
}

constexpr auto kNone = TKRVCompressionAlgorithm::None, kZlib = TKRVCompressionAlgorithm::Zlib,
               kBzip = TKRVCompressionAlgorithm::Bzip, kPpm = TKRVCompressionAlgorithm::Ppm;

TEST(Compression, GivesBackWhatItCompressed) {
  Bytes cycle(100000);
  // The cast wraps at 256, so the same run of 256 bytes repeats.
  for (size_t i = 0; i < cycle.size(); ++i) cycle[i] = static_cast<std::byte>(i);
  const Bytes inputs[] = {Random(1, 256),
                          Random(300, 256),
                          Random(30000, 256),
                          Random(100000, 3),
                          Text(300000),
                          Bytes(300000, std::byte{'x'}),
                          cycle};
  for (const auto algorithm : {kZlib, kBzip, kPpm}) {
    for (const uint8_t mode : {1, 5, 9}) {
      for (const Bytes& input : inputs) {
        // The expected size below is exact, so one byte too many would already make decompression
        // fail.
        const auto coded = CompressBuffer(algorithm, mode, input);
        ASSERT_TRUE(coded);
        EXPECT_EQ(DecompressBuffer(algorithm, *coded, input.size()), input)
            << static_cast<int>(algorithm) << " at " << int{mode} << " over " << input.size();
      }
    }
  }
}

TEST(Compression, PpmStartsAgainWhenItsMemoryIsFull) {
  Bytes input = Text(300000);
  // Random bytes between two stretches of text fill the model with contexts that hardly recur.
  // Afterwards, encoder and decoder must have started again at the same symbol for the rest of the
  // text to match.
  std::ranges::copy(Random(100000, 256), input.begin() + 100000);
  // Order 16 in one megabyte is a pair that no mode offers, hence the direct call.
  const auto coded = PPMCompressBuffer(input, 16, 1);
  ASSERT_TRUE(coded);
  EXPECT_TRUE(PPMDecompressBuffer(*coded, input.size()) == input);
}

TEST(Compression, RefusesWhatItCannotDo) {
  const Bytes input = Text(100);
  EXPECT_FALSE(CompressBuffer(kNone, 5, input));
  EXPECT_FALSE(CompressBuffer(TKRVCompressionAlgorithm{4}, 5, input));
  EXPECT_FALSE(CompressBuffer(kZlib, 5, {}));
  for (const auto algorithm : {kZlib, kBzip, kPpm}) {
    // Only ZLIB has a mode 0.
    EXPECT_EQ(CompressBuffer(algorithm, 0, input).has_value(), algorithm == kZlib);
    EXPECT_FALSE(CompressBuffer(algorithm, 10, input));
    EXPECT_FALSE(DecompressBuffer(algorithm, {}, 100));
  }
}

TEST(Compression, NoticesDamage) {
  const Bytes input = Text(5000);
  for (const auto algorithm : {kZlib, kBzip, kPpm}) {
    const Bytes coded = *CompressBuffer(algorithm, 1, input);
    EXPECT_FALSE(DecompressBuffer(algorithm, coded, input.size() - 1)) << "more than expected";
    // The expected size is a limit: a gigabyte allowed still gives back the 5000 bytes that are
    // there.
    EXPECT_EQ(DecompressBuffer(algorithm, coded, 1 << 30), input) << "less than expected";
    // Tries each length up to 8, then takes growing steps: 10, 12, 14, 16, 19.
    for (size_t size = 0; size < coded.size(); size += 1 + size / 8) {
      EXPECT_FALSE(DecompressBuffer(algorithm, std::span(coded).first(size), input.size()))
          << static_cast<int>(algorithm) << ": " << size << " of " << coded.size();
    }
    // With a wrong byte, decompression may succeed, but never gives the original input.
    for (size_t at = 4; at < coded.size() - 4; at += 1 + coded.size() / 50) {
      Bytes damaged = coded;
      damaged[at] ^= std::byte{0x10};
      EXPECT_NE(DecompressBuffer(algorithm, damaged, input.size()), input) << at;
    }
  }
}

TEST(Compression, ReadsTheHeaderOfPpm) {
  const Bytes coded = *PPMCompressBuffer(Text(100), 5, 2);
  // Order 5 is stored as 4, two megabytes as 1 << 4, and the variant as 6 << 12.
  EXPECT_EQ(Load<uint32_t>(coded, 0), 0x6014u);
  Bytes other = coded;
  Store<uint32_t>(other, 0, 0x5014);  // another variant
  EXPECT_FALSE(PPMDecompressBuffer(other, 100));
}

TEST(Compression, KnowsItsNamesAndBlockSizes) {
  EXPECT_EQ(GetCompressionAlgorithmByName("ppm"), kPpm);
  EXPECT_EQ(GetCompressionAlgorithmByName("ZliB"), kZlib);
  EXPECT_EQ(GetCompressionAlgorithmByName("ZIP"), kNone);
  // Both ends of each range of modes, since an error in a comparison would show there.
  const struct {
    uint8_t mode;
    int32_t size;
  } cases[] = {{0, 102400}, {1, 524288}, {3, 524288}, {4, 1048576}, {6, 1048576}, {7, 1572864}};
  for (const auto& c : cases) EXPECT_EQ(GetDefaultBlockSize(c.mode), c.size) << int{c.mode};
}

}  // namespace
}  // namespace krv
