// The raster server of a shading: chooses the colour space of its rows, converts the background,
// clips to the bounding box, and asks a subclass for the pixels.
#pragma once

#include <optional>

#include "raster_paint.h"
#include "run_buffer.h"
#include "shading_paint_server.h"

namespace olm {

// A pixel has the colour of a point this far from its corner, in pixels: where colours meet on a line or a
// circle through corners, even a line at 45 degrees, rounding can't choose between them.
constexpr double kInsideX = 1.0 / 256, kInsideY = 0.6 * kInsideX;

// A row as a subclass paints it. It may move `x` right and lessen `count`, with the pointers.
struct ShadedRow {
  int x, y, count;
  uint8_t* pixels;        // ShadingPixels
  uint8_t* coverage;      // 0 or 255 for each; read only if the row has holes
  bool hasHoles = false;  // never with a background
};

class RasterShadingPaintServer : public RasterPaintServer {
 public:
  explicit RasterShadingPaintServer(ShadingPaintServer& shading)
      : RasterPaintServer(Ref<PaintServer>(&shading)), shading_(shading) {}

  const Ref<ColorSpace>& GetColorSpace() const override;
  void Prepare(Rect16& device, const FloatMatrix& paintMatrix, const FloatMatrix& current,
               PaintContext& context, bool asAlpha) final;
  void PaintRow(const RowRequest& request, RowResult& result) final;

 protected:
  // The colour space of the rows: the device's, with the shading's alpha; the shading's own for a
  // soft mask.
  virtual Ref<ColorSpace> ChooseOutputSpace(const PaintContext& context, bool asAlpha) const;
  // Brings colours into the output space. Called only when that or the port's plates may have
  // changed since the last fill.
  virtual void SetUpColors(const PaintContext& context, ChannelMask& channels) = 0;
  // The matrices lead from the shading's space and back to it.
  virtual void SetUpPainting(const Rect16& area, const FloatMatrix& toDevice,
                             const FloatMatrix& fromDevice) = 0;
  virtual void PaintPixels(ShadedRow& row) = 0;

  void ForgetColors() { colorsFor_.reset(); }  // the next fill sets them up in any case
  // Samples the shading's functions for SetUpColors.
  void BuildColorRamp(float t0, float t1, const RampEnds& ends, const PaintContext& context,
                      ChannelMask& channels);
  void SetRamp(ColorRamp ramp);
  // Paints a row by the indexes of its ramp entries, of which Ramp().Entries() is outside the
  // shading.
  void PaintFromRamp(std::span<const int32_t> indexes, bool mayBeOutside, ShadedRow& row) const;
  // Fills a row with the background, or with holes, before some of its pixels are painted.
  void Clear(ShadedRow& row) const;
  // Repeats a pixel over the row.
  void Spread(const uint8_t* pixel, const ShadedRow& row) const;
  // For PaintDirect, when all rows equal `row`, which has no holes.
  bool RepeatRow(const ShadedRow& row, const DirectTarget& target) const;
  // Whether rows need more than their colours: soft masks, and shadings within a bounding box.
  bool ClipsItself() const { return asAlpha_ || bbox_; }
  PixelFormat OutputFormat() const;
  bool HasBackground() const { return !background_.empty(); }

  const ShadingPixel& Pixel() const { return pixel_; }
  const PixelLayout& Layout() const { return layout_; }
  const ColorRamp& Ramp() const { return *ramp_; }

 private:
  struct ColorKey {
    Ref<ColorSpace> deviceSpace;
    uint64_t generation;
    bool asAlpha;

    bool operator==(const ColorKey&) const = default;
  };

  void PrepareColors(const PaintContext& context, bool asAlpha);
  void ConvertBackground(const PaintContext& context);
  bool ClipRow(ShadedRow& row);

  ShadingPaintServer& shading_;
  std::optional<ColorKey> colorsFor_;
  bool asAlpha_ = false;
  Ref<ColorSpace> outputSpace_;
  ShadingPixel pixel_;
  PixelLayout layout_;  // of the same pixel; of no bytes when it has too many components
  ChannelMask channels_;
  Vector<uint8_t> background_;       // a pixel, or empty
  const ColorRamp* ramp_ = nullptr;  // the shading's, or ownRamp_
  ColorRamp ownRamp_;

  RunBuffer bbox_;  // on the device; empty when the band alone does the clipping
  std::optional<SpanRows> bboxRows_;
  int nextBboxRow_ = 0;
};

}  // namespace olm
