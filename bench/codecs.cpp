// Checksums and ciphers over database pages, and compressors over BLOB blocks.
#include <benchmark/benchmark.h>

#include <vector>

#include "crc32.h"
#include "database_cipher.h"

namespace krv {
namespace {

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
    const bool known =
        kEncrypts ? cipher.Encrypt(type, page, page.data()) : cipher.Decrypt(type, page);
    if (!known) state.SkipWithError("no such cipher");
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * page.size());
  state.SetLabel(std::string(kCipherTypeNames[state.range(0)]));
}
BENCHMARK(Cipher<true>)->Name("Encrypt")->DenseRange(0, 7);
BENCHMARK(Cipher<false>)->Name("Decrypt")->DenseRange(0, 7);

// A commit of several pages.
void EncryptPages(benchmark::State& state) {
  DatabaseCipher cipher("password");
  std::vector<std::byte> plain(state.range(0) * kPageData, std::byte{'x'}), stored = plain;
  std::vector<CodedCopy> pages;
  for (size_t at = 0; at < plain.size(); at += kPageData)
    pages.push_back({&plain[at], &stored[at]});
  for (auto _ : state) {
    benchmark::DoNotOptimize(cipher.EncryptPages(TKRVCipherType::Rijndael_128, kPageData, pages));
  }
  state.SetBytesProcessed(state.iterations() * plain.size());
}
BENCHMARK(EncryptPages)->DenseRange(1, 8);

}  // namespace
}  // namespace krv

BENCHMARK_MAIN();
