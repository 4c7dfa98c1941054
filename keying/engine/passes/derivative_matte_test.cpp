/*
 * Runs the derivative matte over small painted pictures and checks the opacity and the foreground
 * that come out. A test sets its controls first, then hands a shot to Pull, which leaves both
 * results in the fixture for the expectations. One test compares 8-bit with 16-bit pixels and
 * takes the deep matte from MatteOf directly.
 */
#include <cmath>
#include <random>

#include "pass_test.h"

namespace kvx {
namespace {

using testing::ElementsAre;

// The backing colour set here is the one that the tests paint as clean backing.
struct DerivativeMatteTest : PassTest {
  DerivativeMatteTest() { controls.SetBackingColorRaw(30, 60, 200); }

  // The shot serves as its own reference. Size and component type of all pictures follow from it.
  template <typename T>
  std::vector<T> MatteOf(const Picture<T>& shot, const KelImg* clear = nullptr) {
    const int width = shot.image.width, height = shot.image.height;
    RegionPicture plane(width, height);
    // The three regions are copies of one plane's image and differ only in the bit that `order`
    // names.
    KelImg opaque = plane.image, backing = plane.image, between = plane.image;
    opaque.order = 0x08, backing.order = 0x10, between.order = 0x80;
    Words distance(width, height, 1);
    Picture<T> foreground(width, height, 3), opacity(width, height, 1);
    ComputeDerivativeMatte(Context(shot.image), shot.image, shot.image, clear,
                           {opaque, backing, between, distance.image}, foreground.image,
                           opacity.image);
    // `processed` holds bytes, so a deep shot leaves the foreground of the run before in place.
    if constexpr (sizeof(T) == 1) processed = foreground.values;
    return opacity.values;
  }
  void Pull(const Bytes& shot, const KelImg* clear = nullptr) { matte = MatteOf(shot, clear); }

  // From subject on the left over a soft edge to the backing, each row alike.
  static Bytes SoftEdge() {
    Bytes shot(60, 12, 3);
    for (int y = 0; y < 12; ++y) {
      for (int x = 0; x < 60; ++x) {
        // Subject up to column 24, backing from column 36; column 30 is half of each, (115, 105,
        // 145).
        const double part = std::clamp((x - 24) / 12.0, 0.0, 1.0);
        const auto mix = [&](int subject, int backing) {
          return static_cast<uint8_t>(subject + (backing - subject) * part);
        };
        shot.SetPixel(x, y, {mix(200, 30), mix(150, 60), mix(90, 200)});
      }
    }
    return shot;
  }

