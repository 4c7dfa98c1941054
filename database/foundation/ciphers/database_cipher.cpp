// Which algorithm and which hash a cipher type stands for, and how a page starts: from a feedback
// of 0xFF bytes, in the first chain mode.

#include "database_cipher.h"

#include <string.h>

#include "ciphers.h"

namespace krv {
namespace {

struct CipherTypeParts {
  const TCipherClass& cipher;
  const THashClass& keyHash;
};

// Indexed by the value of TKRVCipherType, so the order must follow the enum; the assertion below
// checks just the count.
constexpr CipherTypeParts kTypes[] = {
    {TCipher_Rijndael, THash_RipeMD128}, {TCipher_Rijndael, THash_RipeMD256},
    {TCipher_1DES, THash_RipeMD128},     {TCipher_3TDES, THash_RipeMD128},
    {TCipher_Blowfish, THash_RipeMD256}, {TCipher_Twofish, THash_RipeMD128},
    {TCipher_Twofish, THash_RipeMD256},  {TCipher_Square, THash_RipeMD128}};
static_assert(std::size(kTypes) == kCipherTypeNames.size());

// Long enough for the largest block. It is handed to InitKey because a null vector would make Init
// encrypt the 0xFF bytes first.
constexpr auto kStartOfPage = [] {
  std::array<std::byte, TCipher::kLargestBlock> start;
  start.fill(std::byte{0xFF});
  return start;
}();

}  // namespace

DatabaseCipher::DatabaseCipher(std::string_view password) : password_(password) {}
DatabaseCipher::~DatabaseCipher() { explicit_bzero(password_.data(), password_.size()); }

// Returns null for an unknown type. A cipher is made and keyed on the first use of its type and
// then kept, so the password is hashed once per type.
TCipher* DatabaseCipher::Find(TKRVCipherType type) {
  if (!IsCipherType(type)) return nullptr;
  std::unique_ptr<TCipher>& cipher = ciphers_[static_cast<size_t>(type)];
  if (!cipher) {
    const CipherTypeParts& parts = kTypes[static_cast<size_t>(type)];
    cipher = parts.cipher.Create();
    // Must come before InitKey, which hashes the password with this class. For the same reason
    // Create gets no password.
    cipher->SetKeyHashClass(parts.keyHash);
    cipher->InitKey(password_, kStartOfPage.data());
  }
  // Every call starts at the vector, whatever the last one left in the feedback.
  cipher->ResetFeedback();
  return cipher.get();
}

// stored needs room for plain.size() bytes and may be the plain buffer itself.
bool DatabaseCipher::Encrypt(TKRVCipherType type, std::span<const std::byte> plain,
                             std::byte* stored) {
  TCipher* const cipher = Find(type);
  if (cipher != nullptr) cipher->EncryptBuffer(plain.data(), stored, plain.size());
  return cipher != nullptr;
}

bool DatabaseCipher::Decrypt(TKRVCipherType type, std::span<std::byte> bytes) {
  TCipher* const cipher = Find(type);
  if (cipher != nullptr) cipher->DecryptBuffer(bytes.data(), bytes.data(), bytes.size());
  return cipher != nullptr;
}

bool DatabaseCipher::EncryptPages(TKRVCipherType type, size_t size,
                                  std::span<const CodedCopy> pages) {
  TCipher* const cipher = Find(type);
  if (cipher != nullptr) cipher->EncryptBuffers(pages, size);
  return cipher != nullptr;
}

bool EncryptBufferByCipherType(TKRVCipherType type, std::span<std::byte> buffer,
                               std::string_view password) {
  // Derives the key anew on every call; for many buffers, one DatabaseCipher that is kept saves
  // that.
  return DatabaseCipher(password).Encrypt(type, buffer, buffer.data());
}

bool DecryptBufferByCipherType(TKRVCipherType type, std::span<std::byte> buffer,
                               std::string_view password) {
  return DatabaseCipher(password).Decrypt(type, buffer);
}

}  // namespace krv
