/*
 * Checks the texts against the factory settings, which the fixture restores before each test. A
 * Recorder stands in for the window and keeps the scripts, while the dump goes to a real file and
 * is read back. The expected strings include order and spacing, so changes to kSaved, kWidgets or
 * a factory setting can show up here.
 */
#include "control_text.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <sstream>
#include <vector>

namespace kvx {
namespace {

struct Recorder : ScriptHost {
  Result Evaluate(const std::string& script) override {
    scripts.push_back(script);
    return {};
  }
  std::vector<std::string> scripts;
};

class ControlTextTest : public testing::Test {
 protected:
  ControlTextTest() { controls.ResetAll(); }

  // Stands before controls, which refers to it and is therefore constructed after it.
  ControlBlock block;
  ControlTable controls{block};
};

TEST_F(ControlTextTest, SettingsAreCommandsInAFixedOrder) {
  const std::string text = WriteSettings(controls);
  EXPECT_THAT(text,
              testing::StartsWith("setPixMax 255\nsetOutBuff 15\nsetMonoRotoGloss 100 100 100\n"));
  EXPECT_THAT(text, testing::EndsWith("setInvertMattes 0\nsetNoOutputMatte 0\n"));
  EXPECT_THAT(text, testing::HasSubstr("\nsetTolerance 5 5 10\n"));
  EXPECT_THAT(text, testing::HasSubstr("\nsetInnerBlackGloss 5\n"));
  // Each of the three values is written, also those that are 0.
  EXPECT_THAT(text, testing::HasSubstr("\nsetCorrection 50 0 0\n"));
}

TEST_F(ControlTextTest, SlidersAreToldTheCommandValues) {
  Recorder window;
  const kvxMessenger messenger(&window);
  SyncSliders(controls, messenger);
  // The custom widgets take scripts[0], so scripts[n] belongs to kWidgets[n - 1].
  ASSERT_GT(window.scripts.size(), 22u);
  EXPECT_EQ(window.scripts[0], "sync_custom_widgets");
  EXPECT_EQ(window.scripts[1], "sync_slider_MonoOuterShrink  2\n");
  EXPECT_EQ(window.scripts[5], "sync_slider_Tolerance  5 5 10 \n");
  EXPECT_EQ(window.scripts[9],
            ".frapmc itemconfigure seltxtIslands -text [radio_string {4 Off 6 Coarse 7 Medium 8 "
            "Fine }  6]");
  EXPECT_EQ(window.scripts[22], "sync_slider_InnerBlackGloss  5\n");
  EXPECT_EQ(window.scripts.back(), "sync_slider_ShadowTint  0 0 0 \n");
}

TEST_F(ControlTextTest, TheDumpNamesEveryEntry) {
  // The process id keeps simultaneous test runs out of each other's file.
  const std::string path = testing::TempDir() + "control_text_test.dump" + std::to_string(getpid());
  ASSERT_TRUE(DumpToFile(controls, path.c_str()));
  std::ifstream file(path);
  std::vector<std::string> lines;
  for (std::string line; std::getline(file, line);) lines.push_back(line);
  ASSERT_EQ(lines.size(), size_t{KEL_CONTROLS});
  EXPECT_EQ(lines[0], "0\tAlgorithm");
  EXPECT_EQ(lines[4], "200\tFilm Brights ");
  EXPECT_EQ(lines[41], "0\t");
  std::remove(path.c_str());

  EXPECT_FALSE(DumpToFile(controls, "/no/such/folder/dump"));
  // This device can be opened but takes no data, so a failed write must be reported too, not just
  // a failed opening.
  EXPECT_FALSE(DumpToFile(controls, "/dev/full"));
}

}  // namespace
}  // namespace kvx
