// The passes of the keying engine one by one, on one processor, at 1920x1080: the time for a pixel,
// and that for each image a pass reads or writes (1 ns is the aim). Give a part of a name to
// measure only the passes that have it.

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <limits>
#include <string_view>

#include "passes.h"
#include "picture.h"

namespace kvx {
namespace {

constexpr int kWidth = 1920, kHeight = 1080;

// A soft-edged subject before an uneven, noisy blue backing, and images for all that passes make of
// it.
template <typename T>
struct Scene {
  static constexpr int kFull = std::numeric_limits<T>::max();

  Scene() {
    controls.ResetAll();
    controls.SetPixMax(kFull);
    controls.SetBackingColorRaw(Scaled(25), Scaled(50), Scaled(190));
    controls.SetToleranceRaw(Scaled(5), Scaled(5), Scaled(10));
    controls.SetClassicCUThresholdRaw(0);
    planes.SetSize(kWidth, kHeight);
    uint32_t random = 1;
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        const double far = std::hypot(x - kWidth / 2, (y - kHeight / 2) * 1.3) - 420;
        const double subject = std::clamp(0.5 - far / 24, 0.0, 1.0);
        const int shade = x / 100 + y / 100;
        const int colors[2][3] = {{25, 50, 175 + shade}, {180 - shade, 120 + (x ^ y) % 32, 100}};
        const auto component = [&](int c) {
          random = random * 1664525 + 1013904223;
          const double noise = (random >> 24) / 64.0 - 2;
          return Scaled(colors[0][c] * (1 - subject) + colors[1][c] * subject + noise);
        };
        const T r = component(0), g = component(1), b = component(2);
        shot.SetPixel(x, y, {r, g, b});
      }
    }
    ComputeClearRegion(pass, shot.image, nullptr, nullptr, clear, region(0x04));
    ComputeMatteAndPFG(pass, shot.image, shot.image, nullptr, keyed.image, matte.image);
    workers.Finish();
  }

  static T Scaled(double byte) {
    return static_cast<T>(std::clamp(byte / 255 * kFull, 0.0, double(kFull)));
  }
  KelImg region(int mask) {
    return MakeKelImg(regions.values.data(), KEL_ONE_BIT, kWidth, kHeight, 1, 0, mask);
  }

  ControlBlock block;
  ControlTable controls{block};
  WorkerPool workers{1};
  WorkPlanes planes;
  Picture<T> shot{kWidth, kHeight, 3}, keyed{kWidth, kHeight, 3}, result{kWidth, kHeight, 3};
  Picture<T> composite{kWidth, kHeight, 4}, matte{kWidth, kHeight, 1}, made{kWidth, kHeight, 1};
  Picture<T> third{kWidth, kHeight, 1};
  Picture<uint8_t> regions{kWidth, kHeight, 1};
  Picture<uint16_t> distance{kWidth, kHeight, 1};
  const KelImg clear = region(0x40);
  PassContext pass{controls, workers, planes, kWidth, kHeight, kFull};
};

// The best of many runs: others use this machine too.
template <typename T, typename Pass>
double BestTime(Pass run) {
  static Scene<T> scene;
  ControlBlock before;
  std::ranges::copy(scene.block, before);
  double best = 1e9;
  for (int i = 0; i < 15; ++i) {
    std::ranges::copy(before, scene.block);
    const auto start = std::chrono::steady_clock::now();
    run(scene);
    scene.workers.Finish();
    const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count() / (kWidth * kHeight));
  }
  std::ranges::copy(before, scene.block);
  return best;
}

std::string_view wanted;

template <typename Pass>
void Measure(const char* name, int images, Pass run) {
  if (std::string_view(name).find(wanted) == std::string_view::npos) return;
  const double bytes = BestTime<uint8_t>(run), words = BestTime<uint16_t>(run);
  std::printf("%-34s %5d %10.2f %10.2f %10.2f %10.2f\n", name, images, bytes, bytes / images, words,
              words / images);
}

