// Block ciphers that code buffers of any length under a password or a key.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "database_cipher.h"
#include "hashes.h"
#include "protection.h"

namespace krv {

struct ECipherException : EProtection {
  ECipherException(int32_t code, const std::string& message)
      : EProtection(message), ErrorCode(code) {}
  int32_t ErrorCode;
};

// How the blocks of a buffer depend on one another.
enum class TChainMode : uint8_t {
  Accumulating,     // the feedback collects all encrypted blocks; database files are stored so
  Chained,          // the feedback is the last encrypted block
  CipherFeedback,   // byte by byte
  OutputFeedback,   // byte by byte
  Independent,      // no feedback; a last, incomplete block can't be decrypted
  AccumulatingMac,  // the last three write nothing: the feedback is the result
  ChainedMac,
  CipherFeedbackMac,
};

class TCipher : public TProtection {
 public:
  struct Sizes {
    size_t BlockBytes, MaxKeyBytes, ScheduleBytes;
  };
  static constexpr size_t kLargestBlock = 24;

  // An initialisation vector has BlockBytes bytes. Without one, the vector is a block of 0xFF
  // bytes, encrypted under the new key.
  using Vector = const std::byte*;

  TChainMode ChainMode = TChainMode::Accumulating;

  virtual Sizes GetSizes() const = 0;
  virtual std::string_view ClassName() const = 0;

  // The hash that turns passwords into keys: RIPEMD-256 unless set.
  void SetKeyHashClass(const THashClass& hashClass);
  void InitKey(std::string_view password, Vector vector = nullptr);

  // Longer keys are cut. Shorter ones are padded as the cipher demands.
  void Init(std::span<const std::byte> key, Vector vector = nullptr);

  // The next buffer starts from the initialisation vector again.
  void ResetFeedback();

  // The current feedback: after one of the last three modes, the message authentication code.
  std::span<const std::byte> Feedback() const { return {feedback_.data(), GetSizes().BlockBytes}; }

  // Forgets the key and all that was derived from it.
  void WipeState();

  // Source and destination may be the same bytes, but not overlap otherwise. Without a key, coding
  // throws ECipherException 3.
  void EncryptBuffer(const std::byte* source, std::byte* dest, size_t size);
  void DecryptBuffer(const std::byte* source, std::byte* dest, size_t size);

  // Encrypts buffers of `size` bytes, each from the initialisation vector. Several at once go
  // faster where blocks of different buffers needn't wait for one another.
  void EncryptBuffers(std::span<const CodedCopy> buffers, size_t size);

  void BeginProcess(TCodingAction action) override;
  void ProcessBlock(std::span<std::byte> buffer, TCodingAction action) override;
  void EndProcess(TCodingAction action) override;

 protected:
  using BlockBytes = std::array<std::byte, kLargestBlock>;

  virtual void SetSchedule(std::span<const std::byte> key) = 0;
  virtual void WipeSchedule() = 0;
  virtual void EncryptBlock(std::byte* block) const = 0;
  virtual void Encrypt(const std::byte* source, std::byte* dest, size_t size) = 0;
  virtual void Decrypt(const std::byte* source, std::byte* dest, size_t size) = 0;
  virtual void EncryptEach(std::span<const CodedCopy> buffers, size_t size) = 0;

  alignas(16) BlockBytes feedback_;
  alignas(16) BlockBytes work_;

 private:
  void RequireKey() const;
  void ChangeFeedback(TCodingAction action);

  alignas(16) BlockBytes vector_;
  const THashClass* keyHashClass_ = &THash_RipeMD256;
  std::unique_ptr<THash> keyHash_;
  bool keyed_ = false;
};

struct TCipherClass {
  std::string_view Name;
  std::unique_ptr<TCipher> (*Make)();

  // With a password, the cipher is ready for use.
  std::unique_ptr<TCipher> Create(std::string_view password = {},
                                  std::shared_ptr<TProtection> chain = nullptr) const;
};

extern const TCipherClass TCipher_Rijndael, TCipher_Blowfish, TCipher_1DES, TCipher_3DES,
    TCipher_3TDES, TCipher_Twofish, TCipher_Square;

// The ciphers that programs can choose from by name. One entry per class: registering it again
// replaces its texts. Without a name it gets that of its class behind the first "_".
struct TCipherEntry {
  std::string Name, Description;
  const TCipherClass* Class;
};
bool RegisterCipherClass(const TCipherClass* cipherClass, std::string_view name,
                         std::string_view description);
const std::vector<TCipherEntry>& CipherClassList();

}  // namespace krv
