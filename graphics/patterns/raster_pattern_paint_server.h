// Makes the pixels of a pattern for one fill at a time. Prepare draws through a raster port of its
// own into a transparent image, in one of two ways:
//   - tile mode: one cell, which a Tiler then repeats;
//   - direct mode: the area of the fill itself, with every tile that touches it. This is for single
//     cells, and for cells that are large beside the fill.
// A cell of plain colours is kept for the next fill, within the limit of the port's pattern cache.
// As a soft mask the image is gray, and the rows are its luminosity over the backdrop.
#pragma once

#include <optional>

#include "pattern_paint_server.h"
#include "raster_paint.h"
#include "raster_port.h"
#include "tiler.h"

namespace olm {

class RasterPatternPaintServer : public RasterPaintServer {
 public:
  explicit RasterPatternPaintServer(PatternPaintServer& pattern);

  const Ref<ColorSpace>& GetColorSpace() const override;
  void Prepare(Rect16& device, const FloatMatrix& paintMatrix, const FloatMatrix& current,
               PaintContext& context, bool asAlpha) override;
  bool PaintDirect(const DirectTarget& target) override;
  void PaintRow(const RowRequest& request, RowResult& result) override;
  void Finish() noexcept override;

 private:
  // All that the pixels of a cell of plain colours depend on.
  struct CellKey {
    FloatMatrix toCell;
    Ref<ColorSpace> space, processSpace;
    size_t plates;
    uint32_t options;
    bool keepsShape, asAlpha;
    int64_t recorded;

    bool operator==(const CellKey&) const = default;
  };

  void ChooseColorSpace(const PaintContext& context);
  Ref<RasterPort> OpenRaster(const Rect16& bounds, const PaintContext& context, bool keepsShape);
  void PrepareTiles(const TileGrid& grid, const Rect32& cell, const Rect16& band,
                    const PaintContext& context);
  void PrepareDirect(const FloatMatrix& matrix, const Rect16& area, const PaintContext& context);
  std::optional<RectF> StepToRepair(const PaintContext& context) const;
  void PaintMaskRow(const RowRequest& request);  // into `mask`
  bool PaintMaskDirect(const DirectTarget& target);

  PatternPaintServer& pattern_;
  uint8_t backdrop_ = 0;  // its gray
  bool asAlpha_ = false;
  Ref<ColorSpace> space_;        // of the raster: with alpha
  Ref<ColorSpace> deviceSpace_;  // that it was chosen for

  // From Prepare to Finish; the first three for longer while there is a key.
  Ref<ImageObj> image_;
  PixelRows raster_;
  PixelLayout layout_;
  std::optional<Tiler> tiler_;
  std::optional<CellKey> keptCell_;
};

}  // namespace olm
