// Makes the pixels of a pattern for one fill at a time. Prepare draws through a raster port of its
// own into a transparent image, in one of two ways:
//   - tile mode: one step, which a Tiler then repeats;
//   - direct mode: the area of the fill itself, with every tile that touches it. This is for single
//     cells, and for cells that are large beside the fill.
// In tile mode a cell of plain colours goes into the port's PatternCache for the fills to come.
// Within the cell of another pattern the pixels of both modes are kept until the outermost fill
// ends: otherwise each level of patterns in patterns would multiply the work.
// As a soft mask the image is gray, and the rows are its luminosity over the backdrop.
#pragma once

#include <functional>
#include <optional>

#include "cell_edges.h"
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
  void ChooseColorSpace(const PaintContext& context);
  using DrawProc = std::function<void(RasterPort&)>;
  std::shared_ptr<DrawnCell> Draw(const Rect16& bounds, const PaintContext& context,
                                  bool keepsShape, const DrawProc& draw);
  // Draws what the pattern shows in an area: of the device, or of one step that is then repeated.
  // `matrix` leads to the device from the space that the pattern's own matrix leads to.
  std::shared_ptr<DrawnCell> DrawArea(const FloatMatrix& matrix, const Rect16& area,
                                      const PaintContext& context, bool keepsShape,
                                      bool isRepeated);
  // Draws cells up to whole pixels by `draw`, then cuts them along `edges`.
  std::shared_ptr<DrawnCell> DrawAndCut(const Rect16& bounds, std::span<const CellEdges> edges,
                                        const PaintContext& context, bool keepsShape,
                                        const DrawProc& draw);
  std::shared_ptr<DrawnCell> DrawInLayers(const TileGrid& grid, const Rect16& area,
                                          const PaintContext& context, bool keepsShape,
                                          bool isRepeated);
  // The pixels of a step that is repeated: from the cache, or else drawn by `draw` and cached.
  std::shared_ptr<const DrawnCell> FindOrDraw(
      const FloatMatrix& toCell, const PaintContext& context, bool keepsShape,
      const std::function<std::shared_ptr<DrawnCell>()>& draw);
  void ExamineContent(const PaintContext& context, double pixels);
  // The cache for the pattern's pixels: that of the fill, or `ofPort`. Null when they can't be
  // cached.
  PatternCache* CacheFor(const PaintContext& context, PatternCache* ofPort) const;
  PatternCache::Key KeyOf(const FloatMatrix& toCell, bool isArea, bool keepsShape,
                          const PaintContext& context) const;
  void PrepareTiling(const FloatMatrix& matrix, Rect16& device, const PaintContext& context);
  void PrepareTiles(FloatMatrix matrix, const StepMap& map, const Rect16& band,
                    const PaintContext& context);
  void PreparePixelTiles(const PixelTiles& tiles, const TileGrid& grid, const Rect16& band,
                         const PaintContext& context);
  // `reach`: the pixels that later fills might show.
  void PrepareDirect(FloatMatrix matrix, Rect16 area, Rect16 reach, const PaintContext& context);
  double PlayingCost() const;
  void TakeMaskValues(PixelRows& raster) const;
  void PaintMaskRow(const RowRequest& request, RowResult& result) const;
  void ApplyTransfer(std::span<uint8_t> values) const;
  bool PaintMaskDirect(const DirectTarget& target);

  PatternPaintServer& pattern_;
  uint8_t backdrop_ = 0;  // its gray
  bool asAlpha_ = false;
  Ref<ColorSpace> space_;        // of the raster: with alpha
  Ref<ColorSpace> deviceSpace_;  // that it was chosen for
  Ref<CTransfer> transfer_;      // of the port that is painted on; null for a mask

  // These are set from Prepare to Finish.
  std::optional<uint64_t> content_;  // the digest of the cell's content; none if it can't be cached
  Ref<ImageObj> image_;              // in direct mode
  PixelRows raster_;                 // its pixels
  std::optional<Tiler> tiler_;
  PixelLayout layout_;  // of the rows of either mode
};

}  // namespace olm
