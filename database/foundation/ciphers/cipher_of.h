// Makes a cipher from a block algorithm. The chain modes are written once for all algorithms and
// compiled into each, so that no call stands between the blocks of a buffer.
//
// An Algorithm is its own key schedule:
//   static constexpr std::string_view kClassName;
//   static constexpr size_t kBlockBytes, kMaxKeyBytes;
//   void SetKey(std::span<const std::byte> key);
//   Block Encrypt(Block) const, Decrypt(Block) const;  // CodingBlock<kBlockBytes>
// and may bring faster ways through whole runs of blocks in the mode of database files:
//   template <size_t kBuffers>  // side by side
//   void EncryptRuns(Block* feedbacks, const CodedCopy* buffers, size_t blocks) const;
//   void DecryptRun(Block& feedback, const std::byte* source, std::byte* dest,
//                   size_t blocks) const;
#pragma once

#include <string.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "ciphers.h"

namespace krv {

// The words keep the byte order of memory, since Load and Store copy them without a swap. An
// algorithm that counts from the highest byte, such as DES, has to swap on its own.
template <size_t kBytes>
using CodingBlock = std::array<uint32_t, kBytes / sizeof(uint32_t)>;

template <size_t kWords>
constexpr std::array<uint32_t, kWords> operator^(std::array<uint32_t, kWords> a,
                                                 const std::array<uint32_t, kWords>& b) {
  for (size_t i = 0; i < kWords; ++i) a[i] ^= b[i];
  return a;
}

// The public calls of TCipher check the key and then enter Encrypt, Decrypt or EncryptEach here
// through one virtual call for a whole buffer or list of buffers. The calls to algorithm_ below
// that are direct.
template <class Algorithm>
class CipherOf final : public TCipher {
 public:
  // WipeState calls WipeSchedule, which is virtual and needs algorithm_. So the wiping at both
  // ends of life belongs in this class: in the base, algorithm_ would not exist yet or would be
  // gone already.
  CipherOf() { WipeState(); }
  ~CipherOf() override { WipeState(); }

  Sizes GetSizes() const override { return {kBytes, Algorithm::kMaxKeyBytes, sizeof(Algorithm)}; }
  std::string_view ClassName() const override { return Algorithm::kClassName; }

 private:
  static constexpr size_t kBytes = Algorithm::kBlockBytes;
  using Block = CodingBlock<kBytes>;
  static constexpr bool kSideBySide = requires { &Algorithm::template EncryptRuns<1>; };

  static Block Load(const std::byte* from) {
    Block block;
    std::memcpy(&block, from, kBytes);
    return block;
  }
  static void Store(const Block& block, std::byte* to) { std::memcpy(to, &block, kBytes); }

  void SetSchedule(std::span<const std::byte> key) override { algorithm_.SetKey(key); }
  // Overwrites the object byte by byte, so an Algorithm must be plain data without owned memory.
  // explicit_bzero is kept even when the object is about to die, where a plain memset could be
  // dropped.
  void WipeSchedule() override { explicit_bzero(&algorithm_, sizeof algorithm_); }
  void EncryptBlock(std::byte* block) const override {
    Store(algorithm_.Encrypt(Load(block)), block);
  }

  // The accumulating and chained modes work on a local copy of the feedback and write it back at
  // the end, so the next buffer goes on where this one stopped. With 16-byte blocks, 37 bytes give
  // blocks = 2, whole = 32 and tail = 5. The loops load a block before they store it, so source
  // and dest may be the same address.
  void Encrypt(const std::byte* source, std::byte* dest, size_t size) override {
    const size_t blocks = size / kBytes, whole = blocks * kBytes, tail = size % kBytes;
    Block feedback = Load(feedback_.data());
    switch (ChainMode) {
      case TChainMode::Accumulating:
        if constexpr (kSideBySide) {
          const CodedCopy buffer{source, dest};
          algorithm_.template EncryptRuns<1>(&feedback, &buffer, blocks);
        } else {
          for (size_t at = 0; at < whole; at += kBytes) {
            // The feedback gathers the start vector and the blocks written so far, joined by XOR.
            const Block out = algorithm_.Encrypt(Load(source + at) ^ feedback);
            Store(out, dest + at);
            feedback = feedback ^ out;
          }
        }
        break;
      case TChainMode::Chained:
        for (size_t at = 0; at < whole; at += kBytes) {
          feedback = algorithm_.Encrypt(Load(source + at) ^ feedback);
          Store(feedback, dest + at);
        }
        break;
      case TChainMode::Independent:
        for (size_t at = 0; at < whole; at += kBytes) {
          Store(algorithm_.Encrypt(Load(source + at)), dest + at);
        }
        CodeIndependentTail(source + whole, dest + whole, tail);
        return;
      case TChainMode::AccumulatingMac:
      case TChainMode::ChainedMac:
        // dest stays untouched in the two check modes; the result is what feedback_ holds
        // afterwards.
        for (size_t at = 0; at < whole; at += kBytes) {
          const Block out = algorithm_.Encrypt(Load(source + at) ^ feedback);
          feedback = ChainMode == TChainMode::ChainedMac ? out : feedback ^ out;
        }
        // CodeTail takes the same step, so the check ends on the same feedback as the mode that
        // writes.
        if (tail != 0) feedback = feedback ^ algorithm_.Encrypt(feedback);
        Store(feedback, feedback_.data());
        return;
      case TChainMode::CipherFeedback:
      case TChainMode::OutputFeedback:
      case TChainMode::CipherFeedbackMac:
        // CodeBytes moves feedback_ itself, byte by byte. Going on to CodeTail would write the
        // stale local copy over it.
        CodeBytes(source, dest, size, /*decrypts=*/false);
        return;
    }
    CodeTail(feedback, source + whole, dest + whole, tail);
  }

