// Rijndael, which is AES with keys of 16 and 24 bytes. The expansion of longer keys isn't the standard's, and
// database files depend on it. So the AES instructions get expanded round keys.

#include "rijndael.h"

#include <cpuid.h>
#include <immintrin.h>

#include "byte_field.h"
#include "cipher_of.h"

namespace krv {
namespace {

constexpr RoundTables kTables(0x11B, {0x1F, 0x3E, 0x7C, 0xF8, 0xF1, 0xE3, 0xC7, 0x8F}, 0x63);

// Each byte is replaced in its own place: the shift that takes it out of the word also puts its
// replacement back.
constexpr uint32_t SubstituteWord(uint32_t word) {
  uint32_t out = 0;
  for (int i = 0; i < 32; i += 8) out |= uint32_t{kTables.substitute[word >> i & 0xFF]} << i;
  return out;
}

// What the three implementations share: key setup and round keys. The subclasses add only the
// coding of blocks, so SetKey must have run before the first block.
class Rijndael {
 public:
  static constexpr std::string_view kClassName = "TCipher_Rijndael";
  static constexpr size_t kBlockBytes = 16, kMaxKeyBytes = 32;
  using Block = CodingBlock<kBlockBytes>;

  void SetKey(std::span<const std::byte> key) {
    // Keys are padded with zeros to 4, 6 or 8 words.
    const size_t words = key.size() <= 16 ? 4 : key.size() <= 24 ? 6 : 8;
    // This gives 10, 12 or 14 rounds. An empty key counts as 16 zero bytes; a key longer than the
    // 32 bytes of `group` isn't allowed.
    rounds_ = words + 6;
    std::array<uint32_t, 8> group{};
    std::ranges::copy(key, std::as_writable_bytes(std::span(group)).begin());

    // Each group of words is made from the one before it.
    uint32_t constant = 1;
    uint32_t* const expanded = encrypting_[0].data();
    // One block of four words for each round and one for the start: 44, 52 or 60 words. With
    // groups of 6 words the last group starts at word 48 and only 4 of its words are wanted, hence
    // the min in the copy.
    const size_t count = 4 * (rounds_ + 1);
    for (size_t at = 0; at < count; at += words) {
      std::copy_n(group.begin(), std::min(words, count - at), expanded + at);
      // In little-endian words the rotation moves the first byte to the end, and the constant
      // falls on the first byte. The constant doubles in the field: 1, 2, 4 up to 0x80, then 0x100
      // ^ 0x11B = 0x1B.
      group[0] ^= SubstituteWord(std::rotr(group[words - 1], 8)) ^ constant;
      constant = FieldProduct(constant, 2, 0x11B);
      for (size_t i = 1; i < words; ++i) group[i] ^= group[i - 1];
      if (words == 8) {
        // The second half is chained twice: this is not the standard's expansion.
        group[4] ^= SubstituteWord(group[3]);
        // This pass partly cancels the first one. Word 5, for example, ends as its old value xor
        // the substituted word 3, because word 4 has gone into it twice.
        for (size_t i = 5; i < words; ++i) group[i] ^= group[i - 1];
      }
    }

    // Decryption uses the keys backwards. A decrypting round adds its key after undoing the
    // spreading, so the inner keys must have the spreading undone too; the two outer keys stay as
    // they are. With 10 rounds, entries 1 to 9 are converted and 0 and 10 are plain copies.
    for (size_t round = 0; round <= rounds_; ++round) {
      decrypting_[round] = encrypting_[rounds_ - round];
      if (round == 0 || round == rounds_) continue;
      for (uint32_t& word : decrypting_[round]) word = kTables.Gather(word);
    }
  }

 protected:
  // Room for 14 rounds and the starting key; shorter keys fill only the first rounds_ + 1 entries.
  std::array<Block, 15> encrypting_, decrypting_;  // round keys in their order of use
  size_t rounds_;
};

class RijndaelByTables : public Rijndael {
 public:
  Block Encrypt(Block block) const {
    return Run<1>(block, encrypting_, kTables.spread, kTables.substitute);
  }
  // Three words further is one word back, modulo 4, which undoes the shift of Encrypt: place 1 of
  // word 0 comes from word 1 there and from word 3 here.
  Block Decrypt(Block block) const {
    return Run<3>(block, decrypting_, kTables.gather, kTables.restore);
  }

