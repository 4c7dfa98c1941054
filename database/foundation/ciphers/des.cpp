// DES, and two ways to apply it three times. Its bits are numbered from the highest down, 1 first,
// as in the published tables.

#include <bit>
#include <utility>

#include "cipher_of.h"

namespace krv {
namespace {

// The S-boxes, as hexadecimal digits: four rows of sixteen for each box.
constexpr std::string_view kSubstitutions[8] = {
    "E4D12FB83A6C5907"
    "0F74E2D1A6CB9538"
    "41E8D62BFC973A50"
    "FC8249175B3EA06D",
    "F18E6B34972DC05A"
    "3D47F28EC01A69B5"
    "0E7BA4D158C6932F"
    "D8A13F42B67C05E9",
    "A09E63F51DC7B428"
    "D709346A285ECBF1"
    "D6498F30B12C5AE7"
    "1AD069874FE3B52C",
    "7DE3069A1285BC4F"
    "D8B56F03472C1AE9"
    "A690CB7DF13E5284"
    "3F06A1D8945BC72E",
    "2C417AB6853FD0E9"
    "EB2C47D150FA3986"
    "421BAD78F9C5630E"
    "B8C71E2D6F09A453",
    "C1AF92680D34E75B"
    "AF427C9561DE0B38"
    "9EF528C3704A1DB6"
    "432C95FABE17608D",
    "4B2EF08D3C975A61"
    "D0B7491AE35C2F86"
    "14BDC37EAF680592"
    "6BD814A7950FE23C",
    "D2846FB1A93E50C7"
    "1FD8A374C56B0E92"
    "7B419CE206ADF358"
    "21E74A8DFC90356B"};
// Output bit i, counted from the top and from 0, is bit kPermutation[i] of the input.
constexpr uint8_t kPermutation[32] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23,
                                      26, 5, 18, 31, 10, 2,  8,  24, 14, 32, 27,
                                      3,  9, 19, 13, 30, 6,  22, 11, 4,  25};
// Leaves out the lowest bit of each key byte: 8, 16 and so on up to 64. The first 28 entries fill
// c in DesKey::Set, the others d.
constexpr uint8_t kKeyChoice[56] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18,
                                    10, 2,  59, 51, 43, 35, 27, 19, 11, 3,  60, 52, 44, 36,
                                    63, 55, 47, 39, 31, 23, 15, 7,  62, 54, 46, 38, 30, 22,
                                    14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
constexpr uint8_t kRoundKeyChoice[48] = {
    14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,  26, 8,  16, 7,  27, 20, 13, 2,
    41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};
// The sum is 28, so c and d end in their starting position.
constexpr uint8_t kKeyRotations[16] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};

// kMixed[box][six bits] is the box's output where the permutation puts it.
constexpr auto kMixed = [] {
  std::array<std::array<uint32_t, 64>, 8> mixed{};
  for (uint32_t box = 0; box < 8; ++box) {
    for (uint32_t in = 0; in < 64; ++in) {
      // The outer two bits choose the row of a box.
      const uint32_t row = (in >> 4 & 2) | (in & 1), column = in >> 1 & 15;
      // For in = 27, binary 011011, the outer bits 0 and 1 give row 1 and the middle four give
      // column 13, which is digit 29 of the box, counted from 0.
      const char digit = kSubstitutions[box][16 * row + column];
      const uint32_t out = uint32_t(digit <= '9' ? digit - '0' : digit - 'A' + 10)
                           << (28 - 4 * box);
      for (uint32_t bit = 0; bit < 32; ++bit) {
        // Placing the bits here spares the permutation in every round. No two boxes share an
        // output bit, so Mix can join eight entries by XOR.
        mixed[box][in] |= (out >> (32 - kPermutation[bit]) & 1) << (31 - bit);
      }
    }
  }
  return mixed;
}();

struct Halves {
  uint32_t left, right;
};

// Exchanges the bits `mask` of b with those `shift` places higher in a.
void Exchange(uint32_t& a, uint32_t& b, int shift, uint32_t mask) {
  // With shift 4 and mask 0x0F, a = 0xF0 and b = 0 give the difference 0x0F, then b = 0x0F and a =
  // 0. The same call again undoes it.
  const uint32_t difference = ((a >> shift) ^ b) & mask;
  b ^= difference;
  a ^= difference << shift;
}

