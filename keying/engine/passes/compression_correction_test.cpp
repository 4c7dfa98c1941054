/*
 * Draws small pictures whose pixels share colours in known ways, then checks that detection names
 * the way and that correction brings the lost colours back. One fixture puts random brightness
 * over a known grid of groups; the other thins out the colours of a smooth scene and keeps the
 * scene to measure the error against. The controls carry state from one CorrectCompression call to
 * the next: sharing is looked for only while the compression type is 100. So a test sets a type,
 * resets the controls or builds on what the call before has stored.
 */
#include <cmath>
#include <random>

#include "compression_detection.h"
#include "pass_test.h"

namespace kvx {
namespace {

// Detect runs the detection alone, so its findings can be checked directly; tests that call
// CorrectCompression see only what Store has put into the controls.
struct CompressionTest : PassTest {
  // Brightness of its own for every pixel, a colour for each group of size x rows; the picture
  // begins with a part of one.
  static Bytes Thinned(int size, int rows, int phase, int width = 64, int height = 48) {
    Bytes shot(width, height, 3);
    // The fixed seed gives the same picture in every run. The product below wraps round at 32
    // bits, which is well defined for unsigned numbers.
    uint32_t random = 11;
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        random = random * 1664525 + 1013904223;
        // Brightness is 60 to 99 and the offsets reach 80, so values stay between 60 and 179 and
        // IsClipped drops no pixel. In the group number, size 2 with phase 1 leaves x = 0 alone in
        // column 0, while x = 1 and 2 make up column 1.
        const int luma = 60 + (random >> 24) % 40;
        // Rows of a block are two apart: the picture is interlaced.
        const int group = (x + size - phase) / size * 7 + (rows == 1 ? y : y / 4 * 2 + y % 2) * 13;
        const auto byte = [&](int offset) { return static_cast<uint8_t>(luma + offset); };
        shot.SetPixel(x, y,
                      {byte(group * 5 % 37), byte(group * 3 % 23), byte(40 + group * 11 % 41)});
      }
    }
    return shot;
  }

  CompressionFindings Detect(const Bytes& shot) {
    SmallPicture picture(shot.image.width, shot.image.height);
    for (int y = 0; y < picture.height; ++y)
      for (int x = 0; x < picture.width; ++x) {
        const std::vector<uint8_t> rgb = shot.Pixel(x, y);
        // Pixel gives red first, but a Bgr holds blue first.
        picture.Row(y)[x] = {rgb[2], rgb[1], rgb[0]};
      }
    return DetectCompression(picture, true);
  }
};

TEST_F(CompressionTest, FindsWhichPixelsShareAColour) {
  const struct {
    int size, rows, phase;
    ColorSharing sharing;
  } cases[] = {{1, 1, 0, ColorSharing::None},  {2, 1, 0, ColorSharing::Pairs},
               {2, 1, 1, ColorSharing::Pairs}, {4, 1, 0, ColorSharing::Fours},
               {4, 1, 2, ColorSharing::Fours}, {2, 2, 0, ColorSharing::Blocks}};
  for (const auto& c : cases) {
    const CompressionFindings found = Detect(Thinned(c.size, c.rows, c.phase));
    EXPECT_EQ(found.sharing, c.sharing) << c.size << "x" << c.rows << " from " << c.phase;
    // With size 4 and phase 2, colours change from x = 1 to 2, from 5 to 6 and so on. FindPhase
    // places the first at (1 - 2 + 4) % 4 = 3, the last place of a group, where a change is
    // allowed.
    EXPECT_EQ(found.offsetX, c.phase);
    // Blue is 40 to 80 above the brightness, red at most 36 and green at most 22, so blue is the
    // strongest channel in each pixel.
    EXPECT_TRUE(found.dominant == 1 || found.dominant == 2) << "blue";
    EXPECT_GT(found.average[0], found.average[1]);
  }
}

// Real shots are mostly smooth backing, which looks as if all its pixels shared one colour.
struct CompressedShotTest : CompressionTest {
  // Both are multiples of four, so no group of four and no interlaced block reaches over the
  // border.
  static constexpr int kWidth = 120, kHeight = 96;