void MeasureAll() {
  std::printf("%-34s %5s %21s %21s\n%-34s %5s %10s %10s %10s %10s\n", "", "", "8 bits", "16 bits",
              "ns", "images", "a pixel", "an image", "a pixel", "an image");
  Measure("subject region", 2,
          [](auto& s) { ComputeSubjectRegion(s.pass, s.shot.image, s.region(0x20)); });
  Measure("red correction", 3,
          [](auto& s) { RedCorrectFG(s.pass, s.shot.image, s.region(0x20), s.result.image); });
  Measure("transparency balance", 3,
          [](auto& s) { TransparencyBalance(s.pass, s.matte.image, s.result.image); });
  Measure("clear region", 2, [](auto& s) {
    ComputeClearRegion(s.pass, s.shot.image, nullptr, nullptr, s.clear, s.region(0x04));
  });
  Measure("background reference", 4, [](auto& s) {
    InterpolateBGRef(s.pass, s.shot.image, s.clear, s.distance.image, s.result.image);
  });
  Measure("shadow channel", 2,
          [](auto& s) { ComputeShadowChannel(s.pass, s.shot.image, s.made.image); });
  Measure("matte", 3, [](auto& s) {
    ComputeMatteAndPFG(s.pass, s.shot.image, s.shot.image, nullptr, s.result.image, s.made.image);
  });
  Measure("matte against a reference", 5, [](auto& s) {
    s.controls.SetScreenCorrect(1);
    ComputeMatteAndPFG(s.pass, s.shot.image, s.shot.image, &s.clear, s.result.image, s.made.image);
  });
  Measure("matte for soft edges", 7, [](auto& s) {
    ComputeDerivativeMatte(s.pass, s.shot.image, s.shot.image, nullptr,
                           {s.region(0x08), s.region(0x10), s.region(0x80), s.distance.image},
                           s.result.image, s.made.image);
  });
  Measure("classic matte", 2, [](auto& s) {
    ClassicRender(
        s.pass, {s.shot.image, nullptr, nullptr, nullptr, nullptr, &s.made.image, s.result.image});
  });
  Measure("classic matte, shrunk and blurred", 2, [](auto& s) {
    s.controls.SetClassicShrinkRaw(15);
    s.controls.SetClassicBlurRaw(2);
    ClassicRender(
        s.pass, {s.shot.image, nullptr, nullptr, nullptr, nullptr, &s.made.image, s.result.image});
  });
  Measure("flare", 3, [](auto& s) {
    FlareCorrectPass(s.pass, s.keyed.image, s.matte.image, nullptr, s.result.image);
  });
  Measure("colour conform", 3,
          [](auto& s) { ColorConformPass(s.pass, s.keyed.image, s.matte.image, s.result.image); });
  Measure("colour conform with hue", 3, [](auto& s) {
    s.controls.SetHueRaw(10);
    ColorConformPass(s.pass, s.keyed.image, s.matte.image, s.result.image);
  });
  Measure("clean-up, grown and blurred", 4, [](auto& s) {
    s.controls.SetCUShrinkRaw(15);
    s.controls.SetCUShrinkVRaw(15);
    s.controls.SetCUBlurRaw(3);
    s.controls.SetCUBlurVRaw(3);
    CleanupPass(s.pass, s.keyed.image, s.matte.image, s.result.image, s.made.image);
  });
  Measure("shadow, blurred", 6, [](auto& s) {
    s.controls.SetShadowBlurRaw(3);
    s.controls.SetShadowBlurVRaw(3);
    ShadowPass(s.pass, s.keyed.image, s.matte.image, s.matte.image, s.result.image, s.made.image,
               s.third.image);
  });
  Measure("composite", 3,
          [](auto& s) { CompositeSolid(s.pass, s.keyed.image, s.matte.image, s.composite.image); });
}

}  // namespace
}  // namespace kvx

int main(int count, char** words) {
  if (count > 1) kvx::wanted = words[1];
  kvx::MeasureAll();
}
