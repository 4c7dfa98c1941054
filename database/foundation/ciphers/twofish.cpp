// Twofish, but for the odd round keys: their second summand is halved where the published cipher
// doubles it. Database files depend on that.

#include "byte_field.h"
#include "cipher_of.h"

namespace krv {
namespace {

using Bytes = std::array<uint8_t, 4>;
using ByteTable = std::array<uint8_t, 256>;

// The two fixed permutations of bytes are made of four permutations of half-bytes each.
constexpr ByteTable MakePermutation(const std::array<std::array<uint8_t, 16>, 4>& parts) {
  ByteTable table{};
  for (size_t in = 0; in < 256; ++in) {
    // `a` is the high half-byte and `b` the low one. Two passes mix them and send them through two
    // tables each. For the first permutation, input 0 gives a = 8, b = 0xE after the first pass
    // and a = 9, b = 0xA after the second, so entry 0 is 0xA9.
    uint8_t a = in >> 4, b = in & 15;
    for (size_t i = 0; i < 4; i += 2) {
      const uint8_t sum = a ^ b;
      // The middle term is `b` rotated right by one bit within four bits.
      const uint8_t turned = a ^ ((b >> 1 | b << 3) & 15) ^ (8 * a & 15);
      a = parts[i][sum];
      b = parts[i + 1][turned];
    }
    table[in] = static_cast<uint8_t>(b << 4 | a);
  }
  return table;
}

constexpr ByteTable kPermutations[2] = {
    MakePermutation(
        {{{0x8, 0x1, 0x7, 0xD, 0x6, 0xF, 0x3, 0x2, 0x0, 0xB, 0x5, 0x9, 0xE, 0xC, 0xA, 0x4},
          {0xE, 0xC, 0xB, 0x8, 0x1, 0x2, 0x3, 0x5, 0xF, 0x4, 0xA, 0x6, 0x7, 0x0, 0x9, 0xD},
          {0xB, 0xA, 0x5, 0xE, 0x6, 0xD, 0x9, 0x0, 0xC, 0x8, 0xF, 0x3, 0x2, 0x4, 0x7, 0x1},
          {0xD, 0x7, 0xF, 0x4, 0x1, 0x2, 0x6, 0xE, 0x9, 0xB, 0x3, 0x0, 0x8, 0x5, 0xC, 0xA}}}),
    MakePermutation(
        {{{0x2, 0x8, 0xB, 0xD, 0xF, 0x7, 0x6, 0xE, 0x3, 0x1, 0x9, 0x4, 0x0, 0xA, 0xC, 0x5},
          {0x1, 0xE, 0x2, 0xB, 0x4, 0xC, 0x3, 0x7, 0x6, 0xD, 0xA, 0x5, 0xF, 0x9, 0x0, 0x8},
          {0x4, 0xC, 0x7, 0x5, 0x1, 0x6, 0x9, 0xA, 0x0, 0xE, 0xD, 0x8, 0x2, 0xB, 0x3, 0xF},
          {0xB, 0x9, 0x5, 0x1, 0xC, 0x3, 0xD, 0xE, 0x6, 0x4, 0x7, 0xF, 0x2, 0x0, 0x8, 0xA}}})};

// kSpread[i][b]: what byte b in place i contributes to a mixed word.
constexpr auto kSpread = [] {
  constexpr uint8_t kFactors[4][4] = {{0x01, 0xEF, 0x5B, 0x5B},
                                      {0x5B, 0xEF, 0xEF, 0x01},
                                      {0xEF, 0x5B, 0x01, 0xEF},
                                      {0xEF, 0x01, 0xEF, 0x5B}};
  std::array<std::array<uint32_t, 256>, 4> spread{};
  for (size_t row = 0; row < 4; ++row) {
    for (size_t place = 0; place < 4; ++place) {
      for (uint32_t b = 0; b < 256; ++b) {
        // Row r fills byte r of the word, so the four rows never overlap. Byte 1 in place 0 gives
        // its column of factors, 0xEFEF5B01.
        spread[place][b] |= uint32_t{FieldProduct(b, kFactors[row][place], 0x169)} << (8 * row);
      }
    }
  }
  return spread;
}();

// The Reed-Solomon step: eight bytes of the key become four bytes of the S-box key.
Bytes Condense(const std::byte* key) {
  // A matrix product in the field of 0x14D: each row gives one byte, the xor of eight products. It
  // reads exactly eight bytes from `key`.
  constexpr uint8_t kFactors[4][8] = {{0x01, 0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E},
                                      {0xA4, 0x56, 0x82, 0xF3, 0x1E, 0xC6, 0x68, 0xE5},
                                      {0x02, 0xA1, 0xFC, 0xC1, 0x47, 0xAE, 0x3D, 0x19},
                                      {0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E, 0x03}};
  Bytes condensed{};
  for (size_t row = 0; row < 4; ++row) {
    for (size_t i = 0; i < 8; ++i) {
      condensed[row] ^= FieldProduct(static_cast<uint8_t>(key[i]), kFactors[row][i], 0x14D);
    }
  }
  return condensed;
}

// A byte in place `place` of a word, substituted under the stirring bytes, last group first.
// kBoxes[place][n] says which permutation comes before group n is added; the last one has none.
uint8_t Substitute(uint8_t byte, size_t place, std::span<const Bytes> groups) {
  constexpr uint8_t kBoxes[4][5] = {
      {1, 0, 0, 1, 1}, {0, 0, 1, 1, 0}, {1, 1, 0, 0, 0}, {0, 1, 1, 0, 1}};
  // The number of groups sets the number of steps. With two groups, place 0 goes through
  // permutation 0, adds groups[1], goes through 0 again, adds groups[0] and ends with permutation
  // 1.
  for (size_t group = groups.size(); group > 0; --group) {
    byte = kPermutations[kBoxes[place][group]][byte] ^ groups[group - 1][place];
  }
  return kPermutations[kBoxes[place][0]][byte];
}

class Twofish {
 public:
  static constexpr std::string_view kClassName = "TCipher_Twofish";
  static constexpr size_t kBlockBytes = 16, kMaxKeyBytes = 32;
  using Block = CodingBlock<kBlockBytes>;

