// The twin of an image paint: for one fill at a time it chains a reader, perhaps a reduced copy, a
// sampler and a decoder, and answers rows with what comes out.
#pragma once

#include <memory>
#include <optional>

#include "image_paint_server.h"
#include "image_sampler.h"
#include "raster_paint.h"
#include "sample_decoder.h"

namespace olm {

class RasterImagePaintServer : public RasterPaintServer {
 public:
  explicit RasterImagePaintServer(const Ref<ImagePaintServer>& paint)
      : RasterPaintServer(paint), image_(*paint->Image()), space_(paint->GetColorSpace()) {}

  const Ref<ColorSpace>& GetColorSpace() const override { return space_; }
  void Prepare(Rect16& device, const FloatMatrix& paintMatrix, const FloatMatrix& current,
               PaintContext& context, bool asAlpha) override;
  bool PaintDirect(const DirectTarget& target) override;
  void PaintRow(const RowRequest& request, RowResult& result) override;
  void Finish() noexcept override;
  bool AllowsOverPrint() const override { return allowsOverPrint_; }

 private:
  void ChooseReader(PaintContext& context, bool asAlpha);
  void Reduce(const Rect16& device);
  void ChooseInterpolation(uint32_t options);
  bool PaintInPlace(const DirectTarget& target);
  void PaintSampled(const DirectTarget& target);

  const ImageObj& image_;
  Ref<ColorSpace> space_;
  bool allowsOverPrint_ = false;

  // Between Prepare and Finish.
  SampleAxis columns_, rows_;       // in the reader's grid
  double scaleX_ = 1, scaleY_ = 1;  // device pixels for each of its samples
  Vector<uint8_t> reduced_;
  std::unique_ptr<ImageReader> reader_;
  SampleDecoder decoder_;
  std::optional<ImageSampler> sampler_;
};

}  // namespace olm
