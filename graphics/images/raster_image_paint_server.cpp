/*
 * Readies an image paint for a pass: it settles overprinting and the colour space of the rows,
 * sets up the ImagePainter that will do the painting, and tells the context whether alpha and
 * transparency come into play.
 */
#include "raster_image_paint_server.h"

namespace olm {

void RasterImagePaintServer::Prepare(Rect16& device, const FloatMatrix& paintMatrix,
                                     const FloatMatrix& current, PaintContext& context,
                                     bool asAlpha) {
  const PaintServer& paint = *Paint();
  const ColorSpace& colors = *paint.GetColorSpace();
  allowsOverPrint_ = context.deviceSpace && context.deviceSpace->ProcessSpace()->GetOPM() &&
                     colors.GetFamily() == ColorFamily::Gray && !colors.GetProfile();
  // Flags are only ever added, so what the context already held stays. A chroma key needs alpha
  // because it leaves pixels out.
  context.usesAlpha |= asAlpha || paint.HasAlpha() || image_.GetChromaKey();
  // The colours of a palette are converted with it.
  const bool isIndexed = image_.GetColorSpace()->GetFamily() == ColorFamily::Indexed;
  space_ =
      isIndexed ? (asAlpha ? paint.GetColorSpace() : context.deviceSpace) : image_.GetColorSpace();
  painter_.emplace(image_, paint.Flags());
  painter_->Prepare(device,
                    FloatMatrix::Concat(FloatMatrix::Concat(paint.Matrix(), paintMatrix), current),
                    context, asAlpha);
  // Comes last, as the painter is asked about its key only once it is prepared.
  context.usesTransparency |=
      asAlpha ? paint.HasIntermediateValues() : paint.HasAlpha() || painter_->HasSoftKey();
}

}  // namespace olm
