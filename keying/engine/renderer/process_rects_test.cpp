/*
 * Checks how a frame is divided for keying, against rectangles worked out by hand. The fixture
 * starts from reset controls without a window or a crop, and a test changes only the settings it
 * is about before it asks for the rectangles. Nothing is keyed here: the mattes are tiny arrays
 * that only have to yield a bounding box.
 */
#include "process_rects.h"

#include <gmock/gmock.h>

#include <vector>

namespace kvx {
namespace {

using testing::ElementsAre;

struct ProcessRectsTest : testing::Test {
  ProcessRectsTest() {
    controls.ResetAll();
    controls.SetGUI(0);
    // A left or upper side of -1 lies just outside the frame; intersecting with the frame brings
    // it back to 0.
    Crop(-1, -1, 720, 486);
  }

  void Crop(int left, int top, int right, int bottom) {
    controls.SetCropLeft(left);
    controls.SetCropTop(top);
    controls.SetCropRight(right);
    controls.SetCropBottom(bottom);
  }

  ControlBlock block;
  ControlTable controls{block};
  const ImgRect frame{0, 0, 720, 486};
};

TEST_F(ProcessRectsTest, WithoutACropTheWholeFrameIsKeyed) {
  const ProcessRects rects = ComputeProcessRects(controls, 720, 486, nullptr, nullptr);
  EXPECT_EQ(rects.process, frame);
  EXPECT_EQ(rects.view, frame);
  for (const ImgRect& rect : rects.noProcess) EXPECT_FALSE(rect.IsValid());
}

TEST_F(ProcessRectsTest, ACropLeavesFourRectangles) {
  Crop(100, 50, 600, 400);
  EXPECT_THAT(ComputeProcessRects(controls, 720, 486, nullptr, nullptr).noProcess,
              ElementsAre(ImgRect{0, 0, 720, 50}, ImgRect{0, 50, 100, 400},
                          ImgRect{600, 50, 720, 400}, ImgRect{0, 400, 720, 486}));
  // The left side now lies beyond the right one, so nothing is keyed and the last strip has to
  // cover the frame.
  Crop(900, 50, 600, 400);
  const ProcessRects none = ComputeProcessRects(controls, 720, 486, nullptr, nullptr);
  EXPECT_FALSE(none.process.IsValid());
  EXPECT_EQ(none.noProcess[3], frame);
}

TEST_F(ProcessRectsTest, AGarbageMatteCutsTheFrameDown) {
  std::vector<uint8_t> matte(8 * 6);
  const KelImg garbage = MakeKelImg(matte.data(), KEL_8_BIT, 8, 6, 1, 0, 0);
  EXPECT_EQ(ComputeProcessRects(controls, 8, 6, &garbage, nullptr).process, (ImgRect{0, 0, 2, 2}));
  // The box keeps a margin of one pixel: (4, 1) gives columns 3 to 6 and rows 0 to 3, ends
  // excluded.
  matte[1 * 8 + 4] = 9;
  EXPECT_EQ(ComputeProcessRects(controls, 8, 6, &garbage, nullptr).process, (ImgRect{3, 0, 6, 3}));
  std::vector<uint8_t> held(8 * 6);
  held[4 * 8 + 1] = 9;
  const KelImg holdout = MakeKelImg(held.data(), KEL_8_BIT, 8, 6, 1, 0, 0);
  // The held-out pixel (1, 4) has the box {0, 3, 3, 6}; joined with {3, 0, 6, 3} it makes {0, 0,
  // 6, 6}.
  EXPECT_EQ(ComputeProcessRects(controls, 8, 6, &garbage, &holdout).process, (ImgRect{0, 0, 6, 6}));
  EXPECT_EQ(ComputeProcessRects(controls, 8, 6, nullptr, &holdout).process, (ImgRect{0, 0, 8, 6}));
  controls.SetInvertDisplay(1);
  EXPECT_EQ(ComputeProcessRects(controls, 8, 6, &garbage, nullptr).process, (ImgRect{3, 3, 6, 6}));
}

TEST_F(ProcessRectsTest, TheWindowShowsADetail) {
  controls.SetGUI(1);
  controls.SetDetailRectX(200);
  controls.SetDetailRectY(100);
  const ProcessRects rects = ComputeProcessRects(controls, 720, 486, nullptr, nullptr);
  EXPECT_EQ(rects.process, frame);
  EXPECT_EQ(rects.view, (ImgRect{200, 100, 720, 486}));
  EXPECT_EQ(rects.offscreen[0], (ImgRect{0, 0, 720, 100}));
  EXPECT_EQ(rects.offscreen[1], (ImgRect{0, 100, 200, 486}));
  EXPECT_FALSE(rects.offscreen[2].IsValid());
  // A split window ignores the detail, so the view is the whole keyed rectangle again.
  controls.SetSplit(1);
  EXPECT_EQ(ComputeProcessRects(controls, 720, 486, nullptr, nullptr).view, frame);
}

}  // namespace
}  // namespace kvx
