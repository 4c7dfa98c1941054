// One image as high as the budget allows is painted again and again, each time moved down by one
// row less than its height: a client that resamples has the row below every band.

#include "band_renderer.h"

#include <cstring>

#include "edge_bleeding.h"
#include "outline_tracer.h"
#include "raster_port.h"

namespace olm {
namespace {

class BandRenderer {
 public:
  explicit BandRenderer(const BandRequest& request)
      : request_(request),
        space_(request.space->WithAlpha(true)),
        box_(request.paint->GetReach(request.area)),
        scale_(static_cast<float>(request.resolution / 72.0)),
        traces_(request.mode < OLMBandsWithoutOutlines) {}

  int32_t Render();

 private:
  BandStatus PlanBands();
  void OpenPort();
  void ClearBand();
  void RenderBand(int firstRow);
  void StripAlpha();

  const BandRequest& request_;
  Ref<ColorSpace> space_;
  RectF box_;
  float scale_;
  bool traces_;

  int height_ = 0;  // of the whole image, in pixels
  Band band_{};
  Ref<ImageObj> image_;
  Ref<RasterPort> port_;
  OutlineTracer tracer_;
};

BandStatus BandRenderer::PlanBands() {
  constexpr double kLargestSide = 32767;
  const double width = std::trunc((double{box_.right} - box_.left) * scale_ + 0.9999);
  const double height = std::trunc((double{box_.bottom} - box_.top) * scale_ + 0.9999);
  if (!(width >= 1 && width <= kLargestSide && height >= 1 && height <= kLargestSide))
    return kNothingToRender;
  band_.width = static_cast<int>(width);
  band_.pixelBytes = static_cast<size_t>(space_->NumComponents());
  height_ = static_cast<int>(height);

  // The mask for tracing has a border of one pixel all round.
  const int64_t maskRow = traces_ ? band_.width + 2 : 0;
  const int64_t rowNeed = band_.width * static_cast<int64_t>(band_.pixelBytes) + maskRow;
  band_.rows =
      static_cast<int>(std::min<int64_t>((request_.budget - 2 * maskRow) / rowNeed, height_));
  return band_.rows == height_ || band_.rows > 1 ? kBandsDone : kBudgetTooSmall;
}

void BandRenderer::OpenPort() {
  // Devices reach no farther than this from the origin, so large bands lie around it.
  constexpr int kFarthest = 16383;
  const int left = std::min(kFarthest - band_.width, 0), top = std::min(kFarthest - band_.rows, 0);
  const ImageLayout layout{.bounds = {left, top, left + band_.width, top + band_.rows},
                           .bitsPerPixel = static_cast<int>(8 * band_.pixelBytes),
                           .rowBytes = static_cast<uint32_t>(band_.width * band_.pixelBytes)};
  image_ = New<ImageObj>(space_, layout);
  band_.pixels = reinterpret_cast<uint8_t*>(image_->Pixels());
  port_ = New<RasterPort>(image_);
}

// Makes every pixel transparent. The colour is white, for clients that take no alpha.
void BandRenderer::ClearBand() {
  const ColorFamily family = space_->GetFamily();
  const bool isLab = family == ColorFamily::Lab,
             isLight = family == ColorFamily::Gray || family == ColorFamily::RGB;
  constexpr uint8_t kNeutral = 128;  // of the two components of Lab that make the hue
  image_->InitBuffer(isLight ? 255 : isLab ? kNeutral : 0);
  if (!isLight && !isLab) return;
  for (size_t i = 0; i < band_.Count(); ++i) {
    band_.Pixel(i)[0] = 0;
    if (isLab) band_.Pixel(i)[1] = 255;
  }
}

void BandRenderer::RenderBand(int firstRow) {
  ClearBand();

  const Rect32& bounds = image_->Bounds();
  port_->SetMatrix({scale_, 0, 0, scale_, static_cast<float>(bounds.left) - box_.left * scale_,
                    static_cast<float>(bounds.top - firstRow) - box_.top * scale_});
  port_->ShadingFill(request_.paint);
}

void BandRenderer::StripAlpha() {
  const size_t colorBytes = band_.pixelBytes - 1;
  uint8_t* to = band_.pixels;
  for (size_t i = 0; i < band_.Count(); ++i)
    for (size_t c = 0; c < colorBytes; ++c) *to++ = band_.Pixel(i)[1 + c];
}

int32_t BandRenderer::Render() {
  constexpr double kNegligibleRows = 0.2;
  if (const BandStatus status = PlanBands()) return status;
  OpenPort();
  if (request_.begin) request_.begin(request_.client);

  const double allRows = (double{box_.bottom} - box_.top) * scale_;
  for (int firstRow = 0; allRows - firstRow > kNegligibleRows; firstRow += band_.rows - 1) {
    const bool isLast = allRows - firstRow - band_.rows <= kNegligibleRows;
    const double top = box_.top + firstRow / double{scale_};
    const double height = (isLast ? allRows - firstRow : band_.rows) / scale_;
    band_.rows = std::min(band_.rows, height_ - firstRow);
    RenderBand(firstRow);
    const OLMOutline* outlines =
        traces_ ? tracer_.TraceOutlines(band_, box_.left, top, scale_) : nullptr;
    BleedEdges(band_);
    if (!request_.space->HasAlpha()) StripAlpha();
    if (request_.band) {
      const int32_t status =
          request_.band(box_.left, top, band_.width / double{scale_}, height, band_.width,
                        band_.rows, band_.pixels, static_cast<int32_t>(space_->GetFamily()),
                        outlines, request_.mode, request_.client);
      if (status != 0) return status;
    }
    if (isLast) break;
  }
  if (request_.end) request_.end(request_.client);
  return kBandsDone;
}

}  // namespace

int32_t RenderImageBands(const BandRequest& request) { return BandRenderer(request).Render(); }

}  // namespace olm
