// Checksums and ciphers over database pages, and compressors over BLOB blocks.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "compression.h"
#include "crc32.h"
#include "database_cipher.h"

namespace krv {
namespace {

// Measures the speed of checksums, ciphers and compressors on data held in memory. Inputs are
// built before the timed loops, from constant bytes or a fixed seed, so runs are comparable. Each
// benchmark reports bytes of plain data per second, and the compressors also report how far a
// block shrinks.
constexpr size_t kPageData = 4096 - 40;

void Checksum(benchmark::State& state) {
  const std::vector<std::byte> page(kPageData, std::byte{'x'});
  for (auto _ : state) benchmark::DoNotOptimize(CRC32(0, page));
  state.SetBytesProcessed(state.iterations() * page.size());
}
BENCHMARK(Checksum);

template <bool kEncrypts>
void Cipher(benchmark::State& state) {
  const auto type = static_cast<TKRVCipherType>(state.range(0));
  DatabaseCipher cipher("password");
  std::vector<std::byte> page(kPageData, std::byte{'x'});
  for (auto _ : state) {
    // Encrypt writes over its own source, so each pass takes the previous result as input. The
    // amount of work counted stays one page.
    const bool known =
        kEncrypts ? cipher.Encrypt(type, page, page.data()) : cipher.Decrypt(type, page);
    if (!known) state.SkipWithError("no such cipher");
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * page.size());
  state.SetLabel(std::string(kCipherTypeNames[state.range(0)]));
}
// Both ends of the range are included, so types 0 to 7 run, and each also indexes
// kCipherTypeNames.
BENCHMARK(Cipher<true>)->Name("Encrypt")->DenseRange(0, 7);
BENCHMARK(Cipher<false>)->Name("Decrypt")->DenseRange(0, 7);

// A commit of several pages.
void EncryptPages(benchmark::State& state) {
  DatabaseCipher cipher("password");
  std::vector<std::byte> plain(state.range(0) * kPageData, std::byte{'x'}), stored = plain;
  std::vector<CodedCopy> pages;
  // Pairs equal offsets of both buffers, for three pages 0, 4056 and 8112. The entries hold
  // pointers, so neither vector may grow afterwards.
  for (size_t at = 0; at < plain.size(); at += kPageData)
    pages.push_back({&plain[at], &stored[at]});
  for (auto _ : state) {
    benchmark::DoNotOptimize(cipher.EncryptPages(TKRVCipherType::Rijndael_128, kPageData, pages));
  }
  state.SetBytesProcessed(state.iterations() * plain.size());
}
BENCHMARK(EncryptPages)->DenseRange(1, 8);

// One BLOB block of text, or of what can't be compressed.
std::vector<std::byte> Block(bool isText) {
  std::mt19937 random(7);
  std::vector<std::string> words(3000);
  for (std::string& word : words) {
    // Words have 2 to 9 letters from a to t, then a space.
    for (size_t i = 2 + random() % 8; i > 0; --i) word += static_cast<char>('a' + random() % 20);
    word += ' ';
  }
  std::vector<std::byte> block;
  while (block.size() < 524288) {
    if (!isText) {
      block.push_back(static_cast<std::byte>(random()));
      continue;
    }
    // The exponent lies in [0, 1), so place lies in [1, 3000) and early words come up far more
    // often, as in real text. An exponent of 0.5 gives 54.77, hence index 53.
    const double place = std::pow(words.size(), static_cast<double>(random()) / 4294967296.0);
    for (const char c : words[static_cast<size_t>(place) - 1]) {
      block.push_back(static_cast<std::byte>(c));
    }
  }
  return block;
}

template <bool kCompresses, bool kIsText>
void Compressor(benchmark::State& state) {
  const auto algorithm = static_cast<TKRVCompressionAlgorithm>(state.range(0));
  const std::vector<std::byte> block = Block(kIsText);
  // Made once before timing: it is the input for decompression and gives the ratio in both
  // directions.
  const auto coded = CompressBuffer(algorithm, static_cast<uint8_t>(state.range(1)), block);
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        kCompresses ? CompressBuffer(algorithm, static_cast<uint8_t>(state.range(1)), block)
                    : DecompressBuffer(algorithm, *coded, block.size()));
  }
  state.SetBytesProcessed(state.iterations() * block.size());
  // A block of 524288 bytes coded in 131072 shows 25.
  state.counters["percent"] = 100.0 * coded->size() / block.size();
}
const std::vector<std::vector<int64_t>> kAlgorithmsAndModes = {{1, 2, 3}, {1, 5, 9}};
BENCHMARK(Compressor<true, true>)->Name("Compress/text")->ArgsProduct(kAlgorithmsAndModes);
BENCHMARK(Compressor<false, true>)->Name("Decompress/text")->ArgsProduct(kAlgorithmsAndModes);
BENCHMARK(Compressor<true, false>)->Name("Compress/noise")->ArgsProduct({{1, 2, 3}, {5}});
BENCHMARK(Compressor<false, false>)->Name("Decompress/noise")->ArgsProduct({{1, 2, 3}, {5}});

}  // namespace
}  // namespace krv

BENCHMARK_MAIN();
