/*
 * Chooses between two paints for an EPS graphic and makes each only when it is needed; the raster
 * server comes from the chosen one.
 */
#include "eps_paint_server.h"

#include "image_paint_server.h"
#include "olm.h"
#include "pattern_paint_server.h"
#include "raster_paint.h"

namespace olm {

EPSPaintServer::EPSPaintServer(Ref<EPSClient> client, Ref<ImageObj> image, const Rect32* bounds,
                               const FloatMatrix& epsMatrix, const FloatMatrix& paintMatrix,
                               uint32_t flags)
    : PaintServer(PaintKind::EPS, nullptr, paintMatrix),
      client_(std::move(client)),
      image_(std::move(image)),
      epsMatrix_(epsMatrix),
      previewFlags_(flags & (OLMImageInterpolate | OLMImageExtend)) {
  if (!bounds && !image_) throw OLMBadParamException("EPS artwork needs bounds or an image");
  epsBounds_ = bounds ? *bounds : image_->Bounds();
}

PaintServer& EPSPaintServer::Shown() {
  // Checked on each call until a preview exists, so an image that gets pixels later still replaces
  // the artwork. Once made, the preview stays.
  if (!preview_ && image_ && image_->Pixels())
    preview_ = New<ImagePaintServer>(image_, Matrix(), previewFlags_);
  if (preview_) return *preview_;
  if (!pattern_) pattern_ = New<PatternPaintServer>(client_, epsBounds_, epsMatrix_);
  return *pattern_;
}

}  // namespace olm