 private:
  // `Shift` is how many words further the next byte of a word comes from.
  template <size_t Shift, class Keys, class Tables, class Last>
  Block Run(Block state, const Keys& keys, const Tables& tables, const Last& last) const {
    // Reads `state` by reference, so a round has to collect its result in `next` and replace
    // `state` only when all four words are done.
    const auto byte = [&](size_t word, size_t place) {
      return state[(word + place * Shift) % 4] >> (8 * place) & 0xFF;
    };
    state = state ^ keys[0];
    for (size_t round = 1; round < rounds_; ++round) {
      Block next = keys[round];
      for (size_t word = 0; word < 4; ++word) {
        for (size_t place = 0; place < 4; ++place) {
          next[word] ^= tables[place][byte(word, place)];
        }
      }
      state = next;
    }
    // The last round has no spreading, so it takes single bytes from `last` and shifts them into
    // place instead of using the word tables.
    Block out = keys[rounds_];
    for (size_t word = 0; word < 4; ++word) {
      for (size_t place = 0; place < 4; ++place) {
        out[word] ^= uint32_t{last[byte(word, place)]} << (8 * place);
      }
    }
    return out;
  }
};

__m128i LoadWide(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }
void StoreWide(void* to, __m128i value) { _mm_storeu_si128(static_cast<__m128i*>(to), value); }

class RijndaelByInstructions : public Rijndael {
 public:
  // A single block is a run of one with zero feedback, which adds nothing to the input. It is
  // coded in place: source and destination are the same block.
  Block Encrypt(Block block) const {
    Block feedback{};
    const CodedCopy copy{AsBytes(block), AsBytes(block)};
    EncryptRuns<1>(&feedback, &copy, 1);
    return block;
  }
  Block Decrypt(Block block) const {
    Block feedback{};
    DecryptRun(feedback, AsBytes(block), AsBytes(block), 1);
    return block;
  }

  // Chaining makes encryption bound by latency. The next input is prepared from the key and the old
  // feedback while the previous block is still in the rounds, and several buffers are interleaved.
  template <size_t kBuffers>
  [[gnu::target("aes")]] void EncryptRuns(Block* feedbacks, const CodedCopy* buffers,
                                          size_t blocks) const {
    // All buffers have the same number of blocks and the same key, but each has its own feedback:
    // the xor of its starting value and every stored block so far.
    const __m128i first = LoadWide(&encrypting_[0]), last = LoadWide(&encrypting_[rounds_]);
    __m128i sums[kBuffers], outs[kBuffers], states[kBuffers];
    for (size_t i = 0; i < kBuffers; ++i) {
      sums[i] = LoadWide(&feedbacks[i]);
      outs[i] = _mm_setzero_si128();
    }
    for (size_t at = 0; at < 16 * blocks; at += 16) {
      for (size_t i = 0; i < kBuffers; ++i) {
        const __m128i ready =
            _mm_xor_si128(LoadWide(buffers[i].Plain + at), _mm_xor_si128(first, sums[i]));
        // The newest stored block is kept apart in `outs` and joins here, as the only operand that
        // has to be waited for. For the third block, `sums` holds feedback ^ C1 and `outs` holds
        // C2.
        states[i] = _mm_xor_si128(ready, outs[i]);
        sums[i] = _mm_xor_si128(sums[i], outs[i]);
      }
      for (size_t round = 1; round < rounds_; ++round) {
        const __m128i key = LoadWide(&encrypting_[round]);
        for (__m128i& state : states) state = _mm_aesenc_si128(state, key);
      }
      for (size_t i = 0; i < kBuffers; ++i) {
        outs[i] = _mm_aesenclast_si128(states[i], last);
        StoreWide(buffers[i].Stored + at, outs[i]);
      }
    }
    for (size_t i = 0; i < kBuffers; ++i) {
      // The last stored block isn't in `sums` yet. With it added, the next call continues the
      // chain as if there had been no break; with no blocks, the feedback stays as it was.
      StoreWide(&feedbacks[i], _mm_xor_si128(sums[i], outs[i]));
    }
  }

  // Decrypted blocks don't wait for one another: eight go through the rounds together.
  [[gnu::target("aes")]] void DecryptRun(Block& feedback, const std::byte* source, std::byte* dest,
                                         size_t blocks) const {
    __m128i sum = LoadWide(&feedback);
    DecryptGroups<8>(sum, source, dest, blocks);
    StoreWide(&feedback, sum);
  }

 private:
  static std::byte* AsBytes(Block& block) { return reinterpret_cast<std::byte*>(&block); }

  // Takes as many full groups as fit, then halves the width for the rest, down to single blocks.
  // 13 blocks go as 8, 4 and 1.
  template <size_t kLanes>
  [[gnu::target("aes"), gnu::always_inline]] void DecryptGroups(__m128i& sum,
                                                                const std::byte* source,
                                                                std::byte* dest,
                                                                size_t blocks) const {
    for (; blocks >= kLanes; blocks -= kLanes) {
      DecryptLanes<kLanes>(sum, source, dest);
      source += 16 * kLanes;
      dest += 16 * kLanes;
    }
    if constexpr (kLanes > 1) DecryptGroups<kLanes / 2>(sum, source, dest, blocks);
  }

