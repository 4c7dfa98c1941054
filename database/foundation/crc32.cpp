// Sixteen bytes at a time: by carry-less multiplication where the processor has it, else by sixteen
// table look-ups that do not wait for one another.

#include "crc32.h"

#include <immintrin.h>

#include <array>
#include <cstring>

#include "crc32_paths.h"

namespace krv {
namespace {

constexpr uint32_t kPolynomial = 0xEDB88320;  // lowest bit first
constexpr size_t kStep = 16;

constexpr uint32_t TimesX(uint32_t crc) { return (crc >> 1) ^ (crc & 1 ? kPolynomial : 0); }

// kTables[n][b] is the effect of byte b with n more bytes behind it.
constexpr auto kTables = [] {
  std::array<std::array<uint32_t, 256>, kStep> tables{};
  for (uint32_t b = 0; b < 256; ++b) {
    uint32_t crc = b;
    for (int bit = 0; bit < 8; ++bit) crc = TimesX(crc);
    tables[0][b] = crc;
  }
  for (size_t n = 1; n < kStep; ++n) {
    for (size_t b = 0; b < 256; ++b) {
      const uint32_t crc = tables[n - 1][b];
      tables[n][b] = (crc >> 8) ^ tables[0][crc & 0xFF];
    }
  }
  return tables;
}();

// x to the power `exponent` modulo the polynomial, as a factor for bit-reversed numbers.
constexpr uint64_t Factor(int exponent) {
  uint32_t power = 0x80000000;
  for (int i = 0; i < exponent; ++i) power = TimesX(power);
  return uint64_t{power} << 1;
}

// Moves a 128-bit remainder `Bits` further down the message.
template <int Bits>
[[gnu::target("pclmul")]] __m128i Fold(__m128i remainder) {
  const __m128i factors = _mm_set_epi64x(Factor(Bits - 32), Factor(Bits + 32));
  return _mm_xor_si128(_mm_clmulepi64_si128(remainder, factors, 0x00),
                       _mm_clmulepi64_si128(remainder, factors, 0x11));
}

// The same for two remainders in one register.
template <int Bits>
[[gnu::target("vpclmulqdq,avx2")]] __m256i FoldBoth(__m256i remainders) {
  const __m256i factors =
      _mm256_broadcastsi128_si256(_mm_set_epi64x(Factor(Bits - 32), Factor(Bits + 32)));
  return _mm256_xor_si256(_mm256_clmulepi64_epi128(remainders, factors, 0x00),
                          _mm256_clmulepi64_epi128(remainders, factors, 0x11));
}

__m128i LoadStep(const std::byte* at) {
  return _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
}

}  // namespace

uint32_t Crc32ByTables(uint32_t crc, std::span<const std::byte> bytes) {
  const std::byte* at = bytes.data();
  size_t left = bytes.size();
  for (; left >= kStep; at += kStep, left -= kStep) {
    uint8_t block[kStep];
    std::memcpy(block, at, kStep);
    for (int i = 0; i < 4; ++i) block[i] ^= static_cast<uint8_t>(crc >> (8 * i));
    crc = 0;
    for (size_t i = 0; i < kStep; ++i) crc ^= kTables[kStep - 1 - i][block[i]];
  }
  for (; left > 0; ++at, --left) {
    crc = (crc >> 8) ^ kTables[0][(crc ^ static_cast<uint32_t>(*at)) & 0xFF];
  }
  return crc;
}

// Four remainders run side by side, are joined to one, and the tables finish its 16 bytes and what
// is left behind them.
[[gnu::target("pclmul")]] uint32_t Crc32ByMultiplication(uint32_t crc,
                                                         std::span<const std::byte> bytes) {
  constexpr size_t kLanes = 4;
  if (bytes.size() < kLanes * kStep) return Crc32ByTables(crc, bytes);
  const std::byte* at = bytes.data();
  size_t left = bytes.size() - kLanes * kStep;
  __m128i lanes[kLanes];
  for (__m128i& lane : lanes) {
    lane = LoadStep(at);
    at += kStep;
  }
  lanes[0] = _mm_xor_si128(lanes[0], _mm_cvtsi32_si128(static_cast<int>(crc)));
  for (; left >= kLanes * kStep; left -= kLanes * kStep) {
    for (__m128i& lane : lanes) {
      lane = _mm_xor_si128(Fold<kLanes * kStep * 8>(lane), LoadStep(at));
      at += kStep;
    }
  }
  __m128i joined = lanes[0];
  for (size_t i = 1; i < kLanes; ++i) joined = _mm_xor_si128(Fold<kStep * 8>(joined), lanes[i]);
  for (; left >= kStep; at += kStep, left -= kStep) {
    joined = _mm_xor_si128(Fold<kStep * 8>(joined), LoadStep(at));
  }
  std::byte remainder[kStep];
  _mm_storeu_si128(reinterpret_cast<__m128i*>(remainder), joined);
  return Crc32ByTables(Crc32ByTables(0, remainder), {at, left});
}

// Crc32ByMultiplication with two remainders to a register. The last two are a message of 32 bytes
// with the same checksum as all before.
[[gnu::target("vpclmulqdq,avx2")]] uint32_t Crc32ByWideMultiplication(
    uint32_t crc, std::span<const std::byte> bytes) {
  constexpr size_t kLanes = 4, kWide = 2 * kStep;
  if (bytes.size() < kLanes * kWide) return Crc32ByMultiplication(crc, bytes);
  const auto* at = reinterpret_cast<const __m256i*>(bytes.data());
  size_t left = bytes.size() - kLanes * kWide;
  __m256i lanes[kLanes];
  for (__m256i& lane : lanes) lane = _mm256_loadu_si256(at++);
  lanes[0] =
      _mm256_xor_si256(lanes[0], _mm256_zextsi128_si256(_mm_cvtsi32_si128(static_cast<int>(crc))));
  for (; left >= kLanes * kWide; left -= kLanes * kWide) {
    for (__m256i& lane : lanes) {
      lane = _mm256_xor_si256(FoldBoth<kLanes * kWide * 8>(lane), _mm256_loadu_si256(at++));
    }
  }
  __m256i joined = lanes[0];
  for (size_t i = 1; i < kLanes; ++i) {
    joined = _mm256_xor_si256(FoldBoth<kWide * 8>(joined), lanes[i]);
  }
  std::byte remainder[kWide];
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(remainder), joined);
  return Crc32ByMultiplication(Crc32ByTables(0, remainder), bytes.last(left));
}

uint32_t CRC32(uint32_t crc, std::span<const std::byte> bytes) {
  static const auto path = __builtin_cpu_supports("vpclmulqdq") && __builtin_cpu_supports("avx2")
                               ? Crc32ByWideMultiplication
                           : __builtin_cpu_supports("pclmul") ? Crc32ByMultiplication
                                                              : Crc32ByTables;
  return path(crc, bytes);
}

}  // namespace krv
