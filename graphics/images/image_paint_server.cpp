/*
 * Connects an image with the painting of fills. The server takes its colour space and bounds from
 * the image, while the sampling is left to the raster server that it makes. NewImageServer is the
 * way in, since an image with an EPS client may bring a paint of its own.
 */
#include "image_paint_server.h"

#include "content_digest.h"
#include "olm.h"
#include "raster_image_paint_server.h"

namespace olm {
namespace {

const Ref<ColorSpace>& ColorsOf(const ImageObj& image) {
  const Ref<ColorSpace>& space = image.GetColorSpace();
  return space->GetFamily() == ColorFamily::Indexed ? space->GetBase() : space;
}

}  // namespace

// The base class is initialised before image_, so `image` can still be read in its arguments; in
// the body it has been moved from.
ImagePaintServer::ImagePaintServer(Ref<ImageObj> image, const FloatMatrix& matrix, uint32_t flags)
    : PaintServer(PaintKind::Image, ColorsOf(*image), matrix, flags & ~uint32_t{OLMImageStencil}),
      image_(std::move(image)) {
  if (image_->BitsPerPixel() == 1 && ColorsOf(*image_)->HasAlpha())
    throw OLMInternalException("an image of 1 bit can't have an alpha");
  if (flags & OLMImageExtend)
    answeredBounds_ = kEverywhere;
  else
    bounds_ = matrix.TransformRectBounds(RectCast<float>(image_->Bounds()));
}

// Two values are enough for 1 bit without interpolation if the decode pair is absent, 0 1 or 1 0.
// A pair such as 0 0.5 gives a tone in between.
bool ImagePaintServer::HasIntermediateValues() const {
  if (image_->BitsPerPixel() != 1 || Flags() & OLMImageInterpolate) return true;
  const std::span<const float> decode = image_->Decode();
  return !decode.empty() && !(decode[0] == 0 && decode[1] == 1) &&
         !(decode[0] == 1 && decode[1] == 0);
}

void ImagePaintServer::AddContent(ContentDigest& digest) const {
  if (!digest.IsNew(image_.get())) return;
  if (image_->Pixels())
    digest.AddPixels({image_->Pixels(), image_->PixelBytes()});
  else
    digest.AddAnswers();
}

Ref<RasterPaintServer> ImagePaintServer::MakeRasterServer() {
  return New<RasterImagePaintServer>(Ref<ImagePaintServer>(this));
}

bool ExtendsImage(uint32_t flags, uint32_t portOptions) {
  constexpr uint32_t kExtendingOptions =
      OLMOptionAntiAliasPaths | OLMOptionExtendImages | OLMOptionInterpolateImages;
  return flags & OLMImageExtend || portOptions & kExtendingOptions;
}

Ref<PaintServer> NewImageServer(Ref<ImageObj> image, const FloatMatrix& matrix, uint32_t flags) {
  if (auto* source = dynamic_cast<EPSPaintSource*>(image->EPSClient().get()))
    return source->NewPaint(image, matrix, flags);
  return New<ImagePaintServer>(std::move(image), matrix, flags);
}

}  // namespace olm
