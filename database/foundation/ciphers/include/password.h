// The password of a database, and the cipher that its pages are encrypted with.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace krv {

// Cipher types, by the numbers that database files store. A file with an unknown number is refused.
enum class TKRVCipherType : uint8_t {
  Rijndael_128,
  Rijndael_256,
  DES_Single,
  DES_Triple,
  Blowfish,
  Twofish_128,
  Twofish_256,
  Square,
};

// By value of TKRVCipherType.
inline constexpr std::array<std::string_view, 8> kCipherTypeNames = {
    "Rijndael_128", "Rijndael_256", "DES_Single",  "DES_Triple",
    "Blowfish",     "Twofish_128",  "Twofish_256", "Square"};

constexpr bool IsCipherType(TKRVCipherType type) {
  return static_cast<size_t>(type) < kCipherTypeNames.size();
}

struct TKRVPassword {
  std::string Text;  // empty: the database is plain
  TKRVCipherType CipherType = TKRVCipherType::Rijndael_128;
};

}  // namespace krv
