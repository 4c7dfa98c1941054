// A frame keyed and composited through the exports, against ffmpeg's colorkey and despill on the
// same frames, on one processor and on all. ffmpeg's time is that with the filters minus that
// without.

#include <sched.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "kvx32.h"
#include "studio_shot.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kFrames = 100;

// Lets this process, and those it starts, use the first `count` of its processors.
void UseProcessors(int count) {
  static const cpu_set_t all = [] {
    cpu_set_t set;
    sched_getaffinity(0, sizeof set, &set);
    return set;
  }();
  cpu_set_t some;
  CPU_ZERO(&some);
  for (int cpu = 0; cpu < CPU_SETSIZE && count > 0; ++cpu) {
    if (!CPU_ISSET(cpu, &all)) continue;
    CPU_SET(cpu, &some);
    --count;
  }
  sched_setaffinity(0, sizeof some, &some);
}

// The time of a frame in the best of three runs: others use this machine too.
template <typename Run>
double BestTime(const Run& run) {
  double best = 1e9;
  for (int i = 0; i < 3; ++i) {
    const auto start = std::chrono::steady_clock::now();
    run();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count() / kFrames);
  }
  return best;
}

// `result` holds the last frame afterwards.
double KeyFrames(std::vector<uint8_t>& frame, std::vector<uint8_t>& result) {
  ControlBlock controls;
  KelInitControls(controls);
  const int32_t backing[] = {38, 74, 196};
  std::copy_n(backing, 3, controls + KEL_BACKING_COLOR);
  KelSetOutputBufferIndex(23, controls);
  ImageSlotArray images{};
  images[KEL_FOREGROUND] = KelMakeImage(frame.data(), KEL_8_BIT, kWidth, kHeight, 4, 0, KEL_RGBA);
  images[KEL_OUTPUT] = KelMakeImage(result.data(), KEL_8_BIT, kWidth, kHeight, 4, 0, KEL_RGBA);
  const double time = BestTime([&] {
    for (int i = 0; i < kFrames; ++i) KelRender(images, controls);
  });
  KelDestroyImage(images[KEL_FOREGROUND]);
  KelDestroyImage(images[KEL_OUTPUT]);
  return time;
}

double RunFfmpeg(const std::string& frame, int threads, const std::string& filters) {
  const std::string count = std::to_string(threads);
  const std::string command = "ffmpeg -nostdin -loglevel error -filter_threads " + count +
                              " -stream_loop " + std::to_string(kFrames - 1) +
                              " -f rawvideo -pixel_format rgba -video_size 1920x1080 -i " + frame +
                              " -vf " + filters + " -f null -";
  return BestTime([&] {
    if (std::system(command.c_str()) != 0) std::exit(1);
  });
}

}  // namespace

int main() {
  const Picture shot = DrawStudioShot(kWidth, kHeight).frame;
  std::vector<uint8_t> frame(size_t{4} * kWidth * kHeight, 255);
  for (size_t pixel = 0; pixel < frame.size() / 4; ++pixel) {
    std::copy_n(&shot.pixels[3 * pixel], 3, &frame[4 * pixel]);
  }
  // In memory where there is such a folder: the disk is not what is measured.
  const bool shared = std::filesystem::is_directory("/dev/shm");
  const std::string path = std::string(shared ? "/dev/shm" : "/tmp") + "/kvx_bench.rgba";
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(frame.data()),
             static_cast<std::streamsize>(frame.size()));

  const int all = std::min(16, static_cast<int>(std::thread::hardware_concurrency()));
  std::vector<uint8_t> first(frame.size()), result(frame.size());
  double single = 0;
  std::printf("1920x1080, ms a frame   KelRender   colorkey,despill\n");
  for (const int processors : {1, all}) {
    UseProcessors(processors);
    const double ours = KeyFrames(frame, result);
    const double theirs =
        RunFfmpeg(path, processors, "colorkey=0x264ac4:0.25:0.15,despill=type=blue") -
        RunFfmpeg(path, processors, "null");
    std::printf("%2d processors %21.2f %18.2f\n", processors, ours, theirs);
    if (processors == 1) {
      single = ours;
      first = result;
    } else {
      std::printf("%.1f times as fast on %d processors; %s\n", single / ours, processors,
                  first == result ? "the same bytes" : "THE RESULTS DIFFER");
    }
  }
  std::filesystem::remove(path);
  return first == result ? 0 : 1;
}
