// DES, and two ways to apply it three times. Its bits are numbered from the highest down, 1 first,
// as in the published tables.

#include <bit>
#include <utility>

#include "cipher_of.h"

namespace krv {
namespace {

// Each box is four rows of 16 entries laid end to end, so the entry of row r and column c is at 16
// * r + c.
constexpr uint8_t kSubstitutions[8][64] = {
    {14, 4,  13, 1, 2,  15, 11, 8, 3, 10, 6, 12, 5,  9,  0,  7,  0,  15, 7,  4,  14, 2,
     13, 1,  10, 6, 12, 11, 9,  5, 3, 8,  4, 1,  14, 8,  13, 6,  2,  11, 15, 12, 9,  7,
     3,  10, 5,  0, 15, 12, 8,  2, 4, 9,  1, 7,  5,  11, 3,  14, 10, 0,  6,  13},
    {15, 1,  8,  14, 6,  11, 3,  4, 9,  7,  2, 13, 12, 0,  5,  10, 3,  13, 4,  7, 15, 2,
     8,  14, 12, 0,  1,  10, 6,  9, 11, 5,  0, 14, 7,  11, 10, 4,  13, 1,  5,  8, 12, 6,
     9,  3,  2,  15, 13, 8,  10, 1, 3,  15, 4, 2,  11, 6,  7,  12, 0,  5,  14, 9},
    {10, 0,  9,  14, 6, 3,  15, 5,  1,  13, 12, 7, 11, 4,  2,  8,  13, 7, 0,  9, 3, 4,
     6,  10, 2,  8,  5, 14, 12, 11, 15, 1,  13, 6, 4,  9,  8,  15, 3,  0, 11, 1, 2, 12,
     5,  10, 14, 7,  1, 10, 13, 0,  6,  9,  8,  7, 4,  15, 14, 3,  11, 5, 2,  12},
    {7, 13, 14, 3, 0, 6,  9, 10, 1,  2, 8,  5, 11, 12, 4,  15, 13, 8,  11, 5, 6, 15,
     0, 3,  4,  7, 2, 12, 1, 10, 14, 9, 10, 6, 9,  0,  12, 11, 7,  13, 15, 1, 3, 14,
     5, 2,  8,  4, 3, 15, 0, 6,  10, 1, 13, 8, 9,  4,  5,  11, 12, 7,  2,  14},
    {2,  12, 4, 1,  7,  10, 11, 6, 8, 5,  3, 15, 13, 0,  14, 9,  14, 11, 2,  12, 4,  7,
     13, 1,  5, 0,  15, 10, 3,  9, 8, 6,  4, 2,  1,  11, 10, 13, 7,  8,  15, 9,  12, 5,
     6,  3,  0, 14, 11, 8,  12, 7, 1, 14, 2, 13, 6,  15, 0,  9,  10, 4,  5,  3},
    {12, 1,  10, 15, 9,  2,  6, 8,  0, 13, 3,  4,  14, 7,  5, 11, 10, 15, 4, 2, 7, 12,
     9,  5,  6,  1,  13, 14, 0, 11, 3, 8,  9,  14, 15, 5,  2, 8,  12, 3,  7, 0, 4, 10,
     1,  13, 11, 6,  4,  3,  2, 12, 9, 5,  15, 10, 11, 14, 1, 7,  6,  0,  8, 13},
    {4, 11, 2,  14, 15, 0,  8,  13, 3, 12, 9,  7, 5,  10, 6,  1,  13, 0,  11, 7,  4, 9,
     1, 10, 14, 3,  5,  12, 2,  15, 8, 6,  1,  4, 11, 13, 12, 3,  7,  14, 10, 15, 6, 8,
     0, 5,  9,  2,  6,  11, 13, 8,  1, 4,  10, 7, 9,  5,  0,  15, 14, 2,  3,  12},
    {13, 2, 8,  4, 6, 15, 11, 1,  10, 9,  3, 14, 5,  0,  12, 7,  1,  15, 13, 8, 10, 3,
     7,  4, 12, 5, 6, 11, 0,  14, 9,  2,  7, 11, 4,  1,  9,  12, 14, 2,  0,  6, 10, 13,
     15, 3, 5,  8, 2, 1,  14, 7,  4,  10, 8, 13, 15, 12, 9,  0,  3,  5,  6,  11}};
// Entry i names the input bit, counted from 1 at the top, that becomes output bit i + 1. The two
// key tables below are read the same way.
constexpr uint8_t kPermutation[32] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23,
                                      26, 5, 18, 31, 10, 2,  8,  24, 14, 32, 27,
                                      3,  9, 19, 13, 30, 6,  22, 11, 4,  25};
// No multiple of 8 occurs here, so the lowest bit of each key byte has no effect on the cipher.
constexpr uint8_t kKeyChoice[56] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18,
                                    10, 2,  59, 51, 43, 35, 27, 19, 11, 3,  60, 52, 44, 36,
                                    63, 55, 47, 39, 31, 23, 15, 7,  62, 54, 46, 38, 30, 22,
                                    14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
constexpr uint8_t kRoundKeyChoice[48] = {
    14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,  26, 8,  16, 7,  27, 20, 13, 2,
    41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};
// These add up to 28, so after the last round both key halves are back where they started.
constexpr uint8_t kKeyRotations[16] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};

