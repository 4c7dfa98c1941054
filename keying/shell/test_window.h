// For tests: an editing window with the real script on an X server of its own, over a small shot.
#pragma once

#include <gmock/gmock.h>

#include <cstdlib>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <string>

#include "editing_window.h"
#include "format_text.h"
#include "host_callbacks.h"
#include "log.h"
#include "picture.h"
#include "test_display.h"
#include "test_machine.h"

namespace kvx {

// A blue backing, and from 100, 80 to 300, 220 an opaque subject whose green and blue count its
// columns and rows. `red` tells shots apart.
inline Picture<uint8_t> TestShot(uint8_t red = 230, int width = 400, int height = 302) {
  Picture<uint8_t> shot(width, height, 3);
  shot.Fill({30, 60, 200});
  for (int y = 80; y < 220; ++y)
    for (int x = 100; x < 300; ++x) shot.SetPixel(x, y, {red, uint8_t(x - 100), uint8_t(y - 80)});
  return shot;
}

class WindowTest : public testing::Test {
 protected:
  void SetUp() override {
    // Tk keeps its connection until the process ends.
    static const platform::TestDisplay display;
    ASSERT_TRUE(display) << "Xvfb is missing";
    setenv("DISPLAY", display.Name().c_str(), 1);
    setenv("KVX_LOG_FILE", (machine.Folder() / "log").c_str(), 1);
    controls.ResetAll();
    controls.SetLogging(1);
    images[kForeground] = &shot.image;
    images[kOutput] = &output.image;
  }

  void TearDown() override {
    window.reset();
    hostCallbacks = {};
    loggingEnabled = false;
    std::istringstream log(machine.Read(machine.Folder() / "log"));
    for (std::string line; std::getline(log, line);) {
      EXPECT_THAT(line, testing::Not(testing::ContainsRegex("bad message|bgerror|returned error")));
    }
  }

  bool HasScriptFault() const {
    return machine.Read(machine.Folder() / "log").find("script parsing returned error") !=
           std::string::npos;
  }

  // Fails at once where the window's script has an error, as it may never be ready then.
  void Create() {
    loggingEnabled = true;
    window = std::make_unique<EditingWindow>(controls, images);
    if (HasScriptFault()) throw std::runtime_error("the window's script has an error");
  }

  // The picture lies at 100 percent, with its first pixel at `pan`.
  void Open() {
    Create();
    Do(".cdisplay delete aboutbox; key 122 0");
    pan = {(std::stoi(Do(".cdisplay cget -width")) - images[kForeground]->width) / 2,
           (std::stoi(Do(".cdisplay cget -height")) - images[kForeground]->height) / 2};
  }
  // The same with the backing sampled, and the composite on display.
  void OpenKeyed() {
    Open();
    Click(kSampleBacking, {20, 20});
  }

  std::string Do(const std::string& script) {
    const ScriptHost::Result result = window->GetWindow().Evaluate(script);
    EXPECT_EQ(result.code, 0) << script << ": " << result.text;
    return result.text;
  }
  void Keys(const std::string& keys) {
    for (const char key : keys) Do(FormatText("key %d 0", key));
  }

  // Mouse, Drag, Click and Shown take positions relative to `pan`.
  void Mouse(const char* event, Point at) {
    Do(FormatText("event generate .cdisplay <%s> -x %d -y %d", event, pan.x + at.x, pan.y + at.y));
  }
  void Drag(Point from, Point to) {
    Mouse("Motion", from);
    Mouse("ButtonPress-1", from);
    if (to != from) Mouse("B1-Motion", to);
    Mouse("B1-ButtonRelease-1", to);
  }
  void Click(Tool tool, Point at) {
    controls.SetMouseTool(tool);
    Drag(at, at);
  }
  // "red green blue" on the display; "" where it shows no picture.
  std::string Shown(Point at) {
    const std::string place = FormatText("%d %d", pan.x + at.x, pan.y + at.y);
    return Do(".idisplay transparency get " + place) == "1" ? "" : Do(".idisplay get " + place);
  }

  std::string LastHistoryLine() { return Do(".list get end"); }

  platform::TestMachine machine;
  Picture<uint8_t> shot = TestShot();
  Picture<uint8_t> output{shot.image.width, shot.image.height, 4};
  ControlBlock block;
  ControlTable controls{block};
  ImageSlotArray images{};
  Point pan;
  std::unique_ptr<EditingWindow> window;
};

}  // namespace kvx