class DesKey {
 public:
  void Set(const std::byte* key) {
    uint64_t bits;
    std::memcpy(&bits, key, sizeof bits);
    // The first key byte becomes the highest, so that bit 1 is the top bit of the number.
    bits = __builtin_bswap64(bits);
    uint64_t chosen = 0;
    for (const uint8_t from : kKeyChoice) chosen = chosen << 1 | (bits >> (64 - from) & 1);
    uint32_t c = static_cast<uint32_t>(chosen >> 28), d = chosen & 0xFFFFFFF;
    for (size_t round = 0; round < 16; ++round) {
      // Turns 28 bits inside a 32-bit word; the mask cuts off what leaves at the top. 0x8000000
      // turned by one place becomes 1.
      const auto rotate = [n = kKeyRotations[round]](uint32_t half) {
        return (half << n | half >> (28 - n)) & 0xFFFFFFF;
      };
      c = rotate(c);
      d = rotate(d);
      const uint64_t joined = uint64_t{c} << 28 | d;
      // The keys of the even and of the odd boxes lie six bits to a byte, the first box on top.
      RoundKey roundKey{};
      for (size_t bit = 0; bit < 48; ++bit) {
        // Bits 0 to 5 belong to box 0 and go to word 0, 6 to 11 to box 1 and word 1, 12 to 17 to
        // box 2 and word 0 again. A new box opens a new byte, whose lower six bits are filled from
        // bit 5 down.
        uint32_t& word = roundKey[bit / 6 % 2];
        if (bit % 6 == 0) word <<= 8;
        word |= static_cast<uint32_t>(joined >> (56 - kRoundKeyChoice[bit]) & 1) << (5 - bit % 6);
      }
      // Decrypting is the same run with the round keys in reverse order, so both orders are
      // stored.
      encrypting_[round] = decrypting_[15 - round] = roundKey;
    }
  }

  Halves Encrypt(Halves block) const { return Run(block, encrypting_); }
  Halves Decrypt(Halves block) const { return Run(block, decrypting_); }

 private:
  using RoundKey = std::array<uint32_t, 2>;
  using Rounds = std::array<RoundKey, 16>;

  // A box reads four bits of the half and one more on each side, so neighbours overlap and the
  // half is turned twice. Turned right by 3, the bits of the even boxes stand at the low end of
  // the bytes; turned left by 1, those of the odd boxes do. The round keys have the same layout.
  static uint32_t Mix(uint32_t half, const RoundKey& key) {
    const uint32_t even = std::rotr(half, 3) ^ key[0], odd = std::rotl(half, 1) ^ key[1];
    return kMixed[0][even >> 24 & 63] ^ kMixed[2][even >> 16 & 63] ^ kMixed[4][even >> 8 & 63] ^
           kMixed[6][even & 63] ^ kMixed[1][odd >> 24 & 63] ^ kMixed[3][odd >> 16 & 63] ^
           kMixed[5][odd >> 8 & 63] ^ kMixed[7][odd & 63];
  }

  static Halves Run(Halves block, const Rounds& rounds) {
    auto [left, right] = block;
    // These five exchanges make the initial permutation. The five after the rounds are the same in
    // reverse order and undo it.
    Exchange(left, right, 4, 0x0F0F0F0F);
    Exchange(left, right, 16, 0x0000FFFF);
    Exchange(right, left, 2, 0x33333333);
    Exchange(right, left, 8, 0x00FF00FF);
    Exchange(left, right, 1, 0x55555555);
    // Two rounds at a time, with left and right changing roles, save the exchange of the halves
    // between rounds.
    for (size_t round = 0; round < 16; round += 2) {
      left ^= Mix(right, rounds[round]);
      right ^= Mix(left, rounds[round + 1]);
    }
    // DES puts out its halves crosswise after the last round. This makes the run undo itself when
    // the round keys are reversed.
    std::swap(left, right);
    Exchange(left, right, 1, 0x55555555);
    Exchange(right, left, 8, 0x00FF00FF);
    Exchange(right, left, 2, 0x33333333);
    Exchange(left, right, 16, 0x0000FFFF);
    Exchange(left, right, 4, 0x0F0F0F0F);
    return {left, right};
  }

  Rounds encrypting_, decrypting_;
};