  void SetKey(std::span<const std::byte> key) {
    std::array<std::byte, kMaxKeyBytes> padded{};
    std::ranges::copy(key, padded.begin());
    // The key is padded with zeros to 16, 24 or 32 bytes, 8 bytes a group. An empty key is 16 zero
    // bytes, and more than 32 bytes don't fit.
    const size_t groups = key.size() <= 16 ? 2 : key.size() <= 24 ? 3 : 4;
    std::array<Bytes, 4> even{}, odd{}, stirring{};
    for (size_t i = 0; i < groups; ++i) {
      std::memcpy(&even[i], &padded[8 * i], 4);
      std::memcpy(&odd[i], &padded[8 * i + 4], 4);
      // Stored backwards: since Substitute starts with the last group, the first eight bytes of
      // the key are the first to be applied.
      stirring[groups - 1 - i] = Condense(&padded[8 * i]);
    }

    // Puts the same byte in all four places. Only the groups in use are passed on, as even a zero
    // group would add another substitution.
    const auto mix = [groups](uint8_t byte, const std::array<Bytes, 4>& by) {
      uint32_t mixed = 0;
      for (size_t place = 0; place < 4; ++place) {
        mixed ^= kSpread[place][Substitute(byte, place, std::span(by).first(groups))];
      }
      return mixed;
    };
    for (size_t i = 0; i < keys_.size(); i += 2) {
      const uint32_t a = mix(static_cast<uint8_t>(i), even);
      const uint32_t b = std::rotl(mix(static_cast<uint8_t>(i + 1), odd), 8);
      keys_[i] = a + b;
      // Both sums wrap at 32 bits, and the shift drops the lowest bit of `b`: 5 adds 2. Encrypt
      // and Decrypt share these keys, so they stay inverse to each other.
      keys_[i + 1] = std::rotl(a + (b >> 1), 9);
    }
    // Substitution and spreading are worked out here for every byte value, so that Mix needs just
    // four lookups. The tables depend on the key and are rebuilt with it.
    for (size_t place = 0; place < 4; ++place) {
      for (size_t b = 0; b < 256; ++b) {
        boxes_[place][b] = kSpread[place][Substitute(static_cast<uint8_t>(b), place,
                                                     std::span(stirring).first(groups))];
      }
    }
  }

  Block Encrypt(Block in) const {
    auto [a, b, c, d] = in ^ Keys(0);
    for (size_t round = 0; round < kRounds; round += 2) {
      // `x` and `y` are only read, and `z` and `w` change. Decrypt can therefore compute the same
      // `first` and `second` again and take them back out.
      const auto step = [this](uint32_t x, uint32_t y, uint32_t& z, uint32_t& w, size_t at) {
        const uint32_t first = Mix(x), second = Mix(std::rotl(y, 8));
        z = std::rotr(z ^ (first + second + keys_[at]), 1);
        w = std::rotl(w, 1) ^ (first + 2 * second + keys_[at + 1]);
      };
      step(a, b, c, d, 8 + 2 * round);
      // The halves swap roles instead of places, so one turn of the loop does two rounds. The last
      // turn, with round = 14, uses keys 36 to 39.
      step(c, d, a, b, 10 + 2 * round);
    }
    // The halves leave in crossed order, and Decrypt takes them in that way.
    return Block{c, d, a, b} ^ Keys(4);
  }

  Block Decrypt(Block in) const {
    auto [c, d, a, b] = in ^ Keys(4);
    for (size_t round = kRounds; round > 0; round -= 2) {
      const auto step = [this](uint32_t x, uint32_t y, uint32_t& z, uint32_t& w, size_t at) {
        const uint32_t first = Mix(x), second = Mix(std::rotl(y, 8));
        z = std::rotl(z, 1) ^ (first + second + keys_[at]);
        w = std::rotr(w ^ (first + 2 * second + keys_[at + 1]), 1);
      };
      // Keys run backwards: the first turn uses 38 and 39, then 36 and 37, and the last one ends
      // with 8 and 9. The rotations are reversed and change sides with the xor.
      step(c, d, a, b, 6 + 2 * round);
      step(a, b, c, d, 4 + 2 * round);
    }
    return Block{a, b, c, d} ^ Keys(0);
  }

 private:
  static constexpr size_t kRounds = 16;

  Block Keys(size_t at) const { return {keys_[at], keys_[at + 1], keys_[at + 2], keys_[at + 3]}; }

  uint32_t Mix(uint32_t word) const {
    return boxes_[0][word & 0xFF] ^ boxes_[1][word >> 8 & 0xFF] ^ boxes_[2][word >> 16 & 0xFF] ^
           boxes_[3][word >> 24];
  }

  std::array<uint32_t, 8 + 2 * kRounds> keys_;  // four for each end, then two for each round
  std::array<std::array<uint32_t, 256>, 4> boxes_;
};

}  // namespace

constinit const TCipherClass TCipher_Twofish = MakeCipherClass<Twofish>();

}  // namespace krv
