// Square: eight rounds over a square of four times four bytes, the ancestor of Rijndael.

#include "byte_field.h"
#include "cipher_of.h"

namespace krv {
namespace {

constexpr uint32_t kPolynomial = 0x1F5;
constexpr RoundTables kTables(kPolynomial, {0x7F, 0xDA, 0xBC, 0x78, 0xF0, 0x60, 0xC0, 0x80}, 0xB1);

class Square {
 public:
  static constexpr std::string_view kClassName = "TCipher_Square";
  static constexpr size_t kBlockBytes = 16, kMaxKeyBytes = 16;
  using Block = CodingBlock<kBlockBytes>;

  void SetKey(std::span<const std::byte> key) {
    Block words{};
    std::ranges::copy(key, std::as_writable_bytes(std::span(words)).begin());
    uint32_t constant = 1;
    for (size_t round = 0; round <= kRounds; ++round) {
      encrypting_[round] = words;
      words[0] ^= std::rotr(words[3], 8) ^ constant;
      for (size_t i = 1; i < 4; ++i) words[i] ^= words[i - 1];
      constant = FieldProduct(constant, 2, kPolynomial);
    }
    // Encryption adds its keys behind the spreading of a round, decryption before its undoing.
    std::ranges::reverse_copy(encrypting_, decrypting_.begin());
    for (size_t round = 0; round < kRounds; ++round) {
      for (uint32_t& word : encrypting_[round]) word = kTables.Spread(word);
    }
    decrypting_[kRounds] = encrypting_[0];
  }

  Block Encrypt(Block block) const {
    return Run(block, encrypting_, kTables.spread, kTables.substitute);
  }
  Block Decrypt(Block block) const {
    return Run(block, decrypting_, kTables.gather, kTables.restore);
  }

 private:
  static constexpr size_t kRounds = 8;
  using Keys = std::array<Block, kRounds + 1>;

  // A round turns columns into rows: word i is made from byte i of every word.
  template <class Tables, class Last>
  static Block Run(Block state, const Keys& keys, const Tables& tables, const Last& last) {
    state = state ^ keys[0];
    for (size_t round = 1; round < kRounds; ++round) {
      Block next = keys[round];
      for (size_t word = 0; word < 4; ++word) {
        for (size_t from = 0; from < 4; ++from) {
          next[word] ^= tables[from][state[from] >> (8 * word) & 0xFF];
        }
      }
      state = next;
    }
    Block out = keys[kRounds];
    for (size_t word = 0; word < 4; ++word) {
      for (size_t from = 0; from < 4; ++from) {
        out[word] ^= uint32_t{last[state[from] >> (8 * word) & 0xFF]} << (8 * from);
      }
    }
    return out;
  }

  Keys encrypting_, decrypting_;
};

}  // namespace

constinit const TCipherClass TCipher_Square = MakeCipherClass<Square>();

}  // namespace krv
