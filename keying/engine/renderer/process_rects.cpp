/*
 * Works out which part of a frame is keyed and which strips around it are not. The frame is cut by
 * the crop, then by the box around the mattes, and the result is divided once more when the window
 * shows a detail. Both divisions use the same four-strip layout.
 */
#include "process_rects.h"

#include "log.h"

namespace kvx {
namespace {

void LogRect(const char* name, const ImgRect& rect) {
  LogPrintf("%s rect =  (%d, %d) -> (%d, %d)", name, rect.x0, rect.y0, rect.x1, rect.y1);
}

// The upper and lower strips take the whole width and the side ones only the inner height, so that
// no pixel lies in two strips. An inner rectangle that is empty at the upper left corner leaves
// all of outer to the last strip.
std::array<ImgRect, 4> Around(const ImgRect& inner, const ImgRect& outer) {
  return {{{outer.x0, outer.y0, outer.x1, inner.y0},
           {outer.x0, inner.y0, inner.x0, inner.y1},
           {inner.x1, inner.y0, outer.x1, inner.y1},
           {outer.x0, inner.y1, outer.x1, outer.y1}}};
}

}  // namespace

ProcessRects ComputeProcessRects(const ControlTable& controls, int width, int height,
                                 const KelImg* garbage, const KelImg* holdout) {
  const ImgRect frame{0, 0, width, height};
  const ImgRect crop{controls.GetCropLeft(), controls.GetCropTop(), controls.GetCropRight(),
                     controls.GetCropBottom()};
  LogRect("crop", crop);

  ProcessRects rects;
  rects.process = kvxImgUtils::Intersect(frame, crop);
  if (garbage) {
    ImgRect box = kvxImgUtils::BoundingBox(*garbage);
    if (holdout) box = kvxImgUtils::Union(box, kvxImgUtils::BoundingBox(*holdout));
    // With a height of 6, rows 0 to 3 become 3 to 6.
    if (controls.GetInvertDisplay()) box = {box.x0, height - box.y1, box.x1, height - box.y0};
    LogRect("garbage", box);
    rects.process = kvxImgUtils::Intersect(rects.process, box);
  }
  // Nothing is left to key: the whole frame lies below an empty rectangle.
  if (!rects.process.IsValid()) rects.process = {};
  rects.noProcess = Around(rects.process, frame);

  rects.view = rects.process;
  if (controls.GetGUI() && controls.GetDynaProxy() && !controls.GetSplit()) {
    const int64_t x = controls.GetDetailRectX(), y = controls.GetDetailRectY();
    // Added as 64-bit numbers, since a position and a size near INT_MAX would overflow an int.
    const auto saturate = [](int64_t at) { return ToInt(static_cast<double>(at)); };
    const ImgRect detail{static_cast<int>(x), static_cast<int>(y),
                         saturate(x + controls.GetDetailRectW()),
                         saturate(y + controls.GetDetailRectH())};
    LogRect("unclipped ROI", detail);
    rects.view = kvxImgUtils::Intersect(rects.process, detail);
    // Pinned to this corner, an empty view makes the last offscreen strip the whole keyed
    // rectangle.
    if (!rects.view.IsValid())
      rects.view = {rects.process.x0, rects.process.y0, rects.process.x0, rects.process.y0};
    LogRect("clipped ROI", rects.view);
    rects.offscreen = Around(rects.view, rects.process);
  }
  return rects;
}

}  // namespace kvx
