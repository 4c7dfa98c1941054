/*
 * Records a rectangle and an image into a display list, plays it on a port over a local array and
 * compares the pixels, then provokes failures to see them reported. The binder comes up before the
 * graphics manager and the client glue, and everything is taken down in reverse.
 */
#include "olm_draw_procs.h"

#include <gmock/gmock.h>

#include <string>
#include <vector>

namespace olm {
namespace {

// Global because the reporting lambda becomes a plain function pointer and can't capture.
std::vector<std::string> reports;

TEST(DrawProcs, RecordAndPlayOnTheCallersPixels) {
  ZEVGetProcAddress* find =
      ZEVInitialize(nullptr, nullptr, [](const char* text) { reports.push_back(text); });
  ASSERT_TRUE(OLMInitialize(find));
  reports.clear();  // the report that there is no colour engine
  ASSERT_TRUE(zev::ZEVClientInitialize(find));
  const DrawProcs& draw = OLMDrawProcs;

  COLMColorSpace* gray = draw.NewBaseColorSpace(OLMFamilyGray, nullptr, false);
  EXPECT_EQ(draw.GetFamily(gray), OLMFamilyGray);
  COLMPort* list = draw.NewDisplayListPort();
  const float light = 0.8f;
  draw.SetConstantColor(list, gray, &light);
  draw.MoveTo(list, 0, 0), draw.LineTo(list, 2, 0), draw.LineTo(list, 2, 1),
      draw.LineTo(list, 0, 1);
  draw.Fill(list);
  uint8_t indices[] = {1, 0}, palette[] = {10, 20};
  const DCImageRecord image = {{2, 0, 4, 1}, indices, 2, OLMFamilyGray, 8, nullptr, 2, palette};
  draw.Image(list, &image, nullptr, 0);

  uint8_t pixels[6] = {};
  const OLMDeviceRect bounds = {0, 0, 6, 1};
  COLMPort* port = draw.NewImagePort(&bounds, 6, pixels, gray, 8, 0);
  const OLMMatrix moved = {1, 0, 0, 1, 1, 0};
  draw.SetMatrix(port, &moved);
  draw.PlayDisplayList(list, port, nullptr);
  // Moved right by one, the rectangle covers pixels 1 and 2 with 0.8 * 255 = 204. The image covers
  // 3 and 4, where the indices 1, 0 select 20, 10.
  EXPECT_THAT(pixels, testing::ElementsAre(0, 204, 204, 20, 10, 0));
  EXPECT_THAT(reports, testing::IsEmpty());

  EXPECT_EQ(draw.GetFamily(nullptr), OLMNoType);
  // 7 bits per pixel are refused.
  EXPECT_FALSE(draw.NewImagePort(&bounds, 6, pixels, gray, 7, 0));
  EXPECT_THAT(reports, testing::Contains("invalid container"));

  draw.DisposePort(port), draw.DisposePort(list), draw.DisposeColorSpace(gray);
  zev::ZEVClientTerminate();
  OLMTerminate();
  ZEVTerminate();
}

}  // namespace
}  // namespace olm
