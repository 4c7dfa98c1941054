/*
 * Checks DatabaseCipher against StoredForm, a slow second way to the same bytes, for eight cipher
 * types and several passwords and sizes. The other tests compare pages coded together with pages
 * coded singly, and make sure that an unknown type is refused. Sample provides the plain bytes.
 * One DatabaseCipher serves many calls in a row, so a feedback left over from an earlier call
 * would show.
 */
#include "database_cipher.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "ciphers.h"

namespace krv {
namespace {

std::vector<std::byte> Sample(size_t size) {
  std::vector<std::byte> bytes(size);
  // 37 is odd, so the values repeat after 256 bytes and not before.
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::byte>(i * 37);
  return bytes;
}

// How a page is stored, step by step and without regard to speed.
std::vector<std::byte> StoredForm(const TCipherClass& cipherClass, const THashClass& keyHash,
                                  std::string_view password, std::vector<std::byte> bytes) {
  const auto hash = keyHash.Create();
  hash->Reset();
  hash->Update(std::as_bytes(std::span(password)));
  hash->Final();
  const auto cipher = cipherClass.Create();
  // This mode makes EncryptBuffer a bare block encryption; the loop below does the chaining
  // itself.
  cipher->ChainMode = TChainMode::Independent;
  cipher->Init(hash->Digest());
  const size_t blockSize = cipher->GetSizes().BlockBytes;
  std::vector<std::byte> feedback(blockSize, std::byte{0xFF});
  for (size_t at = 0; at < bytes.size(); at += blockSize) {
    const auto block = std::span(bytes).subspan(at, std::min(blockSize, bytes.size() - at));
    // A whole block is joined with the feedback and then encrypted. For a short last one the
    // feedback is encrypted alone, and the bytes are XORed with the result.
    std::vector<std::byte> out = feedback;
    if (block.size() == blockSize) {
      for (size_t i = 0; i < blockSize; ++i) out[i] ^= block[i];
    }
    cipher->EncryptBuffer(out.data(), out.data(), blockSize);
    for (size_t i = 0; i < block.size(); ++i) {
      block[i] = block.size() == blockSize ? out[i] : out[i] ^ block[i];
      feedback[i] ^= out[i];
    }
  }
  return bytes;
}

TEST(DatabaseCipher, StoresPagesInTheFormOfTheirType) {
  const struct {
    TKRVCipherType type;
    const TCipherClass& cipherClass;
    const THashClass& keyHash;
  } cases[] = {
      {TKRVCipherType::Rijndael_128, TCipher_Rijndael, THash_RipeMD128},
      {TKRVCipherType::Rijndael_256, TCipher_Rijndael, THash_RipeMD256},
      {TKRVCipherType::DES_Single, TCipher_1DES, THash_RipeMD128},
      {TKRVCipherType::DES_Triple, TCipher_3TDES, THash_RipeMD128},
      {TKRVCipherType::Blowfish, TCipher_Blowfish, THash_RipeMD256},
      {TKRVCipherType::Twofish_128, TCipher_Twofish, THash_RipeMD128},
      {TKRVCipherType::Twofish_256, TCipher_Twofish, THash_RipeMD256},
      {TKRVCipherType::Square, TCipher_Square, THash_RipeMD128},
  };
  // 70 characters are longer than one 64-byte hash block, and the empty password is hashed like
  // the others.
  for (const std::string& password : {std::string("abc"), std::string(70, 'x'), std::string()}) {
    DatabaseCipher cipher(password);
    for (const auto& c : cases) {
      // The block sizes are 8, 16 and 24. 5 bytes are a tail alone in each; 40 leaves 8 bytes with
      // 16 and 16 bytes with 24; 4056 is exactly 169 blocks of 24, but leaves 8 bytes with 16.
      for (const size_t size : {0, 5, 40, 256, 4056}) {
        const std::vector<std::byte> plain = Sample(size);
        std::vector<std::byte> bytes(size);
        ASSERT_TRUE(cipher.Encrypt(c.type, plain, bytes.data()));
        ASSERT_EQ(bytes, StoredForm(c.cipherClass, c.keyHash, password, plain))
            << kCipherTypeNames[static_cast<size_t>(c.type)] << ", " << size;
        ASSERT_TRUE(cipher.Decrypt(c.type, bytes));
        ASSERT_EQ(bytes, plain) << kCipherTypeNames[static_cast<size_t>(c.type)] << ", " << size;
      }
    }
  }
}

TEST(DatabaseCipher, EncryptsPagesTogetherAsOneByOne) {
  constexpr size_t kPages = 13, kSize = 4056;  // a group of eight and one of five
  DatabaseCipher cipher("abc");
  // 4056 is not a multiple of 256, the period of Sample, so the 13 pages differ and a mix-up would
  // show.
  const std::vector<std::byte> plain = Sample(kPages * kSize);
  for (const TKRVCipherType type : {TKRVCipherType::Rijndael_256, TKRVCipherType::Square}) {
    std::vector<std::byte> together = plain, single = plain;
    std::vector<CodedCopy> pages;
    for (size_t at = 0; at < plain.size(); at += kSize) {
      pages.push_back({&together[at], &together[at]});
      ASSERT_TRUE(cipher.Encrypt(type, std::span(plain).subspan(at, kSize), &single[at]));
    }
    ASSERT_TRUE(cipher.EncryptPages(type, kSize, pages));
    EXPECT_EQ(together, single);
  }
}

TEST(DatabaseCipher, RefusesUnknownTypes) {
  const std::vector<std::byte> plain = Sample(40);
  std::vector<std::byte> bytes = plain;
  // The eight types are numbered from 0, so 8 is the first value behind them. A refused buffer
  // must stay as it was.
  EXPECT_FALSE(EncryptBufferByCipherType(TKRVCipherType{8}, bytes, "abc"));
  EXPECT_FALSE(DecryptBufferByCipherType(TKRVCipherType{255}, bytes, "abc"));
  EXPECT_EQ(bytes, plain);
  EXPECT_TRUE(EncryptBufferByCipherType(TKRVCipherType::Square, bytes, "abc"));
  EXPECT_NE(bytes, plain);
  EXPECT_TRUE(DecryptBufferByCipherType(TKRVCipherType::Square, bytes, "abc"));
  EXPECT_EQ(bytes, plain);
}

}  // namespace
}  // namespace krv
