// The raster server of an image paint.
#pragma once

#include <optional>

#include "image_paint_server.h"
#include "image_painter.h"

namespace olm {

// Passes the work on to an ImagePainter that exists only for one pass. PaintDirect and PaintRow
// use it without a check, so Prepare must come first and neither may follow Finish.
class RasterImagePaintServer : public RasterPaintServer {
 public:
  // `image_` is a plain reference, so the paint's image must outlive this server. `space_` is a
  // first value that Prepare replaces.
  explicit RasterImagePaintServer(const Ref<ImagePaintServer>& paint)
      : RasterPaintServer(paint), image_(*paint->Image()), space_(paint->GetColorSpace()) {}

  const Ref<ColorSpace>& GetColorSpace() const override { return space_; }
  void Prepare(Rect16& device, const FloatMatrix& paintMatrix, const FloatMatrix& current,
               PaintContext& context, bool asAlpha) override;
  bool PaintDirect(const DirectTarget& target) override { return painter_->PaintDirect(target); }
  void PaintRow(const RowRequest& request, RowResult& result) override {
    painter_->PaintRow(request, result);
  }
  void Finish() noexcept override { painter_.reset(); }
  bool AllowsOverPrint() const override { return allowsOverPrint_; }

 private:
  const ImageObj& image_;
  Ref<ColorSpace> space_;
  bool allowsOverPrint_ = false;
  std::optional<ImagePainter> painter_;  // between Prepare and Finish
};

}  // namespace olm
