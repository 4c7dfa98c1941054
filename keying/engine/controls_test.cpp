/*
 * Checks how ControlTable stores, reads back and resets values, both in the block itself and
 * through the accessors of single controls. Each test starts from the factory settings at a PixMax
 * of 255 and goes on step by step, so later expectations rest on the sets before them. Entry
 * numbers and factory values come from control_list.def and change with it.
 */
#include "controls.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <set>
#include <string>

#include "buffers.h"

namespace kvx {
namespace {

using testing::ElementsAre;

class ControlsTest : public testing::Test {
 protected:
  ControlsTest() {
    // No factory setting has this value, so an entry that ResetAll misses would still show it.
    std::ranges::fill(block, -77);
    controls.ResetAll();
  }

  ControlBlock block;
  ControlTable controls{block};
};

TEST_F(ControlsTest, FactorySettingsFillTheWholeBlock) {
  EXPECT_EQ(block[179], 255);
  EXPECT_EQ(block[189], kNoStage);
  EXPECT_EQ(block[243], 150);
  EXPECT_EQ(block[18], 1234);
  EXPECT_EQ(block[41], 0);
  EXPECT_EQ(block[5], -5);
  EXPECT_THAT(controls.GetBackingColor(), ElementsAre(-1, -1, -1));
  EXPECT_THAT(controls.GetTolerance(), ElementsAre(5, 5, 10));
  EXPECT_THAT(controls.GetSolidBGColorRaw(), ElementsAre(128, 128, 128));
  EXPECT_EQ(std::ranges::count(block, -77), 0);
}

TEST_F(ControlsTest, EntriesKnowTheirLabelAndStage) {
  EXPECT_STREQ(ControlTable::GetLabel(4), "Film Brights ");
  EXPECT_EQ(ControlTable::GetStageCode(4), kSubjectRegion);
  for (int entry : {11, 12, 13}) {
    EXPECT_STREQ(ControlTable::GetLabel(entry), "Film Correnction ");
    EXPECT_EQ(ControlTable::GetStageCode(entry), kCorrectedForeground);
  }
  EXPECT_STREQ(ControlTable::GetLabel(41), "");
  EXPECT_EQ(ControlTable::GetStageCode(41), kNoStage);

  // The whole set is compared, so an entry that newly gets kAllStages must be added to the list
  // below.
  std::set<int> everything;
  for (int entry = 0; entry < KEL_CONTROLS; ++entry) {
    if (ControlTable::GetStageCode(entry) == kAllStages) everything.insert(entry);
  }
  EXPECT_THAT(everything, ElementsAre(1, 21, 91, 92, 122, 165, 191, 192));
}

TEST_F(ControlsTest, DirtyHoldsTheStageOfTheLastTrackedSet) {
  // 200 is the factory setting, so this set is tracked but changes nothing.
  controls.SetInnerMatteDensity(200);
  EXPECT_EQ(controls.GetDirty(), kNoStage);
  controls.SetInnerMatteDensity(150);
  EXPECT_EQ(controls.GetDirty(), kSubjectRegion);
  controls.SetAlgorithm(1);
  controls.SetToleranceRaw(1, 2, 3);
  controls.ResetHue();
  EXPECT_EQ(controls.GetDirty(), kSubjectRegion)
      << "plain setters, raw setters and resets leave it alone";
  // The control already holds 2, yet the set still replaces the stage in Dirty.
  controls.SetOuterShrink(2);
  EXPECT_EQ(controls.GetDirty(), kNoStage) << "nothing changed";
  controls.SetMonoRotoGloss(100, 100, 99);
  EXPECT_EQ(controls.GetDirty(), kClearRegion);
}

TEST_F(ControlsTest, NegatedControlsAreStoredWithTheOtherSign) {
  controls.SetInnerBlackGloss(5);
  EXPECT_EQ(controls.GetDirty(), kNoStage);
  controls.SetInnerBlackGloss(7);
  EXPECT_EQ(controls.GetInnerBlackGlossRaw(), -7);
  EXPECT_EQ(controls.GetInnerBlackGloss(), 7);
  // The negation stops at INT32_MAX, so the value read back is one off.
  controls.SetInnerBlackGloss(INT32_MIN);
  EXPECT_EQ(controls.GetInnerBlackGloss(), -INT32_MAX);
}

TEST_F(ControlsTest, ScaledControlsFollowTheFullScaleOfThePictures) {
  controls.SetPixMax(65535);
  // The scale is now 257, and 5 / 257 is 0 in whole numbers.
  EXPECT_THAT(controls.GetTolerance(), ElementsAre(0, 0, 0)) << "stored values stay";
  controls.SetTolerance(5, 5, 10);
  EXPECT_THAT(controls.GetToleranceRaw(), ElementsAre(1285, 1285, 2570));
  controls.SetToleranceRaw(1290, 1290, 2570);
  EXPECT_THAT(controls.GetTolerance(), ElementsAre(5, 5, 10));
  // Times 257, the first two don't fit into 32 bits and end at the limits.
  controls.SetTolerance(INT32_MAX, INT32_MIN, 0);
  EXPECT_THAT(controls.GetToleranceRaw(), ElementsAre(INT32_MAX, INT32_MIN, 0));
  controls.ResetSolidBGColor();
  EXPECT_THAT(controls.GetSolidBGColorRaw(), ElementsAre(32896, 32896, 32896));

  // 1 / 255 is 0, which GetScale raises to 1, so values go through unscaled.
  controls.SetPixMax(1);
  controls.SetTolerance(5, 6, 7);
  EXPECT_THAT(controls.GetTolerance(), ElementsAre(5, 6, 7));
}

TEST_F(ControlsTest, WhatNobodyHasSetFollowsTheBacking) {
  const auto gates = [&] {
    return std::array{controls.GetGate2(), controls.GetClassicGate1(), controls.GetClassicGate2(),
                      controls.GetYCrCbVal()};
  };
  controls.SetColorIndex(kGreenBacking);
  controls.FollowBacking(kBlueBacking);
  EXPECT_THAT(gates(), ElementsAre(50, 50, 0, 50));
  // 70 isn't the green setting of 50, so the next change of backing leaves it alone while the
  // other three follow.
  controls.SetGate2(70);
  controls.SetColorIndex(kRedBacking);
  controls.FollowBacking(kGreenBacking);
  EXPECT_THAT(gates(), ElementsAre(70, -300, 300, 30));

  controls.SetColorIndex(kGreenBacking);
  controls.SetPixMax(65535);
  // The resets read the colour index and PixMax themselves: Gate2 gets its green 50 unscaled,
  // Reflected gets 128 * 257, and the unset colour stays -1.
  controls.ResetGate2();
  controls.ResetReflected();
  controls.ResetBackingColor();
  EXPECT_EQ(controls.GetGate2(), 50);
  EXPECT_THAT(controls.GetReflected(), testing::Each(32896));
  EXPECT_THAT(controls.GetBackingColor(), testing::Each(-1));
}

TEST_F(ControlsTest, RealNumbersAreCutTowardZero) {
  // Numbers beyond the range of int32_t end at its limits, and 0.0 / 0.0, which isn't a number,
  // gives 0.
  const std::pair<double, int32_t> cases[] = {
      {2.9, 2}, {-2.9, -2}, {1e300, INT32_MAX}, {-1e300, INT32_MIN}, {0.0 / 0.0, 0}};
  for (const auto& [real, whole] : cases) {
    controls.SetInnerMatteDensityFromDouble(real);
    EXPECT_EQ(controls.GetInnerMatteDensity(), whole) << real;
  }
}

}  // namespace
}  // namespace kvx
