// Blowfish: a Feistel cipher of sixteen rounds with key-dependent S-boxes.

#include "cipher_of.h"
#include "pi_digits.h"

namespace krv {
namespace {

class Blowfish {
 public:
  static constexpr std::string_view kClassName = "TCipher_Blowfish";
  static constexpr size_t kBlockBytes = 8, kMaxKeyBytes = 56;
  using Block = CodingBlock<kBlockBytes>;

  void SetKey(std::span<const std::byte> key) {
    static_assert(sizeof(Blowfish) == sizeof kPiDigits);
    // Overwrites the whole object, so the members must lie as in kPiDigits, keys before boxes. The
    // assertion compares only the sizes.
    std::memcpy(this, &kPiDigits, sizeof *this);
    // An empty key leaves the digits as they are and avoids a remainder by zero.
    if (!key.empty()) {
      size_t at = 0;
      for (uint32_t& roundKey : keys_) {
        uint32_t word = 0;
        // The key repeats without regard to word limits: of five bytes, the first word takes 0 to
        // 3 and the second 4, 0, 1, 2.
        for (int i = 0; i < 4; ++i, at = (at + 1) % key.size()) {
          word = word << 8 | static_cast<uint32_t>(key[at]);
        }
        roundKey ^= word;
      }
    }
    // The cipher's own output, always encrypted once more, replaces keys and boxes in turn.
    uint32_t left = 0, right = 0;
    for (size_t i = 0; i < keys_.size(); i += 2) {
      // Run reads the keys and boxes that are being replaced, so the order of these steps is part
      // of the result.
      Run<+1>(left, right);
      keys_[i] = left;
      keys_[i + 1] = right;
    }
    for (auto& box : boxes_) {
      for (size_t i = 0; i < box.size(); i += 2) {
        Run<+1>(left, right);
        box[i] = left;
        box[i + 1] = right;
      }
    }
  }

  Block Encrypt(Block block) const { return Code<+1>(block); }
  Block Decrypt(Block block) const { return Code<-1>(block); }

 private:
  static constexpr size_t kRounds = 16;

  template <int Direction>
  Block Code(const Block& block) const {
    uint32_t left = __builtin_bswap32(block[0]), right = __builtin_bswap32(block[1]);
    Run<Direction>(left, right);
    return {__builtin_bswap32(left), __builtin_bswap32(right)};
  }

  uint32_t Mix(uint32_t half) const {
    return ((boxes_[0][half >> 24] + boxes_[1][half >> 16 & 0xFF]) ^ boxes_[2][half >> 8 & 0xFF]) +
           boxes_[3][half & 0xFF];
  }

  // Decryption takes the keys from the end.
  template <int Direction>
  void Run(uint32_t& left, uint32_t& right) const {
    // Backward, index 0 gives key 17 and index 17 gives key 0.
    const auto key = [this](size_t i) { return keys_[Direction > 0 ? i : kRounds + 1 - i]; };
    uint32_t a = left, b = right;
    // Two rounds per pass let the halves trade roles without a swap; the crossed assignment at the
    // end completes the exchange.
    for (size_t round = 0; round < kRounds; round += 2) {
      a ^= key(round);
      b ^= Mix(a);
      b ^= key(round + 1);
      a ^= Mix(b);
    }
    left = b ^ key(kRounds + 1);
    right = a ^ key(kRounds);
  }

  // SetKey copies over these two members, so their order and types must not change.
  std::array<uint32_t, kRounds + 2> keys_;
  std::array<std::array<uint32_t, 256>, 4> boxes_;
};

}  // namespace

// Initialized at compile time, so it is ready before any dynamic initializer runs.
constinit const TCipherClass TCipher_Blowfish = MakeCipherClass<Blowfish>();

}  // namespace krv