  template <size_t kLanes>
  [[gnu::target("aes"), gnu::always_inline]] void DecryptLanes(__m128i& sum,
                                                               const std::byte* source,
                                                               std::byte* dest) const {
    __m128i states[kLanes], sums[kLanes];
    for (size_t i = 0; i < kLanes; ++i) {
      const __m128i in = LoadWide(source + 16 * i);
      states[i] = _mm_xor_si128(in, LoadWide(&decrypting_[0]));
      // Each lane keeps the feedback from before its own block. All lanes are loaded before the
      // first store, so `dest` may be the same as `source`.
      sums[i] = sum;
      sum = _mm_xor_si128(sum, in);
    }
    for (size_t round = 1; round < rounds_; ++round) {
      const __m128i key = LoadWide(&decrypting_[round]);
      for (__m128i& state : states) state = _mm_aesdec_si128(state, key);
    }
    const __m128i last = LoadWide(&decrypting_[rounds_]);
    for (size_t i = 0; i < kLanes; ++i) {
      StoreWide(dest + 16 * i, _mm_xor_si128(_mm_aesdeclast_si128(states[i], last), sums[i]));
    }
  }
};

// VAES takes two blocks an instruction, which pays in decryption, where blocks are independent.
class RijndaelByWideInstructions : public RijndaelByInstructions {
 public:
  // Hides the inherited DecryptRun and does only full groups of 16 blocks itself.
  [[gnu::target("vaes,avx2")]] void DecryptRun(Block& feedback, const std::byte* source,
                                               std::byte* dest, size_t blocks) const {
    constexpr size_t kPairs = 8;
    const __m256i first = LoadTwice(decrypting_[0]), last = LoadTwice(decrypting_[rounds_]);
    __m256i sum = LoadTwice(feedback);
    for (; blocks >= 2 * kPairs; blocks -= 2 * kPairs) {
      __m256i states[kPairs], sums[kPairs];
      for (size_t i = 0; i < kPairs; ++i) {
        const __m256i in = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(source) + i);
        states[i] = _mm256_xor_si256(in, first);
        // The second block's feedback has the first block in it, the next pair's has both.
        sums[i] = _mm256_xor_si256(sum, _mm256_permute2x128_si256(in, in, 0x08));
        // Swapping the halves and adding them to `in` puts the xor of both blocks in each half. So
        // both halves of `sum` are equal again at the start of every pair.
        sum = _mm256_xor_si256(sum, _mm256_xor_si256(in, _mm256_permute2x128_si256(in, in, 0x01)));
      }
      for (size_t round = 1; round < rounds_; ++round) {
        const __m256i key = LoadTwice(decrypting_[round]);
        for (__m256i& state : states) state = _mm256_aesdec_epi128(state, key);
      }
      for (size_t i = 0; i < kPairs; ++i) {
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(dest) + i,
                            _mm256_xor_si256(_mm256_aesdeclast_epi128(states[i], last), sums[i]));
      }
      source += 32 * kPairs;
      dest += 32 * kPairs;
    }
    // Either half would do, as they are equal. The feedback must be stored before the next call,
    // which reads it to go on with the 0 to 15 blocks left.
    StoreWide(&feedback, _mm256_castsi256_si128(sum));
    RijndaelByInstructions::DecryptRun(feedback, source, dest, blocks);
  }

 private:
  [[gnu::target("avx2")]] static __m256i LoadTwice(const Block& block) {
    return _mm256_broadcastsi128_si256(LoadWide(&block));
  }
};

std::unique_ptr<TCipher> MakeFastest() {
  if (HasWideRijndael()) {
    return TCipher_RijndaelByWideInstructions.Make();
  }
  return __builtin_cpu_supports("aes") ? TCipher_RijndaelByInstructions.Make()
                                       : TCipher_RijndaelByTables.Make();
}

}  // namespace

// Not every compiler's __builtin_cpu_supports knows "vaes". A virtual machine takes long to answer CPUID.
bool HasWideRijndael() {
  static const bool hasIt = [] {
    unsigned a = 0, b = 0, c = 0, d = 0;
    // If the processor has no CPUID leaf 7, the call returns 0 and `c` isn't looked at. The static
    // makes the whole test run once.
    return __builtin_cpu_supports("avx2") && __get_cpuid_count(7, 0, &a, &b, &c, &d) &&
           (c & bit_VAES) != 0;
  }();
  return hasIt;
}

constinit const TCipherClass TCipher_RijndaelByTables = MakeCipherClass<RijndaelByTables>();
constinit const TCipherClass TCipher_RijndaelByInstructions =
    MakeCipherClass<RijndaelByInstructions>();
constinit const TCipherClass TCipher_RijndaelByWideInstructions =
    MakeCipherClass<RijndaelByWideInstructions>();

// MakeFastest is only referred to here, so the processor is asked when a cipher is made, not when
// this constant is initialized.
constinit const TCipherClass TCipher_Rijndael{Rijndael::kClassName, MakeFastest};

}  // namespace krv
