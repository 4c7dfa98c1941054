// Makes the pixels of an image as it lies under a matrix. For one fill it chains a reader, perhaps a
// reduced copy, a sampler and a decoder.
#pragma once

#include <memory>
#include <optional>

#include "coverage_band.h"
#include "image_sampler.h"
#include "raster_paint.h"
#include "row_compositor.h"
#include "sample_decoder.h"

namespace olm {

class ImagePainter {
 public:
  // `flags` are OLMImage... of olm.h. The image must stay as it is.
  ImagePainter(const ImageObj& image, uint32_t flags) : image_(image), flags_(flags) {}

  // To be called first, and once. `matrix` leads from the image's bounds to the device; of the
  // context only the options count, and for an Indexed image what its colours are converted by.
  // With `asAlpha`, the palette's colours aren't converted. Cuts `device` to what can be painted,
  // which may be nothing.
  void Prepare(Rect16& device, const FloatMatrix& matrix, PaintContext& context, bool asAlpha);
  // Whether pixels may be keyed out in part, as in a reduced copy.
  bool HasSoftKey() const { return image_.GetChromaKey() && !readsStored_ && !hasHardKey_; }
  // See RasterPaintServer.
  bool PaintDirect(const DirectTarget& target);
  void PaintRow(const RowRequest& request, RowResult& result);
  // Paints a part of the outline of an image that extends.
  void PaintBand(const DirectTarget& target, const RowCompositor& compositor,
                 const CoverageBand& band);
  // A compositor for pixels in the reader's layout.
  RowCompositor MakeCompositor(const DirectTarget& target) const;

 private:
  void ChooseReader(PaintContext& context, bool asAlpha);
  bool IsReduced(uint32_t options) const;
  void Reduce(const Rect16& device);
  void HardenKey();
  void ChooseInterpolation(uint32_t options);
  bool PaintInPlace(const DirectTarget& target);
  bool IsUprightAndNearest() const;
  void PaintSampled(const DirectTarget& target);

  const ImageObj& image_;
  uint32_t flags_;
  Rect16 band_;                     // what is painted at most
  bool extends_ = false;            // beyond the image its edge is repeated
  SampleAxis columns_, rows_;       // in the reader's grid
  double scaleX_ = 1, scaleY_ = 1;  // device pixels for each of its samples
  std::unique_ptr<ImageReader> reader_;
  SampleDecoder decoder_;
  bool hasHardKey_ = false;  // keyed-out pixels keep hard edges
  bool readsStored_ = true;  // the reader gives the image's own pixels
  int weight_ = -1;          // the place of the alpha that weights the colours, or -1
  Vector<uint8_t> reduced_;
  std::optional<ImageSampler> sampler_;
};

}  // namespace olm
