// The pipeline has a single coverage for each pixel. This paint therefore hands it finished colours, in which the
// colour of the page and that of the text are mixed separately for each component.

#include "striped_text.h"

#include <algorithm>

#include "raster_device.h"
#include "raster_pipeline.h"

namespace olm {
namespace {

// Prepare has to run before PaintRow, which relies on the text colour, the device and the gamma
// table stored there.
class StripedText : public RasterPaintServer {
 public:
  StripedText(Ref<ImageObj> maps, IRasterPaint color)
      : RasterPaintServer(nullptr),
        maps_(std::move(maps)),
        rows_(maps_->Rows()),
        color_(std::move(color)) {}

  const Ref<ColorSpace>& GetColorSpace() const override { return maps_->GetColorSpace(); }

  void Prepare(Rect16& device, const FloatMatrix&, const FloatMatrix&, PaintContext& context,
               bool) override {
    IntersectRect(device, rows_.bounds, device);
    // Preparing the colour fills `context.solid`, which the next line copies, so the order
    // matters.
    color_.Server()->Prepare(device, {}, {}, context, false);
    std::copy_n(context.solid->components, kStripes, text_);
    context.usesAlpha = context.usesTransparency = true;
    device_ = context.device;
    gamma_ = context.gamma;
  }

  void PaintRow(const RowRequest& request, RowResult& result) override {
    const PixelRows& page = device_->Pipeline().Rows();
    const uint8_t* map = rows_.Pixel(request.x, request.y);
    uint8_t* to = request.color;
    PixelPlanes below;
    for (int first = 0; first < request.width; first += PixelPlanes::kWidth) {
      const int count = std::min(request.width - first, PixelPlanes::kWidth);
      // The page is decoded in pieces of at most `kWidth` pixels, while `map` and `to` run on
      // across the pieces.
      device_->Pipeline().Codec().Read(page.Row(request.y), request.x + first - page.bounds.left,
                                       count, below);
      // Map and result both have four bytes for a pixel: alpha, then the three colours.
      for (int i = 0; i < count; ++i, map += kStripes + 1) {
        *to++ = map[0];
        for (int c = 0; c < kStripes; ++c) *to++ = Mix(below.component[c][i], text_[c], map[1 + c]);
      }
    }
    result.SetPixels(request.color, kLayout);
    result.format = RowFormat::DevicePixels;
  }

 private:
  static constexpr int kStripes = 3;
  static constexpr PixelLayout kLayout = {
      .bytes = kStripes + 1, .component = {1, 2, 3}, .alpha = 0};

  // `left`: how much of the page remains.
  uint8_t Mix(uint8_t page, uint8_t text, int left) const {
    const auto mix = [&](int below, int above) {
      // At 255 the page stays as it is, at 0 the text replaces it. Adding 127 rounds to the
      // nearest: page 200, text 50 and `left` 100 give 27750, and 27877 / 255 is 109.
      return (below * left + above * (255 - left) + 127) / 255;
    };
    if (!gamma_) return static_cast<uint8_t>(mix(page, text));
    // With a gamma table the mixing is done on its forward values, and the result is mapped back
    // to a byte.
    return gamma_->Inverse(
        static_cast<uint16_t>(mix(gamma_->forward[page], gamma_->forward[text])));
  }

  // Declared ahead of `rows_`, whose initializer reads it.
  Ref<ImageObj> maps_;
  PixelRows rows_;
  IRasterPaint color_;
  uint8_t text_[kStripes] = {};
  RasDev* device_ = nullptr;
  const GammaTable* gamma_ = nullptr;
};

}  // namespace

IRasterPaint NewStripedText(Ref<ImageObj> maps, IRasterPaint color) {
  return IRasterPaint(Ref<RasterPaintServer>(New<StripedText>(std::move(maps), std::move(color))));
}

}  // namespace olm
