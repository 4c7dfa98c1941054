// The passes of the keying engine one by one, on one thread, at 1920x1080. `ns` is the time for a
// pixel, `per_buffer` that for each image the pass reads or writes: 1 or less is the aim.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <vector>

#include "passes.h"

namespace kvx {
namespace {

constexpr int kWidth = 1920, kHeight = 1080;

template <typename T>
struct Picture {
  explicit Picture(int channels)
      : values(size_t(kWidth) * kHeight * channels),
        image(MakeKelImg(values.data(), sizeof(T), kWidth, kHeight, channels, 0, KEL_RGBA)) {}
  std::vector<T> values;
  KelImg image;
};

// A soft-edged subject before an uneven, noisy blue backing.
template <typename T>
struct Scene {
  static constexpr int kFull = std::numeric_limits<T>::max();

  Scene() {
    controls.ResetAll();
    controls.SetPixMax(kFull);
    controls.SetBackingColorRaw(Scaled(25), Scaled(50), Scaled(190));
    uint32_t random = 1;
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        const double far = std::hypot(x - kWidth / 2, (y - kHeight / 2) * 1.3) - 420;
        const double subject = std::clamp(0.5 - far / 24, 0.0, 1.0);
        const int shade = x / 100 + y / 100;
        const int colors[2][3] = {{25, 50, 175 + shade}, {180 - shade, 120 + (x ^ y) % 32, 100}};
        for (int c = 0; c < 3; ++c) {
          random = random * 1664525 + 1013904223;
          const double color = colors[0][c] * (1 - subject) + colors[1][c] * subject;
          const double noise = (random >> 24) / 64.0 - 2;
          foreground.values[(size_t(y) * kWidth + x) * 3 + c] = Scaled(color + noise);
        }
      }
    }
    ComputeMatteAndPFG(pass, foreground.image, foreground.image, nullptr, processed.image,
                       matte.image);
    workers.Finish();
  }
  static T Scaled(double byte) {
    return static_cast<T>(std::clamp(byte / 255 * kFull, 0.0, double(kFull)));
  }

  ControlBlock block;
  ControlTable controls{block};
  WorkerPool workers{1};
  WorkPlanes planes;
  Picture<T> foreground{3}, processed{3}, second{3}, composite{4}, matte{1};
  PassContext pass{controls, workers, planes, kWidth, kHeight, kFull};
};

// The best of many runs: others use this machine too.
template <typename T, typename Pass>
void Run(benchmark::State& state, int buffers, Pass run) {
  static Scene<T> scene;
  const auto runAll = [&] {
    run(scene);
    scene.workers.Finish();
  };
  runAll();
  double best = 1e9;
  for (auto _ : state) {
    const auto start = std::chrono::steady_clock::now();
    runAll();
    const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count() / (kWidth * kHeight));
  }
  state.counters["ns"] = best;
  state.counters["per_buffer"] = best / buffers;
}

template <typename T>
void MainMatte(benchmark::State& state) {
  Run<T>(state, 3, [](Scene<T>& s) {
    ComputeMatteAndPFG(s.pass, s.foreground.image, s.foreground.image, nullptr, s.processed.image,
                       s.matte.image);
  });
}
BENCHMARK(MainMatte<uint8_t>)->Iterations(50)->Unit(benchmark::kMillisecond);
BENCHMARK(MainMatte<uint16_t>)->Iterations(50)->Unit(benchmark::kMillisecond);

template <typename T>
void Flare(benchmark::State& state) {
  Run<T>(state, 3, [](Scene<T>& s) {
    FlareCorrectPass(s.pass, s.processed.image, s.matte.image, nullptr, s.second.image);
  });
}
BENCHMARK(Flare<uint8_t>)->Iterations(50)->Unit(benchmark::kMillisecond);
BENCHMARK(Flare<uint16_t>)->Iterations(50)->Unit(benchmark::kMillisecond);

template <typename T>
void Composite(benchmark::State& state) {
  Run<T>(state, 3, [](Scene<T>& s) {
    CompositeSolid(s.pass, s.processed.image, s.matte.image, s.composite.image);
  });
}
BENCHMARK(Composite<uint8_t>)->Iterations(50)->Unit(benchmark::kMillisecond);
BENCHMARK(Composite<uint16_t>)->Iterations(50)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kvx

BENCHMARK_MAIN();
