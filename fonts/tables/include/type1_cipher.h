// The stream cipher of Type 1 fonts, for eexec sections and for charstrings.
#pragma once

#include <cstdint>
#include <span>

namespace kerjet {

// The state of the cipher: each byte changes the key for the next.
class Type1Cipher {
 public:
  static constexpr uint16_t kEexecKey = 55665;
  static constexpr uint16_t kCharstringKey = 4330;
  // Bytes before the text of an eexec section, and of a charstring whose font has no /lenIV.
  static constexpr int kLeadBytes = 4;

  explicit constexpr Type1Cipher(uint16_t key) : key_(key) {}

  constexpr uint8_t Encrypt(uint8_t plain) {
    const auto cipher = static_cast<uint8_t>(plain ^ key_ >> 8);
    Advance(cipher);
    return cipher;
  }

  constexpr uint8_t Decrypt(uint8_t cipher) {
    const auto plain = static_cast<uint8_t>(cipher ^ key_ >> 8);
    Advance(cipher);
    return plain;
  }

  constexpr void EncryptInPlace(std::span<uint8_t> bytes) {
    for (uint8_t& byte : bytes) byte = Encrypt(byte);
  }

  constexpr void DecryptInPlace(std::span<uint8_t> bytes) {
    for (uint8_t& byte : bytes) byte = Decrypt(byte);
  }

 private:
  constexpr void Advance(uint8_t cipher) {
    key_ = static_cast<uint16_t>((uint32_t{cipher} + key_) * 52845 + 22719);
  }

  uint16_t key_;
};

}  // namespace kerjet
