/*
 * Writes pictures to temporary files, reads them back and compares pixels, layout, appearance
 * chunks and error texts. Two tests also damage a written file, one by a single byte and one by
 * cutting it in half, to see what reading makes of it. Temporary names come from Path, and the
 * tests that write such files remove them at the end.
 */
#include "png_file.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <stdexcept>

namespace {

// The process number keeps test processes that run at the same time from sharing a file.
std::string Path(const char* name) { return testing::TempDir() + std::to_string(getpid()) + name; }

TEST(PngFileTest, PicturesComeBackAsTheyWere) {
  for (const int channels : {1, 3, 4}) {
    for (const int depth : {8, 16}) {
      Picture picture{.width = 5, .height = 3, .channels = channels, .depth = depth, .pixels = {}};
      // The bytes run 0, 37, 74 and so on, modulo 256, so the two halves of a 16-bit component
      // differ and swapped ones would show.
      for (size_t i = 0; i < picture.RowBytes() * 3; ++i) picture.pixels.push_back(i * 37);
      const std::string path = Path("round.png");
      WritePng(path, picture);
      const Picture read = ReadPng(path);
      std::remove(path.c_str());
      EXPECT_EQ(read.width, 5);
      EXPECT_EQ(read.height, 3);
      EXPECT_EQ(read.channels, channels);
      EXPECT_EQ(read.depth, depth);
      EXPECT_EQ(read.pixels, picture.pixels);
      // An 8-bit picture goes to 16 bits and back; a 16-bit one passes through both calls
      // unchanged.
      EXPECT_EQ(WithDepth(WithDepth(picture, 16), depth).pixels, picture.pixels);
    }
  }
}

TEST(PngFileTest, ProfilesAndThePixelsShapeAreKept) {
  Picture picture{.width = 1, .height = 1, .channels = 3, .depth = 8, .pixels = {9, 9, 9}};
  const std::vector<uint8_t> gamma = {0, 0, 0xB1, 0x8F}, shape = {0, 0, 0, 16, 0, 0, 0, 11, 0},
                             profile = {'x', 0, 0, 1, 2, 3};
  picture.appearance = {{"iCCP", profile}, {"gAMA", gamma}, {"pHYs", shape}};
  const std::string path = Path("tagged.png");
  const auto names = [&] {
    std::string all;
    for (const PngChunk& chunk : ReadPng(path).appearance) all += chunk.name;
    return all;
  };
  WritePng(path, picture);
  ASSERT_EQ(names(), "iCCPgAMApHYs");
  EXPECT_EQ(ReadPng(path).appearance[0].data, profile);
  EXPECT_EQ(ReadPng(path).appearance[2].data, shape);

  std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
  std::string bytes(std::istreambuf_iterator<char>(file), {});
  // Skips the four letters and two data bytes and changes the third, 0xB1, to 1, so the stored
  // checksum no longer fits.
  file.seekp(bytes.find("gAMA") + 6).put('\1');
  file.close();
  EXPECT_EQ(names(), "iCCPpHYs") << "a damaged chunk";

  picture.channels = 1;
  picture.pixels.resize(1);
  WritePng(path, picture);
  EXPECT_EQ(names(), "gAMApHYs") << "a grey profile doesn't fit the coloured result";
  std::remove(path.c_str());
}

// Paint programs save a black and white matte with an alpha that is opaque everywhere.
TEST(PngFileTest, AMatteIsTheAlphaThatSaysSomething) {
  Picture picture{.width = 2, .height = 1, .channels = 4, .depth = 8, .pixels = {}};
  picture.pixels = {0, 0, 0, 255, 200, 200, 200, 255};
  EXPECT_THAT(AsMatte(picture).pixels, testing::ElementsAre(0, 200));
  picture.pixels = {0, 0, 0, 255, 200, 200, 200, 17};
  EXPECT_THAT(AsMatte(picture).pixels, testing::ElementsAre(255, 17));
}

std::string ErrorOf(const std::string& path) {
  try {
    ReadPng(path);
  } catch (const std::runtime_error& error) {
    return error.what();
  }
  return "";
}

TEST(PngFileTest, ErrorsNameTheFile) {
  EXPECT_EQ(ErrorOf("/no/such.png"), "/no/such.png: No such file or directory");

  const std::string path = Path("broken.png");
  // Six bytes are fewer than a signature has, and that too must count as no PNG.
  std::ofstream(path) << "GIF89a";
  EXPECT_EQ(ErrorOf(path), path + ": not a PNG picture");

  const Picture picture{
      .width = 64, .height = 64, .channels = 1, .depth = 8, .pixels = std::vector<uint8_t>(4096)};
  WritePng(path, picture);
  std::ifstream whole(path, std::ios::binary);
  std::string bytes(std::istreambuf_iterator<char>(whole), {});
  // bytes must be complete before this stream empties the file. The first half keeps the
  // signature, so the failure comes from libpng, whose wording isn't compared.
  std::ofstream(path, std::ios::binary) << bytes.substr(0, bytes.size() / 2);
  EXPECT_THAT(ErrorOf(path), testing::StartsWith(path + ": "));
  std::remove(path.c_str());
  EXPECT_THROW(WritePng("/no/such/folder/a.png", picture), std::runtime_error);
}

}  // namespace
