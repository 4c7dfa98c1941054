// The paint of an EPS graphic: its preview if it has one, else its artwork as the client draws it.
#pragma once

#include "eps_client.h"
#include "image.h"
#include "paint_server.h"

namespace olm {

class EPSPaintServer : public PaintServer {
 public:
  // `image` may be null, or without pixels. Null bounds are the image's; OLMBadParamException
  // without either. `epsMatrix` places the artwork, `paintMatrix` the preview, which takes from the flags
  // how it is smoothed and extended.
  EPSPaintServer(Ref<EPSClient> client, Ref<ImageObj> image, const Rect32* bounds,
                 const FloatMatrix& epsMatrix, const FloatMatrix& paintMatrix, uint32_t flags = 0);

  const Ref<EPSClient>& Client() const { return client_; }
  const Ref<ImageObj>& Image() const { return image_; }
  const Rect32& EPSBounds() const { return epsBounds_; }
  const FloatMatrix& EPSMatrix() const { return epsMatrix_; }

  bool HasAlpha() const override { return true; }
  bool UsesTransparency() const override { return false; }
  PaintServer& Shown() override;
  Ref<RasterPaintServer> MakeRasterServer() override { return Shown().MakeRasterServer(); }

 private:
  Ref<EPSClient> client_;
  Ref<ImageObj> image_;
  Rect32 epsBounds_;
  FloatMatrix epsMatrix_;
  uint32_t previewFlags_;
  Ref<PaintServer> preview_, pattern_;  // made when first shown
};

}  // namespace olm