  // Red discs with soft edges before a blue backing.
  static Bytes Original() {
    Bytes shot(kWidth, kHeight, 3);
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        const double distance =
            std::min({std::hypot(x - 30.3, y - 40.7) - 20, std::hypot(x - 81.9, y - 30.2) - 17,
                      std::hypot(x - 73.1, y - 70.4) - 14});
        // The edge is six pixels wide: the share of the disc falls from 1 at three pixels inside
        // the outline, through 0.5 on it, to 0 at three pixels outside.
        const double part = std::clamp(0.5 - distance / 6, 0.0, 1.0);
        const auto mix = [&](double subject, double backing) {
          return static_cast<uint8_t>(backing + (subject - backing) * part + 0.5);
        };
        shot.SetPixel(x, y, {mix(190, 40), mix(110 + x % 7, 70), mix(80, 190)});
      }
    }
    return shot;
  }

  // Gives the pixels of a group the colour of its first one or their mean, or the mean of a block of
  // two by two, whose rows lie `apart`.
  static Bytes Compressed(const Bytes& shot, int size, int apart, bool averages = false) {
    Bytes result(kWidth, kHeight, 3);
    const auto luma = [](const std::vector<uint8_t>& pixel) {
      return 0.299 * pixel[0] + 0.587 * pixel[1] + 0.114 * pixel[2];
    };
    for (int y = 0; y < kHeight; ++y) {
      // The upper of the two rows that share a colour. With `apart` 2, rows 4 and 6 both get 4,
      // and rows 5 and 7 both get 5.
      const int top = apart == 0 ? y : y / (2 * apart) * 2 * apart + y % apart;
      for (int x = 0; x < kWidth; ++x) {
        const int left = x / size * size;
        double color[3] = {}, count = 0;
        // When `apart` is 0 the same row is visited twice. The sums and the count both double, so
        // the mean stays right.
        for (const int v : {top, top + apart}) {
          for (int u = left; u < left + (apart || averages ? size : 1); ++u, ++count) {
            const auto pixel = shot.Pixel(u, v);
            for (int c = 0; c < 3; ++c) color[c] += pixel[c] - luma(pixel);
          }
        }
        const double own = luma(shot.Pixel(x, y));
        const auto byte = [&](int c) {
          // Kept off 0 and 255, since detection passes over pixels with such a value.
          return static_cast<uint8_t>(std::clamp(own + color[c] / count + 0.5, 1.0, 254.0));
        };
        result.SetPixel(x, y, {byte(0), byte(1), byte(2)});
      }
    }
    return result;
  }

  // `more`: what all values have been raised by.
  static double Error(const Bytes& a, const Bytes& b, int more) {
    double sum = 0;
    for (size_t i = 0; i < a.values.size(); ++i) sum += std::abs(a.values[i] - more - b.values[i]);
    return sum;
  }
};

TEST_F(CompressedShotTest, TheFactorySettingsBringColoursBack) {
  const struct {
    int size, apart;
    ColorSharing sharing;
    bool averages = false;
  } cases[] = {{1, 0, ColorSharing::None},        {2, 0, ColorSharing::Pairs},
               {4, 0, ColorSharing::Fours},       {2, 0, ColorSharing::Pairs, true},
               {4, 0, ColorSharing::Fours, true}, {2, 1, ColorSharing::Blocks},
               {2, 2, ColorSharing::Blocks}};
  const Bytes original = Original();
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::PrintToString(std::tuple(c.size, c.apart, c.averages)));
    const Bytes shot = Compressed(original, c.size, c.apart, c.averages);
    Bytes output(kWidth, kHeight, 3);
    // Without this, the type found for one case would be kept for the next, and Store replaces the
    // sample only while it is kLeftSample.
    controls.ResetAll();
    CorrectCompression(Context(shot.image), controls, shot.image, output.image);
    EXPECT_EQ(controls.GetCompressionType(), static_cast<int>(c.sharing));
    if (c.sharing == ColorSharing::None) {
      EXPECT_EQ(output.values, shot.values);
      continue;
    }
    if (c.sharing == ColorSharing::Blocks) {
      EXPECT_EQ(controls.GetProgressiveInterlaced(), c.apart - 1);
    }
    // Blocks are left out because Compressed always gives them a mean, though their `averages` is
    // false.
    if (c.sharing != ColorSharing::Blocks) {
      EXPECT_EQ(controls.GetWhichSample(), c.averages ? kAverageSample : kLeftSample);
    }
    // Reconstruction raises values below 255 by one before it works, hence the 1 for the output
    // and the 0 for the shot.
    EXPECT_LT(Error(output, original, 1), 0.3 * Error(shot, original, 0));
  }
}

