// The editing window on a 1920x1080 shot: the time until it stands, and from the release of a
// slider until the X server has the new picture and the window is idle again, for a slider of each
// stage in each view. The aims are 1000 ms and 50 ms. Arguments choose sliders by their
// controls. Without $DISPLAY it starts an Xvfb and measures all.

#include "editing_window.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <stdexcept>
#include <string>

#include "format_text.h"
#include "host_callbacks.h"
#include "studio_shot.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kRuns = 4;

constexpr struct {
  const char* stages;  // the commands that switch on what the slider needs
  const char* control;
  const char *one, *other;
} kSliders[] = {
    {"", "MatteDensity", "100", "110"},
    {"", "Gate2", "90", "100"},
    {"setCleanup 1; setCUShrink 2; setCUBlur 3", "CleanUp", "90", "95"},
    {"setColorConform 1", "Hue", "5", "10"},
    {"setScreenCorrect 1", "Tolerance", "5 5 10", "8 8 15"},
    {"setScreenCorrect 1; setShadow 1; setShadowBlur 3", "Modulate", "90", "100"},
    {"setRedCorrect 1", "FCStrength", "40", "50"},
    {"setCompressionCorrection 1; setCompressionType 1", "YCrCbVal", "30", "35"},
    {"setAlgorithm 2", "KernelRadius", "2", "4"},
    {"setAlgorithm 1", "ClassicMatteDensity", "100", "110"},
    {"setAlgorithm 1; setClassicShrink 2", "ClassicBlur", "2", "4"},
    {"setScreenCorrect 1; setShadow 1; setCleanup 1; setColorConform 1", "OuterShrink", "5", "7"},
};

// Keys of the display: a fits, z shows 100 percent, c the composite, m the matte, s the overlay.
constexpr struct {
  const char *name, *script;
} kViews[] = {
    {"fitted", "key 97 0; key 99 0"},
    {"100%", "key 122 0; key 99 0"},
    {"200%", "key 122 0; key 116 0; key 99 0"},
    {"matte", "key 122 0; key 109 0"},
    {"overlay", "key 122 0; key 115 0"},
    {"wiper", "key 122 0; key 99 0; setSplit 1; display 16"},
};

// In milliseconds. On a busy machine only the processor time, of all threads together, means much.
struct Times {
  double clock = 1e9, processor = 1e9;
};

template <typename Work>
Times Measure(Work work) {
  const auto start = std::chrono::steady_clock::now();
  const std::clock_t used = std::clock();
  work();
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  return {time.count(), 1000.0 * double(std::clock() - used) / CLOCKS_PER_SEC};
}

}  // namespace

int main(int argc, char** argv) {
  if (!std::getenv("DISPLAY"))
    return std::system("xvfb-run -a -s '-screen 0 1920x1080x24' /proc/$PPID/exe") != 0;

  StudioShot shot = DrawStudioShot(kWidth, kHeight);
  KelImg frame =
      kvx::MakeKelImg(shot.frame.pixels.data(), KEL_8_BIT, kWidth, kHeight, 3, 0, KEL_RGBA);
  KelImg background =
      kvx::MakeKelImg(shot.background.pixels.data(), KEL_8_BIT, kWidth, kHeight, 3, 0, KEL_RGBA);
  ImageSlotArray images{&frame, nullptr, &background};
  ControlBlock block;
  kvx::ControlTable controls(block);
  controls.ResetAll();
  controls.SetBackingColor(38, 74, 196);
  controls.SetBGMode(kvx::kOverImage);

  std::unique_ptr<kvx::EditingWindow> window;
  const auto run = [&](const std::string& script) {
    // Asking where the pointer is waits until the server has done all that was sent before.
    const auto result = window->GetWindow().Evaluate(script + "\nupdate; winfo pointerx .");
    if (result.code != 0) throw std::runtime_error(result.text);
  };
  const Times start = Measure([&] {
    window = std::make_unique<kvx::EditingWindow>(controls, images);
    run("");
  });
  std::printf("the window stands after %.0f ms (processor time %.0f)\n", start.clock,
              start.processor);

  std::printf("\nms (processor time) ");
  for (const auto& view : kViews) std::printf("%11s", view.name);
  for (const auto& slider : kSliders) {
    if (argc > 1 && std::find(argv + 1, argv + argc, std::string(slider.control)) == argv + argc)
      continue;
    std::printf("\n%-20s", slider.control);
    for (const auto& view : kViews) {
      run("foreach key {Split Algorithm Cleanup ColorConform Shadow ShadowResume ScreenCorrect "
          "RedCorrect CompressionCorrection ClassicShrink ClassicBlur} {set$key 0}");
      run(kvx::FormatText("%s; set%s %s; process; %s", slider.stages, slider.control, slider.one,
                          view.script));
      Times best;
      for (int i = 0; i < kRuns; ++i) {
        const std::string move =
            kvx::FormatText("set%s %s; appendHistory 197 moved; process; redraw", slider.control,
                            i % 2 ? slider.one : slider.other);
        const Times times = Measure([&] { run(move); });
        best = {std::min(best.clock, times.clock), std::min(best.processor, times.processor)};
      }
      std::printf("%5.0f (%3.0f)", best.clock, best.processor);
    }
  }
  std::printf("\n");
}