  std::vector<uint8_t> processed, matte;
};

TEST_F(DerivativeMatteTest, SettledPixelsHaveTheirLevels) {
  // This comes to 2550 levels, ten times the full range, so no pixel counts as lying between
  // subject and backing.
  controls.SetDerivativeThresholdRaw(1000);
  const Bytes shot(3, KEL_RGBA, {30, 60, 200, 15, 30, 100, 200, 150, 90, 110, 100, 150});
  Pull(shot);
  // The second pixel is half the backing's colour and gets half the opacity. The last has 255 -
  // 195 = 60 levels of backing, which takes 30 * 60 / 255 = 7.06 from its red: 110 becomes 102.
  EXPECT_THAT(matte, ElementsAre(0, 128, 255, 195));
  EXPECT_THAT(processed, ElementsAre(0, 0, 0, 0, 0, 0, 200, 150, 90, 102, 85, 102));

  controls.SetCoolDensityRaw(100);
  controls.SetWarmDensityRaw(100);
  Pull(Bytes(3, KEL_RGBA, {200, 215, 240}));
  EXPECT_THAT(matte, ElementsAre(224));
}

// One pixel more or less that counts as opaque changes the matte all around it.
TEST_F(DerivativeMatteTest, DeepPixelsAreAsOpaqueAsOthers) {
  constexpr int kWidth = 52, kHeight = 24;
  // The default seed makes the same pictures in each run.
  std::mt19937 random;
  const auto below = [&](int end) { return int(random() % unsigned(end)); };
  for (int round = 0; round < 200; ++round) {
    controls.SetCoolDensityRaw(below(60));
    controls.SetWarmDensityRaw(below(60));
    Bytes shot(kWidth, kHeight, 3);
    Words deep(kWidth, kHeight, 3);
    const int subject[] = {below(256), below(256), below(256)}, backing[] = {30, 60, 200};
    for (int i = 0; i < kWidth * kHeight; ++i) {
      const double distance = std::hypot(i % kWidth - 20, i / kWidth - 12);
      // A disc of subject, solid to 8 pixels from its centre and gone at 14. The noise added below
      // is at most 3 either way.
      const double part = std::clamp((14 - distance) / 6, 0.0, 1.0);
      for (int c = 0; c < 3; ++c) {
        const int clean = int(backing[c] + (subject[c] - backing[c]) * part);
        const int value = std::clamp(clean + below(7) - 3, 0, 255);
        shot.values[size_t(i * 3 + c)] = static_cast<uint8_t>(value);
        // 257 is 65535 / 255, so both shots have the same colours and white stays white.
        deep.values[size_t(i * 3 + c)] = static_cast<uint16_t>(value * 257);
      }
    }
    Pull(shot);
    // The controls have to fit the depth of the pixels. They are set back afterwards, as the next
    // round starts with an 8-bit shot.
    controls.FitPixelValues(65535);
    const std::vector<uint16_t> deepMatte = MatteOf(deep);
    controls.FitPixelValues(255);
    int different = 0;
    // Up to 4 levels of difference pass as rounding; of the 1248 pixels, 6 may differ by more.
    for (size_t i = 0; i < matte.size(); ++i)
      different += std::abs(matte[i] - deepMatte[i] / 257.0) > 4;
    EXPECT_LE(different, 6) << round;
  }
}

TEST_F(DerivativeMatteTest, SoftEdgesRunFromSubjectToBacking) {
  const Bytes shot = SoftEdge();
  Pull(shot);
  int before = 255;
  // Opacity may stay or fall from left to right, but never rise again within the edge.
  for (int x = 0; x < 60; ++x) {
    const int opacity = matte[6 * 60 + x];
    EXPECT_LE(opacity, before) << x;
    before = opacity;
  }
  // Columns 20 and 40 lie four pixels outside the edge on either side.
  EXPECT_EQ(matte[6 * 60 + 20], 255);
  EXPECT_EQ(matte[6 * 60 + 40], 0);
  EXPECT_THAT(std::vector(&processed[(6 * 60 + 45) * 3], &processed[(6 * 60 + 46) * 3]),
              ElementsAre(0, 0, 0));
}

TEST_F(DerivativeMatteTest, WhereTwoColoursOfTheSubjectMeetItIsOpaque) {
  // Red beside white, from the middle of the backing down to the frame's edge.
  Bytes shot(60, 40, 3);
  shot.Fill({30, 60, 200});
  for (int y = 10; y < 40; ++y) {
    for (int x = 15; x < 45; ++x) {
      if (x < 30) shot.SetPixel(x, y, {220, 40, 30});
      // The seam is a blend of its neighbours, about halfway between red and white. Going down its
      // column one starts from the backing, so only the short way across has subject at both ends.
      if (x == 30) shot.SetPixel(x, y, {230, 140, 130});
      if (x > 30) shot.SetPixel(x, y, {240, 235, 230});
    }
  }
  Pull(shot);
  // Leaves out four rows and five columns along the border with the backing, but goes down to the
  // last row, where the subject is cut off by the frame.
  for (int y = 14; y < 40; ++y)
    for (int x = 20; x < 40; ++x) EXPECT_EQ(matte[y * 60 + x], 255) << x << ", " << y;
  EXPECT_EQ(matte[20 * 60 + 5], 0);
}

TEST_F(DerivativeMatteTest, TheClearRegionIsClear) {
  const Bytes shot = SoftEdge();
  RegionPicture clear(60, 12);
  // This pixel lies in the plain subject, so only the region can make it clear.
  clear.Set(3, 3);
  Pull(shot, &clear.image);
  EXPECT_EQ(matte[3 * 60 + 3], 255) << "only screen correction asks for the region";
  // The same region now counts, and takes the colour away together with the opacity.
  controls.SetScreenCorrect(1);
  Pull(shot, &clear.image);
  EXPECT_EQ(matte[3 * 60 + 3], 0);
  EXPECT_EQ(processed[(3 * 60 + 3) * 3], 0);
}

}  // namespace
}  // namespace kvx
