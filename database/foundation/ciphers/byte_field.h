// Arithmetic in GF(2^8), and the S-boxes and round tables that ciphers derive from it.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace krv {

// The product of two bytes modulo `polynomial`, which has nine bits.
constexpr uint8_t FieldProduct(uint32_t a, uint32_t b, uint32_t polynomial) {
  uint32_t product = 0;
  for (; b != 0; b >>= 1) {
    if (b & 1) product ^= a;
    a <<= 1;
    if (a & 0x100) a ^= polynomial;
  }
  return static_cast<uint8_t>(product);
}

// The S-box is a byte's inverse under an affine map; the diffusion step spreads four substituted
// bytes over a word with the factors 2, 1, 1, 3. Both steps are one look-up per byte: spread[i][b]
// is what byte b in place i contributes to the word. For decryption, gather[i][b] combines the
// inverse S-box and the inverse diffusion.
struct RoundTables {
  std::array<uint8_t, 256> substitute, restore;
  std::array<std::array<uint32_t, 256>, 4> spread, gather;

  constexpr RoundTables(uint32_t polynomial, const std::array<uint8_t, 8>& mix, uint8_t constant)
      : substitute{}, restore{}, spread{}, gather{} {
    // The powers of a generator lead from each byte to its inverse.
    std::array<uint8_t, 255> powers{};
    const uint8_t generator = FindGenerator(polynomial);
    uint8_t power = 1;
    for (uint8_t& p : powers) {
      p = power;
      power = FieldProduct(power, generator, polynomial);
    }
    substitute[0] = constant;
    for (size_t i = 0; i < powers.size(); ++i) {
      const uint8_t inverse = powers[(powers.size() - i) % powers.size()];
      uint8_t mixed = constant;
      for (size_t bit = 0; bit < 8; ++bit) {
        if (inverse >> bit & 1) mixed ^= mix[bit];
      }
      substitute[powers[i]] = mixed;
    }
    for (size_t b = 0; b < 256; ++b) restore[substitute[b]] = static_cast<uint8_t>(b);

    const auto word = [polynomial](uint8_t byte, const std::array<uint8_t, 4>& factors) {
      uint32_t joined = 0;
      for (size_t i = 0; i < 4; ++i) {
        joined |= uint32_t{FieldProduct(byte, factors[i], polynomial)} << (8 * i);
      }
      return joined;
    };
    for (size_t b = 0; b < 256; ++b) {
      const uint32_t out = word(substitute[b], {2, 1, 1, 3});
      const uint32_t back = word(restore[b], {14, 9, 13, 11});
      for (int i = 0; i < 4; ++i) {
        spread[i][b] = std::rotl(out, 8 * i);
        gather[i][b] = std::rotl(back, 8 * i);
      }
    }
  }

  // The inverse diffusion without substitution, for the round keys of decryption.
  constexpr uint32_t Gather(uint32_t word) const {
    uint32_t gathered = 0;
    for (int i = 0; i < 4; ++i) gathered ^= gather[i][substitute[word >> (8 * i) & 0xFF]];
    return gathered;
  }

  // Spreading alone.
  constexpr uint32_t Spread(uint32_t word) const {
    uint32_t out = 0;
    for (int i = 0; i < 4; ++i) out ^= spread[i][restore[word >> (8 * i) & 0xFF]];
    return out;
  }

 private:
  static constexpr uint8_t FindGenerator(uint32_t polynomial) {
    for (uint8_t candidate = 2;; ++candidate) {
      int order = 1;
      for (uint8_t p = candidate; p != 1; p = FieldProduct(p, candidate, polynomial)) ++order;
      if (order == 255) return candidate;
    }
  }
};

}  // namespace krv