TEST_F(CompressedShotTest, NoiseInBrightnessIsNoChangeOfColour) {
  Bytes original = Original();
  std::mt19937 random;
  std::normal_distribution<double> noise(0, 12);
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      const double more = noise(random);
      const auto pixel = original.Pixel(x, y);
      // All three channels move by the same whole number, as 40, 70 and 190 become 43, 73 and 193
      // with 3.7. The differences between them, and so the colour, change only where the clamp
      // cuts in.
      const auto byte = [&](int c) {
        return static_cast<uint8_t>(std::clamp(pixel[c] + more, 1.0, 253.0));
      };
      original.SetPixel(x, y, {byte(0), byte(1), byte(2)});
    }
  }
  for (const auto& [size, apart] : {std::pair{2, 0}, {4, 0}, {2, 1}}) {
    SCOPED_TRACE(testing::PrintToString(std::pair(size, apart)));
    const Bytes shot = Compressed(original, size, apart, true);
    Bytes output(kWidth, kHeight, 3);
    controls.ResetAll();
    CorrectCompression(Context(shot.image), controls, shot.image, output.image);
    // The limit is looser than for the clean scene: the measured noise goes into the divisor of
    // the shift in Recolor, so brightness steers the mixture less.
    EXPECT_LT(Error(output, original, 1), 0.8 * Error(shot, original, 0));
  }
}

TEST_F(CompressedShotTest, AFrameWithoutColoursLeavesTheQuestionOpen) {
  Bytes black(kWidth, kHeight, 3), output(kWidth, kHeight, 3);
  CorrectCompression(Context(black.image), controls, black.image, output.image);
  // Every pixel counts as clipped, so no changes are found and Store leaves the type alone. With
  // 100 no case of the switch applies, and the frame is copied unchanged.
  EXPECT_EQ(controls.GetCompressionType(), 100);
  EXPECT_EQ(output.values, black.values);
  const Bytes shot = Compressed(Original(), 2, 0);
  CorrectCompression(Context(shot.image), controls, shot.image, output.image);
  EXPECT_EQ(controls.GetCompressionType(), 1);
}

// The expected numbers are indices into kClasses, so the order of that table and the results of
// ColorClass must change together.
TEST_F(CompressionTest, ClassesGoRoundTheColourCircle) {
  const struct {
    Bgr pixel;
    int expected;
  } cases[] = {{{9, 5, 1}, 1}, {{9, 1, 5}, 2}, {{9, 1, 9}, 3},        {{9, 9, 1}, 4},
               {{1, 9, 5}, 5}, {{5, 9, 1}, 6}, {{1, 9, 9}, 7},        {{1, 5, 9}, 8},
               {{5, 1, 9}, 9}, {{0, 0, 0}, 0}, {{255, 255, 255}, 10}, {{7, 7, 7}, 11}};
  for (const auto& c : cases) EXPECT_EQ(ColorClass(c.pixel), c.expected);
}