// kMixed[box][six bits] is the box's output where the permutation puts it.
constexpr auto kMixed = [] {
  // Joining substitution and permutation in one table, computed at compile time, leaves a single
  // lookup per box in each round. Input 27 (011011), for example, has the outer bits 0 and 1 and
  // the inner bits 1101, so it reads row 1, column 13, entry 29.
  std::array<std::array<uint32_t, 64>, 8> mixed{};
  for (uint32_t box = 0; box < 8; ++box) {
    for (uint32_t in = 0; in < 64; ++in) {
      // The outer two bits choose the row of a box.
      const uint32_t row = (in >> 4 & 2) | (in & 1), column = in >> 1 & 15;
      // Box 0 supplies the top four bits and box 7 the lowest four.
      const uint32_t out = uint32_t{kSubstitutions[box][16 * row + column]} << (28 - 4 * box);
      for (uint32_t bit = 0; bit < 32; ++bit) {
        // The first entry of kPermutation is 16, so the top bit of the result is taken from out >>
        // 16.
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
  // Has a one wherever the two bits to be exchanged differ; flipping both sides there swaps them.
  // With a = 0x10, b = 0 and shift 4, the difference is 1, which leaves a = 0 and b = 1. A second
  // call with the same arguments restores both.
  const uint32_t difference = ((a >> shift) ^ b) & mask;
  b ^= difference;
  a ^= difference << shift;
}

// The round keys of one 8-byte key, in both orders. Set must have run before Encrypt or Decrypt,
// which only read them.
class DesKey {
 public:
  void Set(const std::byte* key) {
    uint64_t bits;
    std::memcpy(&bits, key, sizeof bits);
    // The tables count bits from the top of the first byte, which a little-endian load puts
    // lowest.
    bits = __builtin_bswap64(bits);
    uint64_t chosen = 0;
    // The first entry, 57, shifts by 7 and so picks the top bit of the last key byte.
    for (const uint8_t from : kKeyChoice) chosen = chosen << 1 | (bits >> (64 - from) & 1);
    uint32_t c = static_cast<uint32_t>(chosen >> 28), d = chosen & 0xFFFFFFF;
    for (size_t round = 0; round < 16; ++round) {
      const auto rotate = [n = kKeyRotations[round]](uint32_t half) {
        // Rotates within 28 bits: the mask drops what was shifted beyond them, after the right
        // shift has brought it in again at the bottom.
        return (half << n | half >> (28 - n)) & 0xFFFFFFF;
      };
      // The halves stay rotated from round to round, so the rounds must be computed in order.
      c = rotate(c);
      d = rotate(d);
      const uint64_t joined = uint64_t{c} << 28 | d;
      // The keys of the even and of the odd boxes lie six bits to a byte, the first box on top.
      RoundKey roundKey{};
      // Bit 13, for example, belongs to box 2 and so to word 0. It is set at position 4 of the
      // lowest byte, and the shifts for boxes 4 and 6 then move it up to position 20, where Mix
      // looks for it.
      for (size_t bit = 0; bit < 48; ++bit) {
        uint32_t& word = roundKey[bit / 6 % 2];
        if (bit % 6 == 0) word <<= 8;
        word |= static_cast<uint32_t>(joined >> (56 - kRoundKeyChoice[bit]) & 1) << (5 - bit % 6);
      }
      // Decryption is the same sequence of steps with the round keys in reverse.
      encrypting_[round] = decrypting_[15 - round] = roundKey;
    }
  }

  Halves Encrypt(Halves block) const { return Run(block, encrypting_); }
  Halves Decrypt(Halves block) const { return Run(block, decrypting_); }

 private:
  using RoundKey = std::array<uint32_t, 2>;
  using Rounds = std::array<RoundKey, 16>;

  // The round function. Each box sees its own four bits of the half and one neighbour on either
  // side, so adjacent boxes overlap and can't share a word. Rotating right by 3 puts the six bits
  // of boxes 0, 2, 4 and 6 at the bottom of the four bytes, and rotating left by 1 does so for the
  // others. The boxes' results occupy different bits, so XOR merely joins them.
  static uint32_t Mix(uint32_t half, const RoundKey& key) {
    const uint32_t even = std::rotr(half, 3) ^ key[0], odd = std::rotl(half, 1) ^ key[1];
    return kMixed[0][even >> 24 & 63] ^ kMixed[2][even >> 16 & 63] ^ kMixed[4][even >> 8 & 63] ^
           kMixed[6][even & 63] ^ kMixed[1][odd >> 24 & 63] ^ kMixed[3][odd >> 16 & 63] ^
           kMixed[5][odd >> 8 & 63] ^ kMixed[7][odd & 63];
  }

  // Runs the whole cipher over one block; only the order of `rounds` decides between encrypting
  // and decrypting. The five exchanges before the rounds are the initial permutation of DES.
  static Halves Run(Halves block, const Rounds& rounds) {
    auto [left, right] = block;
    Exchange(left, right, 4, 0x0F0F0F0F);
    Exchange(left, right, 16, 0x0000FFFF);
    Exchange(right, left, 2, 0x33333333);
    Exchange(right, left, 8, 0x00FF00FF);
    Exchange(left, right, 1, 0x55555555);
    // Two rounds per pass, with the halves in alternate roles, save the swap after each round.
    for (size_t round = 0; round < 16; round += 2) {
      left ^= Mix(right, rounds[round]);
      right ^= Mix(left, rounds[round + 1]);
    }
    // DES ends with its halves crossed. Without this swap, running the rounds in reverse order
    // wouldn't undo them.
    std::swap(left, right);
    // The initial exchanges in reverse order; as each one undoes itself, together they undo the
    // permutation.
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

  // Takes at most kMaxKeyBytes. A shorter key is filled up with zero bytes, and each 8 bytes then
  // make one DesKey.
  void SetKey(std::span<const std::byte> key) {
    std::array<std::byte, kMaxKeyBytes> padded{};
    std::ranges::copy(key, padded.begin());
    for (size_t i = 0; i < kKeys; ++i) keys_[i].Set(&padded[8 * i]);
    // A plain memset just before the end of the array's life could be optimized away.
    explicit_bzero(&padded, sizeof padded);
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

// One pass of DES over each block of 8 bytes.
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

// Encrypts, decrypts and encrypts again, each time with another key. If all three keys are equal,
// the first two steps cancel out and the result is that of SingleDes.
class TripleDes : public DesKeys<3> {
 public:
  static constexpr std::string_view kClassName = "TCipher_3DES";
  static constexpr size_t kBlockBytes = 8;
  using Block = CodingBlock<kBlockBytes>;

  Block Encrypt(Block block) const {
    Write(keys_[2].Encrypt(keys_[1].Decrypt(keys_[0].Encrypt(Read(block, 0)))), block, 0);
    return block;
  }
  Block Decrypt(Block block) const {
    // Undoes the last step of Encrypt first, hence the keys from the third to the first.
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
    const auto encrypt = [](const DesKey& key, Halves halves) { return key.Encrypt(halves); };
    const auto decrypt = [](const DesKey& key, Halves halves) { return key.Decrypt(halves); };
    return Run(block, keys_[0], encrypt, keys_[1], decrypt, keys_[2]);
  }
  Block Decrypt(Block block) const {
    const auto encrypt = [](const DesKey& key, Halves halves) { return key.Encrypt(halves); };
    const auto decrypt = [](const DesKey& key, Halves halves) { return key.Decrypt(halves); };
    return Run(block, keys_[2], decrypt, keys_[1], encrypt, keys_[0]);
  }

 private:
  // Both directions share this: `outer` is the first and third step, `inner` the one between.
  // Encrypt and Decrypt differ in the order of the keys and in which operation is which.
  template <class Outer, class Inner>
  static Block Run(Block block, const DesKey& first, Outer outer, const DesKey& second, Inner inner,
                   const DesKey& third) {
    const auto all = [&](const DesKey& key, auto step) {
      // Two words make one DES block, so the 24 bytes are done at words 0, 2 and 4.
      for (size_t at = 0; at < block.size(); at += 2) Write(step(key, Read(block, at)), block, at);
    };
    all(first, outer);
    // Trades the right half of the first block for the left half of the second, so that the middle
    // step mixes the two. The third block takes no part and comes out as TripleDes would give it.
    std::swap(block[1], block[2]);
    all(second, inner);
    // The same swap again puts the halves back. As it is symmetrical around the middle step,
    // Decrypt can use the same sequence.
    std::swap(block[1], block[2]);
    all(third, outer);
    return block;
  }
};

}  // namespace

// constinit makes these ready before any code runs that initializes other globals.
constinit const TCipherClass TCipher_1DES = MakeCipherClass<SingleDes>();
constinit const TCipherClass TCipher_3DES = MakeCipherClass<TripleDes>();
constinit const TCipherClass TCipher_3TDES = MakeCipherClass<TripleBlockDes>();

}  // namespace krv
