// An image as a paint: the colour of a fill, or a soft mask.
#pragma once

#include <cstdint>

#include "image.h"
#include "paint_server.h"
#include "raster_paint.h"
#include "run_buffer.h"

namespace olm {

class ImagePaintServer : public PaintServer {
 public:
  // `matrix` leads from the image's bounds to user space; `flags` are OLMImage... of olm.h.
  ImagePaintServer(Ref<ImageObj> image, const FloatMatrix& matrix, uint32_t flags);

  const Ref<ImageObj>& Image() const { return image_; }

  bool HasAlpha() const override { return GetColorSpace()->HasAlpha(); }
  bool HasIntermediateValues() const override;  // false for black and white that isn't smoothed
  void AddContent(ContentDigest& digest) const override;
  // Its Prepare throws OLMInternalException for an image without pixels, and for a layout that
  // can't be read.
  Ref<RasterPaintServer> MakeRasterServer() override;

 private:
  Ref<ImageObj> image_;
};

// An interface of EPS clients: makes the paint that stands for an image with EPS content.
class EPSPaintSource {
 public:
  virtual Ref<PaintServer> NewPaint(Ref<ImageObj> image, const FloatMatrix& matrix,
                                    uint32_t flags) = 0;

 protected:
  ~EPSPaintSource() = default;
};

// The paint of any image: an ImagePaintServer, or that of its EPS client.
Ref<PaintServer> NewImageServer(Ref<ImageObj> image, const FloatMatrix& matrix, uint32_t flags);

// Paints an image in the device's colours without a paint for it, by a run of spans. `matrix` leads
// from its bounds to the device, `options` are the port's. False, and nothing painted, when that
// takes rows.
bool PaintImageDirect(const ImageObj& image, const FloatMatrix& matrix, uint32_t flags,
                      uint32_t options, const DirectTarget& target);
// Paints an image through the anti-aliased coverage of a path, with options that make images
// extend. The target's run isn't used.
bool PaintImageInPath(const ImageObj& image, const FloatMatrix& matrix, uint32_t flags,
                      uint32_t options, const DirectTarget& target, const DevicePath& path,
                      ScanScratch& scratch);
// Whether just those pixels are painted whose centre lies in the image. The run may then be the
// rectangle around the image.
bool PaintsByCentres(uint32_t flags, uint32_t options);

// Whether a paint with these flags repeats the edge of its image in the pixels beyond it.
bool ExtendsImage(uint32_t flags, uint32_t portOptions);

}  // namespace olm