template <size_t kKeys>
class DesKeys {
 public:
  static constexpr size_t kMaxKeyBytes = 8 * kKeys;

  // A short key is filled up with zero bytes. A key longer than kMaxKeyBytes would overrun padded,
  // so it must be cut first, as TCipher::Init does.
  void SetKey(std::span<const std::byte> key) {
    std::array<std::byte, kMaxKeyBytes> padded{};
    std::ranges::copy(key, padded.begin());
    for (size_t i = 0; i < kKeys; ++i) keys_[i].Set(&padded[8 * i]);
  }

 protected:
  // Blocks are stored with their highest bits first. `first` is the word where one begins.
  template <size_t kWords>
  static Halves Read(const std::array<uint32_t, kWords>& block, size_t first) {
    return {__builtin_bswap32(block[first]), __builtin_bswap32(block[first + 1])};
  }
  template <size_t kWords>
  static void Write(Halves halves, std::array<uint32_t, kWords>& block, size_t first) {
    block[first] = __builtin_bswap32(halves.left);
    block[first + 1] = __builtin_bswap32(halves.right);
  }

  std::array<DesKey, kKeys> keys_;
};

class SingleDes : public DesKeys<1> {
 public:
  static constexpr std::string_view kClassName = "TCipher_1DES";
  static constexpr size_t kBlockBytes = 8;
  using Block = CodingBlock<kBlockBytes>;

  Block Encrypt(Block block) const {
    Write(keys_[0].Encrypt(Read(block, 0)), block, 0);
    return block;
  }
  Block Decrypt(Block block) const {
    Write(keys_[0].Decrypt(Read(block, 0)), block, 0);
    return block;
  }
};

class TripleDes : public DesKeys<3> {
 public:
  static constexpr std::string_view kClassName = "TCipher_3DES";
  static constexpr size_t kBlockBytes = 8;
  using Block = CodingBlock<kBlockBytes>;

  Block Encrypt(Block block) const {
    // With three equal keys the first two steps cancel, and the result is that of single DES.
    Write(keys_[2].Encrypt(keys_[1].Decrypt(keys_[0].Encrypt(Read(block, 0)))), block, 0);
    return block;
  }
  Block Decrypt(Block block) const {
    Write(keys_[0].Decrypt(keys_[1].Encrypt(keys_[2].Decrypt(Read(block, 0)))), block, 0);
    return block;
  }
};

// Three blocks side by side, of which the first two exchange a half between the steps.
class TripleBlockDes : public DesKeys<3> {
 public:
  static constexpr std::string_view kClassName = "TCipher_3TDES";
  static constexpr size_t kBlockBytes = 24;
  using Block = CodingBlock<kBlockBytes>;

  Block Encrypt(Block block) const {
    return Run<&DesKey::Encrypt, &DesKey::Decrypt>(block, keys_[0], keys_[1], keys_[2]);
  }
  Block Decrypt(Block block) const {
    // The keys come in reverse order and the steps change places. The exchange of words is its own
    // inverse, so one Run serves both ways.
    return Run<&DesKey::Decrypt, &DesKey::Encrypt>(block, keys_[2], keys_[1], keys_[0]);
  }

 private:
  template <auto Outer, auto Inner>
  static Block Run(Block block, const DesKey& first, const DesKey& second, const DesKey& third) {
    ApplyToAll<Outer>(block, first);
    // Word 1 is the right half of the first block, word 2 the left half of the second.
    std::swap(block[1], block[2]);
    ApplyToAll<Inner>(block, second);
    std::swap(block[1], block[2]);
    ApplyToAll<Outer>(block, third);
    return block;
  }

  template <auto Step>
  static void ApplyToAll(Block& block, const DesKey& key) {
    for (size_t at = 0; at < block.size(); at += 2) {
      Write((key.*Step)(Read(block, at)), block, at);
    }
  }
};

}  // namespace

// Built at compile time, so these are ready before any dynamic initializer runs, such as one that
// registers a class.
constinit const TCipherClass TCipher_1DES = MakeCipherClass<SingleDes>();
constinit const TCipherClass TCipher_3DES = MakeCipherClass<TripleDes>();
constinit const TCipherClass TCipher_3TDES = MakeCipherClass<TripleBlockDes>();

}  // namespace krv
