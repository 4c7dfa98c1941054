// Paints as clients make them, independent of any device.
#pragma once

#include <cfloat>
#include <cstdint>
#include <optional>

#include "color_space.h"
#include "matrix.h"
#include "olm_object.h"

namespace olm {

class BasePort;
class ContentDigest;
class ImageObj;
class RasterPaintServer;

enum class PaintKind : int32_t {
  Constant,
  Image,
  Mask,
  Pattern,
  FunctionShading,
  AxialShading,
  RadialShading,
  MeshShading,
  LatticeShading,
  TransparencyGroup,
  CompositeOfPaints,
  CompositeOfImages,
  DirectDevice,
  Run,
  EPS,
};

class PaintServer : public OLMObject {
 public:
  static constexpr RectF kUnbounded{-2147483392.0f, -2147483392.0f, 2147483392.0f, 2147483392.0f};
  // The bounds of a shading without limits, in its own units.
  static constexpr RectF kEndless{-FLT_MAX, -FLT_MAX, FLT_MAX, FLT_MAX};
  // GetBoundingBox reports shadings, the cells of patterns and images that extend only within this
  // area.
  static constexpr RectF kEverywhere{-4000000, -4000000, 4000000, 4000000};

  PaintServer(PaintKind kind, Ref<ColorSpace> space, const FloatMatrix& matrix = {},
              uint32_t flags = 0)
      : OLMObject(ObjectClass::Paint),
        kind_(kind),
        flags_(flags),
        matrix_(matrix),
        space_(std::move(space)) {}

  PaintKind Kind() const { return kind_; }
  uint32_t Flags() const { return flags_; }
  const FloatMatrix& Matrix() const { return matrix_; }

  bool IsShading() const {
    return kind_ >= PaintKind::FunctionShading && kind_ <= PaintKind::LatticeShading;
  }
  // The part of `rect` that the paint can reach; all zeros for none. For shadings, both are in the
  // shading's own space; for other paints, in the space that their matrix leads to.
  RectF GetBoundingBox(const RectF& rect) const;
  // The same, but for all paints in the space that their matrix leads to, and without a limit.
  RectF GetReach(const RectF& rect) const;
  virtual const Ref<ColorSpace>& GetColorSpace() const { return space_; }  // null for masks

  virtual bool HasAlpha() const { return false; }
  virtual bool UsesTransparency() const { return HasAlpha(); }
  virtual bool HasIntermediateValues() const { return true; }
  virtual bool MayLeaveUnpainted() const { return false; }
  virtual bool UsesNonNormalBlend() const { return false; }
  virtual bool UsesOverPrint() const { return false; }
  virtual bool Equal(const PaintServer&) const { return false; }

  // Draws every cell of a pattern that can touch `area`, on the device, into a port. `matrix` leads
  // there from the space that the paint's own matrix leads to. OLMInternalException for other
  // paints.
  virtual void DrawCells(const FloatMatrix& matrix, BasePort& port, const Rect16& area);
  // Draws one cell as it was recorded, under the port's matrix and in the pattern's own colour, if it
  // has one, else in the port's. The same for other paints.
  virtual void DrawCell(BasePort& port);
  // Adds everything that can change the paint's look.
  virtual void AddContent(ContentDigest& digest) const;
  // The paints that a composite is made of. Ports paint those of a CompositeOfPaints one by one.
  virtual std::span<const Ref<PaintServer>> Members() const { return {}; }
  // The paint that is painted instead of this one: for EPS artwork its preview, or the paint that
  // draws it.
  virtual PaintServer& Shown() { return *this; }
  // A composite of images over others, in the order of its members. OLMInternalException for other paints.
  virtual Ref<PaintServer> WithImages(std::span<const Ref<ImageObj>> images) const;

  // Makes the raster server, which turns this paint into pixels; IRasterPaint keeps both alive.
  // OLMInternalException for paints that cannot be rasterised.
  virtual Ref<RasterPaintServer> MakeRasterServer();

 protected:
  RectF bounds_ = kUnbounded;
  RectF answeredBounds_ = kUnbounded;  // GetBoundingBox answers nothing outside

 private:
  PaintKind kind_;
  uint32_t flags_;
  FloatMatrix matrix_;
  Ref<ColorSpace> space_;
};

// Bounds of all points that the matrix maps into `rect`. Nothing when the matrix has no inverse.
std::optional<RectF> BoundsBefore(FloatMatrix matrix, const RectF& rect);

// Black in device gray: the paint of every new graphics state.
const Ref<PaintServer>& GetDefaultColorServer();
void ReleaseDefaultColorServer();

}  // namespace olm