  void Decrypt(const std::byte* source, std::byte* dest, size_t size) override {
    const size_t blocks = size / kBytes, whole = blocks * kBytes, tail = size % kBytes;
    Block feedback = Load(feedback_.data());
    switch (ChainMode) {
      case TChainMode::Accumulating:
        if constexpr (requires { &Algorithm::DecryptRun; }) {
          algorithm_.DecryptRun(feedback, source, dest, blocks);
        } else {
          for (size_t at = 0; at < whole; at += kBytes) {
            const Block in = Load(source + at);
            Store(algorithm_.Decrypt(in) ^ feedback, dest + at);
            feedback = feedback ^ in;
          }
        }
        break;
      case TChainMode::Chained:
        for (size_t at = 0; at < whole; at += kBytes) {
          const Block in = Load(source + at);
          Store(algorithm_.Decrypt(in) ^ feedback, dest + at);
          feedback = in;
        }
        break;
      case TChainMode::Independent:
        for (size_t at = 0; at < whole; at += kBytes) {
          Store(algorithm_.Decrypt(Load(source + at)), dest + at);
        }
        CodeIndependentTail(source + whole, dest + whole, tail);
        return;
      case TChainMode::CipherFeedback:
        CodeBytes(source, dest, size, /*decrypts=*/true);
        return;
      case TChainMode::OutputFeedback:
      case TChainMode::AccumulatingMac:
      case TChainMode::ChainedMac:
      case TChainMode::CipherFeedbackMac:
        // OutputFeedback XORs the same pad bytes in both directions, and the check modes write
        // nothing, so encrypting serves for both.
        Encrypt(source, dest, size);
        return;
    }
    CodeTail(feedback, source + whole, dest + whole, tail);
  }

  void EncryptEach(std::span<const CodedCopy> buffers, size_t size) override {
    if constexpr (kSideBySide) {
      if (ChainMode == TChainMode::Accumulating) {
        EncryptGroups<8>(buffers, size);
        return;
      }
    }
    for (const CodedCopy& buffer : buffers) {
      ResetFeedback();
      Encrypt(buffer.Plain, buffer.Stored, size);
    }
  }

  // Takes as many full groups of kBuffers as there are, then hands the rest to the next smaller
  // size, down to one. 13 buffers make a group of eight; sizes seven and six find too few, and
  // five takes the rest.
  template <size_t kBuffers>
  void EncryptGroups(std::span<const CodedCopy> buffers, size_t size) {
    // Needed again at each size, since CodeTail may have left the feedback of the last buffer in
    // feedback_.
    ResetFeedback();
    const Block start = Load(feedback_.data());
    for (; buffers.size() >= kBuffers; buffers = buffers.subspan(kBuffers)) {
      Block feedbacks[kBuffers];
      std::ranges::fill(feedbacks, start);
      algorithm_.template EncryptRuns<kBuffers>(feedbacks, buffers.data(), size / kBytes);
      const size_t tail = size % kBytes, whole = size - tail;
      for (size_t i = 0; i < kBuffers; ++i) {
        CodeTail(feedbacks[i], buffers[i].Plain + whole, buffers[i].Stored + whole, tail);
      }
    }
    if constexpr (kBuffers > 1) EncryptGroups<kBuffers - 1>(buffers, size);
  }

  // The bytes behind the last whole block, both ways; keeps the feedback.
  void CodeTail(Block feedback, const std::byte* source, std::byte* dest, size_t size) {
    // The pad is the encrypted feedback, and XOR with it codes and decodes alike, which is why
    // Decrypt ends here too. The feedback moves on by the pad and not by the coded bytes, so both
    // directions finish with the same value. Without a tail the feedback is just saved for the
    // next buffer.
    if (size != 0) {
      const Block pad = algorithm_.Encrypt(feedback);
      Store(pad, work_.data());
      for (size_t i = 0; i < size; ++i) dest[i] = source[i] ^ work_[i];
      feedback = feedback ^ pad;
    }
    Store(feedback, feedback_.data());
  }

  void CodeIndependentTail(const std::byte* source, std::byte* dest, size_t size) {
    if (size == 0) return;
    std::copy_n(source, size, work_.begin());
    EncryptBlock(work_.data());
    std::copy_n(work_.begin(), size, dest);
  }

  // Every byte costs a block; the feedback moves on by the byte that the mode names.
  void CodeBytes(const std::byte* source, std::byte* dest, size_t size, bool decrypts) {
    for (size_t i = 0; i < size; ++i) {
      Store(algorithm_.Encrypt(Load(feedback_.data())), work_.data());
      const std::byte in = source[i], out = in ^ work_[0];
      // Shifts the feedback one byte towards the front. A forward copy is right here because the
      // target lies before the source.
      std::copy_n(feedback_.begin() + 1, kBytes - 1, feedback_.begin());
      // Cipher feedback takes in the coded byte, which is out when encrypting and in when
      // decrypting. Output feedback takes the pad byte, so its sequence doesn't depend on the
      // data.
      feedback_[kBytes - 1] = ChainMode == TChainMode::OutputFeedback ? work_[0]
                              : decrypts                              ? in
                                                                      : out;
      if (ChainMode != TChainMode::CipherFeedbackMac) dest[i] = out;
    }
  }

  Algorithm algorithm_;
};

template <class Algorithm>
constexpr TCipherClass MakeCipherClass() {
  return {Algorithm::kClassName,
          []() -> std::unique_ptr<TCipher> { return std::make_unique<CipherOf<Algorithm>>(); }};
}

}  // namespace krv
