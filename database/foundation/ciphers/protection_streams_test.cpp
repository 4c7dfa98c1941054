/*
 * Compares the coding of streams and files with the coding of the same bytes in one memory buffer.
 * The stream test encodes across several pieces, counts the progress calls and then decodes only a
 * front part in place. The file test goes through a second file, a symbolic link to the same file,
 * and a digest that has no destination.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "ciphers.h"
#include "stream.h"

namespace krv {
namespace {

std::vector<std::byte> Sample(size_t size) {
  std::vector<std::byte> bytes(size);
  // Only the low byte is kept, so the pattern repeats every 256 bytes, and a shorter sample is the
  // front of a longer one.
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::byte>(i * 37);
  return bytes;
}

std::vector<std::byte> Content(TKRVStream& stream) {
  std::vector<std::byte> bytes(static_cast<size_t>(stream.GetSize()));
  stream.SetPosition(0);
  stream.Read(bytes);
  return bytes;
}

// Globals, because CodingProgress is a plain function pointer and its lambda can't capture
// anything.
int64_t lastDone, calls;

TEST(CodedStreams, AreCodedInPiecesAsOneBuffer) {
  const auto cipher = TCipher_Twofish.Create("secret");
  std::vector<std::byte> expected = Sample(10007);
  cipher->ProcessMemory(expected, TCodingAction::actEncode);

  TKRVMemoryStream plain(Sample(10007)), coded;
  calls = 0;
  CodingProgress = [](const TProtection&, int64_t current, int64_t maximal) {
    ++calls;
    if (maximal != 0) lastDone = current;
  };
  cipher->ProcessStream(plain, &coded, -1, TCodingAction::actEncode);
  CodingProgress = nullptr;
  EXPECT_EQ(lastDone, 10007);
  // One call at the start, three after 4096, 8192 and 10007 bytes, and the closing one with 0 and
  // 0, which lastDone leaves out.
  EXPECT_EQ(calls, 5);
  EXPECT_TRUE(Content(coded) == expected);

  // In place, and only a part of it.
  coded.SetPosition(0);
  cipher->ProcessStream(coded, nullptr, 5000, TCodingAction::actDecode);
  EXPECT_EQ(coded.GetPosition(), 5000);
  const std::vector<std::byte> half = Content(coded);
  // 5000 bytes are 312 blocks of 16 and 8 bytes more. Those 8 were encrypted within a full block
  // but decoded as an incomplete one, so they are left out of the comparison; everything from 5000
  // on must still be encrypted.
  EXPECT_TRUE(std::equal(half.begin(), half.begin() + 4992, Sample(10007).begin()));
  EXPECT_TRUE(std::equal(half.begin() + 5000, half.end(), expected.begin() + 5000));
}

TEST(CodedStreams, CodeFilesIntoOthersAndInPlace) {
  const std::string folder = testing::TempDir() + "coded" + std::to_string(getpid());
  std::filesystem::create_directory(folder);
  const std::string plain = folder + "/plain", coded = folder + "/coded", link = folder + "/link";
  const std::vector<std::byte> content = Sample(5000);
  const auto read = [](const std::string& name) {
    TKRVFileStream file(name, TKRVFileStream::Mode::Read);
    return Content(file);
  };
  TKRVFileStream(plain, TKRVFileStream::Mode::Create).Write(content);

  const auto cipher = TCipher_Rijndael.Create("secret");
  cipher->ProcessFile(plain, coded, TCodingAction::actEncode);
  EXPECT_TRUE(read(plain) == content);
  EXPECT_EQ(read(coded).size(), content.size());
  EXPECT_FALSE(read(coded) == content);

  // Another name of the same file: coding in place, or nothing would be left to read.
  std::filesystem::create_symlink(coded, link);
  cipher->ProcessFile(coded, link, TCodingAction::actDecode);
  EXPECT_TRUE(read(coded) == content);

  const auto hash = THash_RipeMD128.Create();
  hash->ProcessFile(plain, "", TCodingAction::actDigest);
  // Copied, since Digest() is a view that the next run of the same hash overwrites.
  const std::vector<std::byte> ofFile(hash->Digest().begin(), hash->Digest().end());
  std::vector<std::byte> bytes = content;
  hash->ProcessMemory(bytes, TCodingAction::actDigest);
  EXPECT_TRUE(std::ranges::equal(ofFile, hash->Digest()));
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace krv
