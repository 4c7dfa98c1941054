/*
 * Checks hashes and ciphers against fixed results, and against each other where two ways must give
 * the same bytes. Typically a test makes a cipher through its TCipherClass, sets ChainMode, keys
 * it with Init or a password, and codes a string in place. In the chained modes the feedback moves
 * on with each buffer, so a test that wants its plain text back has to reset it before decrypting.
 * The last test changes the process-wide list of cipher classes.
 */
#include "ciphers.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "database_cipher.h"
#include "hashes.h"
#include "rijndael.h"
#include "string_formats.h"

namespace krv {
namespace {

std::string Hex(std::string_view bytes) { return EncodeToFormat(bytes, kFormatHexLowercase); }
std::string Unhex(std::string_view text) { return DecodeFromFormat(text, kFormatHex); }
std::byte* Data(std::string& bytes) { return reinterpret_cast<std::byte*>(bytes.data()); }

// 0, 1, 2 ...
std::string Count(size_t size) {
  std::string bytes;
  // The byte values start again at 0 after 255, as in the test with 4056 bytes.
  for (size_t i = 0; i < size; ++i) bytes += static_cast<char>(i);
  return bytes;
}

TEST(Hashes, GiveTheirPublishedDigests) {
  const std::string digits =
      "12345678901234567890123456789012345678901234567890123456789012345678901234567890";
  const struct {
    const THashClass& hashClass;
    std::string_view text, digest;
  } cases[] = {
      {THash_MD4, "", "31d6cfe0d16ae931b73c59d7e0c089c0"},
      {THash_MD4, "abc", "a448017aaf21d8525fc10ae87aa6729d"},
      {THash_RipeMD128, "", "cdf26213a150dc3ecb610f18f6b38b46"},
      {THash_RipeMD128, "abc", "c14a12199c66e4ba84636b0f69144c77"},
      {THash_RipeMD128, digits, "3f45ef194732c2dbb2c4a2c769795fa3"},
      {THash_RipeMD256, "", "02ba4c4e5f8ecd1877fc52d64d30e37a2d9774fb1e5d026380ae0168e3c5522d"},
      {THash_RipeMD256, "abc", "afbd6e228b9d8cbbcef5ca2d03e6dba10ac0bc7dcbe4680e1e42d2e975459b65"},
      {THash_RipeMD256, digits, "06fdcc7a409548aaf91368c06a6275b553e3f099bf0ea4edfd6778df89a890dd"},
  };
  for (const auto& c : cases) {
    const auto hash = c.hashClass.Create();
    hash->Reset();
    // In two pieces, of which the second crosses a block when the text is long enough.
    hash->Update(std::as_bytes(std::span(c.text.substr(0, 3))));
    // min keeps substr from throwing on the empty text, which is shorter than 3. Of the 80 digits,
    // 3 go first and 77 follow, so the second piece passes the end of a 64-byte block.
    hash->Update(std::as_bytes(std::span(c.text.substr(std::min<size_t>(3, c.text.size())))));
    hash->Final();
    const auto digest = hash->Digest();
    EXPECT_EQ(Hex({reinterpret_cast<const char*>(digest.data()), digest.size()}), c.digest)
        << c.hashClass.Name << " of " << c.text;
  }
}

TEST(Ciphers, GiveTheirKnownBlocksBothWays) {
  // The length is given because a literal would end at its first zero byte.
  const std::string k16(16, '\0'), k32(32, '\0');
  const std::string plain = Unhex("00112233445566778899aabbccddeeff");
  const struct {
    const TCipherClass& cipherClass;
    std::string key, plain;
    std::string_view coded;
  } cases[] = {
      {TCipher_RijndaelByTables, Count(16), plain, "69c4e0d86a7b0430d8cdb78070b4c55a"},
      {TCipher_RijndaelByTables, Count(24), plain, "dda97ca4864cdfe06eaf70a0ec0d7191"},
      {TCipher_RijndaelByTables, Count(32), plain, "7db8ca4ebc1555cd9b4e8c321b572299"},
      {TCipher_Twofish, k16, k16, "9ccca731b3d900d85d912173155ba26d"},
      {TCipher_Twofish, k32, k16, "80b70a7bc36430ff520def79bc67f700"},
      {TCipher_Square, Count(16), Count(16), "7c3491d94994e70f0ec2e7a5ccb5a14f"},
      {TCipher_Blowfish, Unhex("0000000000000000"), Unhex("0000000000000000"), "4ef997456198dd78"},
      {TCipher_Blowfish, Count(32), Count(8), "46cdcc4d4d14ba2e"},
      {TCipher_1DES, Unhex("0123456789abcdef"), "Now is t", "3fa40e8a984d4815"},
      {TCipher_3DES, Count(24), Count(8), "58ed248f77f6b19e"},
  };
  for (const auto& c : cases) {
    const auto cipher = c.cipherClass.Create();
    // Blocks coded apart from each other show the bare algorithm. The feedback plays no part, so
    // decrypting needs no reset.
    cipher->ChainMode = TChainMode::Independent;
    cipher->Init(std::as_bytes(std::span(c.key)));
    std::string bytes = c.plain;
    cipher->EncryptBuffer(Data(bytes), Data(bytes), bytes.size());
    EXPECT_EQ(Hex(bytes), c.coded) << c.cipherClass.Name << ", key of " << c.key.size();
    cipher->DecryptBuffer(Data(bytes), Data(bytes), bytes.size());
    EXPECT_EQ(bytes, c.plain) << c.cipherClass.Name << ", key of " << c.key.size();
  }
}

TEST(Ciphers, ChainBlocksAsTheModeSays) {
  // 37 bytes are two Rijndael blocks and a tail of five. Key, vector and first plain block hold
  // the same 16 bytes. So plain and vector cancel to zeros in the first block, and the first two
  // modes both start with c6a1; they part in the second block, where their feedback differs. The
  // byte modes and Independent start with 0a, since they encrypt those same 16 bytes first and the
  // first plain byte is 0.
  const std::string key = Count(16), plain = Count(37);
  const struct {
    TChainMode mode;
    std::string_view first;  // the start of what is written, where others write the same
  } cases[] = {
      {TChainMode::Accumulating, "c6a13b37878f5b826f4f8162a1c8d879"},
      {TChainMode::Chained, "c6a13b37878f5b826f4f8162a1c8d87935d9dcdb829fec3352e7bf10b84be4a5"},
      {TChainMode::CipherFeedback,
       "0a22f796e1b93e9032cff804838adfc3a5e4b3ffdd47108575533e672ef5d8ef"},
      {TChainMode::OutputFeedback, "0a"},
      {TChainMode::Independent, "0a940bb5416ef045f1c39458c653ea5a07feef74e1d5036e900eee118e949293"},
  };
  for (const auto& c : cases) {
    for (const TCipherClass* cipherClass :
         {&TCipher_RijndaelByTables, &TCipher_RijndaelByInstructions}) {
      // The class that works by tables needs no AES instructions; the other is skipped where the
      // processor lacks them.
      if (!__builtin_cpu_supports("aes") && cipherClass != &TCipher_RijndaelByTables) continue;
      const auto cipher = cipherClass->Create();
      cipher->ChainMode = c.mode;
      cipher->Init(std::as_bytes(std::span(key)), std::as_bytes(std::span(key)).data());
      std::string bytes = plain;
      cipher->EncryptBuffer(Data(bytes), Data(bytes), bytes.size());
      EXPECT_EQ(Hex(bytes).substr(0, c.first.size()), c.first) << static_cast<int>(c.mode);
      if (c.mode == TChainMode::Independent) continue;  // its last bytes don't come back
      // Encrypting has moved the feedback, and decrypting has to start from the vector again.
      cipher->ResetFeedback();
      cipher->DecryptBuffer(Data(bytes), Data(bytes), bytes.size());
      EXPECT_EQ(bytes, plain) << static_cast<int>(c.mode);
    }
  }
}

TEST(Ciphers, KeepTheLastBlockAsACheck) {
  // Both get the same key and vector from the password, so the check must equal the last block
  // that Chained writes. 48 bytes are three blocks, with no tail to change the feedback
  // afterwards.
  const auto mac = TCipher_Square.Create("secret"), coded = TCipher_Square.Create("secret");
  mac->ChainMode = TChainMode::ChainedMac;
  coded->ChainMode = TChainMode::Chained;
  std::string text = Count(48), unchanged = text;
  mac->EncryptBuffer(Data(unchanged), Data(unchanged), unchanged.size());
  coded->EncryptBuffer(Data(text), Data(text), text.size());
  EXPECT_EQ(unchanged, Count(48));
  EXPECT_TRUE(std::ranges::equal(mac->Feedback(), std::as_bytes(std::span(text)).last(16)));
}

TEST(Ciphers, RijndaelWritesTheSameWithAndWithoutInstructions) {
  // Stays empty on a processor without these instructions, and then the test compares nothing.
  std::vector<const TCipherClass*> fast;
  if (__builtin_cpu_supports("aes")) fast.push_back(&TCipher_RijndaelByInstructions);
  if (HasWideRijndael()) fast.push_back(&TCipher_RijndaelByWideInstructions);
  for (const TCipherClass* fastClass : fast) {
    // 0 and 20 are no standard AES key lengths, but the versions must agree on them too.
    for (const size_t keySize : {0, 16, 20, 32}) {
      const std::string key = Count(keySize);
      const auto byTables = TCipher_RijndaelByTables.Create(), byFast = fastClass->Create();
      byTables->Init(std::as_bytes(std::span(key)));
      byFast->Init(std::as_bytes(std::span(key)));
      // The sizes cover a tail alone, one block without a tail, 31 blocks with the longest tail,
      // and 253 blocks with a tail of 8.
      for (const size_t size : {5, 16, 31 * 16 + 15, 4056}) {  // one buffer goes on from the last
        std::string expected = Count(size), bytes = expected;
        byTables->EncryptBuffer(Data(expected), Data(expected), size);
        byFast->EncryptBuffer(Data(bytes), Data(bytes), size);
        ASSERT_EQ(bytes, expected) << keySize << ", " << size;
        // The feedback isn't reset here, so this doesn't bring back the plain text. It compares
        // how both versions decrypt from the same moved feedback.
        byTables->DecryptBuffer(Data(expected), Data(expected), size);
        byFast->DecryptBuffer(Data(bytes), Data(bytes), size);
        ASSERT_EQ(bytes, expected) << keySize << ", " << size;
      }
    }
  }
}

TEST(Ciphers, TripleBlocksExchangeTheirInnerHalves) {
  const std::string key = Count(24), plain(24, 'x');
  std::string expected = plain;
  // Rebuilds TCipher_3TDES from single DES: encrypt, decrypt, encrypt, with the next eight bytes
  // of the key for each step.
  const auto apply = [&](size_t keyNumber, bool encrypts) {
    const auto des = TCipher_1DES.Create();
    des->ChainMode = TChainMode::Independent;
    des->Init(std::as_bytes(std::span(key)).subspan(8 * keyNumber, 8));
    (des.get()->*(encrypts ? &TCipher::EncryptBuffer : &TCipher::DecryptBuffer))(
        Data(expected), Data(expected), expected.size());
  };
  const auto exchange = [&] {
    // Bytes 4 to 7 are the right half of the first block, and 8 to 11 the left half of the second.
    std::swap_ranges(expected.begin() + 4, expected.begin() + 8, expected.begin() + 8);
  };
  apply(0, true);
  exchange();
  apply(1, false);
  exchange();
  apply(2, true);

  const auto triple = TCipher_3TDES.Create();
  triple->ChainMode = TChainMode::Independent;
  triple->Init(std::as_bytes(std::span(key)));
  std::string bytes = plain;
  triple->EncryptBuffer(Data(bytes), Data(bytes), bytes.size());
  EXPECT_EQ(Hex(bytes), Hex(expected));
  triple->DecryptBuffer(Data(bytes), Data(bytes), bytes.size());
  EXPECT_EQ(bytes, plain);
}

TEST(Ciphers, RefuseToWorkWithoutAKeyAndInCircles) {
  const std::shared_ptr<TCipher> cipher = TCipher_Square.Create();
  std::string bytes = "text";
  try {
    cipher->EncryptBuffer(Data(bytes), Data(bytes), bytes.size());
    FAIL();
  } catch (const ECipherException& e) {
    EXPECT_EQ(e.ErrorCode, 3);
    EXPECT_STREQ(e.what(), "TCipher_Square is not initialized call Init() or InitKey() before.");
  }
  // outer already has cipher as its chain; the reverse link would close a circle and must be
  // refused.
  const std::shared_ptr<TCipher> outer = TCipher_Twofish.Create("secret", cipher);
  EXPECT_THROW(cipher->SetChain(outer), EProtection);
}

TEST(Ciphers, CodeTextThroughAChain) {
  // The chain is a hash in one pass and a second cipher in the other; the text must come back in
  // both.
  for (const bool digestsChain : {false, true}) {
    const auto cipher = TCipher_Blowfish.Create(
        "secret", digestsChain ? std::shared_ptr<TProtection>(THash_MD4.Create())
                               : TCipher_1DES.Create("other"));
    const std::string text = cipher->ProcessText("plain", TCodingAction::actEncode, kFormatMime64);
    EXPECT_NE(DecodeFromFormat(text, kFormatMime64), "plain");
    EXPECT_EQ(cipher->ProcessText(text, TCodingAction::actDecode, kFormatMime64), "plain");
  }
}

TEST(Ciphers, AreRegisteredUnderTheirClassNames) {
  EXPECT_FALSE(RegisterCipherClass(nullptr, "none", ""));
  EXPECT_TRUE(RegisterCipherClass(&TCipher_Blowfish, " ", "fast"));
  EXPECT_TRUE(RegisterCipherClass(&TCipher_Blowfish, "", "faster"));
  // The null class added nothing, and the second Blowfish entry replaced the first, which leaves
  // Blowfish behind the built-in Rijndael.
  ASSERT_EQ(CipherClassList().size(), 2u);
  EXPECT_EQ(CipherClassList()[0].Name, "Rijndael");
  EXPECT_EQ(CipherClassList()[1].Name, "Blowfish");
  EXPECT_EQ(CipherClassList()[1].Description, "faster");
}

}  // namespace
}  // namespace krv