TEST_F(CompressionTest, ColoursBetweenTwoGroupsAreMixed) {
  // An edge from blue to orange, in pairs that have the colour of their first pixel. The one at x = 5
  // shows both surfaces, half and half, which only its brightness tells.
  Bytes shot(12, 2, 3), output(12, 2, 3);
  for (int x = 0; x < 12; ++x) {
    for (const int y : {0, 1}) {
      if (x < 5) {
        shot.SetPixel(x, y, {40, 60, 200});
      } else if (x == 5) {
        // Each channel is 32 above the blue surface. That lifts the brightness from about 70 to
        // 102, halfway to the 135 of the orange one.
        shot.SetPixel(x, y, {72, 92, 232});
      } else {
        shot.SetPixel(x, y, {200, 120, 40});
      }
    }
  }
  controls.SetCompressionType(1);
  CorrectCompression(Context(shot.image), controls, shot.image, output.image);
  // The samples around this pixel are equal, so it isn't mixed and only the rise by one shows.
  EXPECT_EQ(output.Pixel(2, 0), (std::vector<uint8_t>{41, 61, 201})) << "away from the edge";
  const std::vector<uint8_t> edge = output.Pixel(5, 0);
  // Half of each surface is 120, 90, 120, plus the one by which values are raised. The pixel also
  // lies midway between the samples at x = 4 and 6, so its brightness hardly shifts the shares.
  for (const auto& [channel, expected] : {std::pair{0, 121}, {1, 91}, {2, 121}})
    EXPECT_NEAR(edge[channel], expected, 3) << channel;
  EXPECT_EQ(output.Pixel(6, 1), (std::vector<uint8_t>{201, 121, 41}));

  for (const int sample : {0, 1, 2, 3}) {
    for (const int type : {0, 1, 2, 3}) {
      controls.SetWhichSample(sample);
      controls.SetCompressionType(type);
      CorrectCompression(Context(shot.image), controls, shot.image, output.image);
      // Here the picture is only copied, without the rise by one. The other combinations just have
      // to get through a picture two rows high.
      if (type == 0 || sample == 0) {
        EXPECT_EQ(output.values, shot.values);
      }
    }
  }
}

TEST_F(CompressionTest, OnlyDarkColoursThatArentTheBackingsTurnGrey) {
  // Backing that little light falls on, and black.
  Bytes shot(8, 2, 3), output(8, 2, 3);
  for (int y = 0; y < 2; ++y) {
    for (int x = 0; x < 4; ++x) shot.SetPixel(x, y, {14, 52, 25});
    for (int x = 4; x < 8; ++x) shot.SetPixel(x, y, {8, 16, 9});
  }
  // Runs the correction anew with the controls as they stand, and returns how far green is above
  // red. The columns asked for lie away from the border at x = 4, so no mixing blurs the result.
  const auto greenAt = [&](int x) {
    CorrectCompression(Context(shot.image), controls, shot.image, output.image);
    const auto pixel = output.Pixel(x, 0);
    return pixel[1] - pixel[0];
  };
  controls.SetCompressionType(1);
  controls.SetYCrCbVal(50);
  EXPECT_LT(greenAt(0), 25) << "no backing is known";
  controls.SetColorIndex(1);
  // Whichever channels these values belong to, half the brightness of the backing lies between
  // about 21 and 28. The left pixels, at about 35, are above that and keep 52 - 14 = 38; the right
  // ones, at about 13, are below it and turn grey.
  controls.SetBackingColorRaw(22, 40, 85);
  EXPECT_EQ(greenAt(0), 38);
  EXPECT_LT(greenAt(7), 5);
}

TEST_F(CompressionTest, WhatIsFoundIsRemembered) {
  const Bytes shot = Thinned(2, 1, 1);
  Bytes output(64, 48, 3);
  EXPECT_EQ(controls.GetCompressionType(), 100);
  CorrectCompression(Context(shot.image), controls, shot.image, output.image);
  EXPECT_EQ(controls.GetCompressionType(), 1);
  EXPECT_EQ(controls.GetOffsetX(), 1);

  const Words deep(8, 8, 3);
  Words deepOutput(8, 8, 3);
  // The 1 found above would otherwise stay, since a picture that isn't of 8 bits sets the type to
  // None only while it is 100.
  controls.ResetCompressionType();
  CorrectCompression(Context(deep.image), controls, deep.image, deepOutput.image);
  EXPECT_EQ(controls.GetCompressionType(), 0);
}

}  // namespace
}  // namespace kvx
