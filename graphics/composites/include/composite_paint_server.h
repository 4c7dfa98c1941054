// A paint whose components come from several paints, side by side: typically a process colour and
// spot inks, or the separations of one picture. The members don't blend with each other.
#pragma once

#include "color_mgr.h"
#include "gradient_paint_server.h"
#include "image.h"

namespace olm {

class CompositePaintServer : public PaintServer {
 public:
  // A composite of images, which together have each component of their composite space once, and
  // all or none of which have an alpha; that of the first counts. OLMInternalException otherwise.
  CompositePaintServer(std::span<const Ref<ImageObj>> images, const FloatMatrix& matrix);
  // A composite of paints, in a space of MakeCompositeColorSpace. It has no raster server: ports
  // paint the members one over the other, and clients convert it (process_conversion.h).
  CompositePaintServer(Ref<PaintServer> first, Ref<ColorSpace> space);

  // Adds a paint to a composite of paints. OLMInternalException for a paint with alpha, for a
  // second one that isn't in a Separation space, and beyond 64 components.
  void AddMember(Ref<PaintServer> paint);

  std::span<const Ref<PaintServer>> Members() const override { return members_; }
  Ref<PaintServer> WithImages(std::span<const Ref<ImageObj>> images) const override {
    return New<CompositePaintServer>(images, Matrix());
  }
  bool HasAlpha() const override { return members_.front()->HasAlpha(); }
  // ColorRevision() when the space was made, with the profiles of its inks.
  uint32_t Revision() const { return revision_; }
  Ref<RasterPaintServer> MakeRasterServer() override;

 private:
  Vector<Ref<PaintServer>> members_;
  uint32_t revision_ = ColorRevision();
};

// `paint` with `other` added if it is a composite of paints; else a new composite of the two.
Ref<PaintServer> CombinePaints(Ref<PaintServer> paint, Ref<PaintServer> other,
                               Ref<ColorSpace> space);

// Whether `space`, which may be null, is a Separation for one of the colorants of `plates`, or
// "All".
bool IsInkOf(const ColorSpace* space, const ColorSpace& plates);

// The paint of a gradient as a composite in the space `plates`: a gradient for its process space,
// and one for each ink, in which the stops of other spaces have no ink. Null unless the stops have
// at least one of the inks and at most one other space.
Ref<PaintServer> SplitIntoPlates(const GradientPaintServer& paint, const Ref<ColorSpace>& plates);

}  // namespace olm
