// Encryption of a database's pages under its password.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "password.h"

namespace krv {

class TCipher;

// One page before and after encryption. Both may be the same bytes, but not overlap otherwise.
struct CodedCopy {
  const std::byte* Plain;
  std::byte* Stored;
};

// The ciphers of one database. Keys are derived from the password once for each cipher type that is
// used, on first use; pages are then coded independently and in any order, each call starting
// afresh. One object serves one thread at a time. Its keys are wiped when it goes.
class DatabaseCipher {
 public:
  explicit DatabaseCipher(std::string_view password);
  ~DatabaseCipher();
  DatabaseCipher(const DatabaseCipher&) = delete;
  DatabaseCipher& operator=(const DatabaseCipher&) = delete;

  // Encrypt and Decrypt change nothing and return false when there is no such cipher type.

  // Writes as many bytes to `stored` as `plain` has. The two may be the same bytes, but not overlap
  // otherwise: a page can stay plain in memory while its encrypted copy goes to the file.
  [[nodiscard]] bool Encrypt(TKRVCipherType type, std::span<const std::byte> plain,
                             std::byte* stored);
  [[nodiscard]] bool Decrypt(TKRVCipherType type, std::span<std::byte> bytes);

  // Encrypts the pages of a commit, each of `size` bytes, with the same result as Encrypt for each.
  // With the Rijndael types, eight pages take little longer than one.
  [[nodiscard]] bool EncryptPages(TKRVCipherType type, size_t size,
                                  std::span<const CodedCopy> pages);

 private:
  TCipher* Find(TKRVCipherType type);

  std::string password_;
  std::array<std::unique_ptr<TCipher>, kCipherTypeNames.size()> ciphers_;
};

// Encrypt and decrypt a single buffer in place. Each call derives the key anew.
[[nodiscard]] bool EncryptBufferByCipherType(TKRVCipherType type, std::span<std::byte> buffer,
                                             std::string_view password);
[[nodiscard]] bool DecryptBufferByCipherType(TKRVCipherType type, std::span<std::byte> buffer,
                                             std::string_view password);

}  // namespace krv
