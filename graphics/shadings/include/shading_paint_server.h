// The base of all smooth shadings. A shading is immutable; what one fill needs lives in its raster
// server, so the same shading can be the colour and the soft mask at once.
#pragma once

#include <optional>
#include <span>

#include "color_ramp.h"
#include "paint_server.h"

namespace olm {

// The numbers of the PostScript shading dictionaries.
enum class ShadingType : int32_t {
  Function = 1,
  Axial,
  Radial,
  FreeForm,
  Lattice,
  CoonsPatches,
  TensorPatches,
};

struct ShadingParameters {
  Ref<ColorSpace> space;        // null only for a gradient whose stops differ in it
  Ref<FunctionList> functions;  // null: none
  FloatMatrix matrix;
  Vector<float> background = {};   // a value for each component: painted where the shading is not
  std::optional<RectF> bbox = {};  // in the shading's space; nothing is painted outside
  bool antiAlias = false;          // stored for the client, not used
};

class ShadingPaintServer : public PaintServer {
 public:
  ShadingType GetShadingType() const { return type_; }
  // The function list is never null here. `antiAlias` is false once the shading has been painted.
  const ShadingParameters& Parameters() const { return parameters_; }
  // The functions that the list held when the shading was made.
  std::span<const Ref<Function>> Functions() const {
    return parameters_.functions->First(functions_);
  }

  bool HasAlpha() const override { return GetColorSpace()->HasAlpha(); }

  // The same shading with colours that `blender` makes in `target`. Null when they can't be put in
  // terms of a shading: for several functions, functions of two inputs, and meshes of triangles.
  virtual Ref<PaintServer> ConvertToColorSpace(const Ref<ColorSpace>& target,
                                               ConstBlender& blender);

 protected:
  ShadingPaintServer(PaintKind kind, ShadingType type, ShadingParameters parameters);

  bool HasBackground() const { return !parameters_.background.empty(); }
  // Narrows the bounds to where the shading lies, unless there is a background.
  void LimitTo(const RectF& extent);
  // For ConvertToColorSpace; nothing when the functions can't be converted.
  std::optional<ShadingParameters> ConvertedParameters(const Ref<ColorSpace>& target,
                                                       ConstBlender& blender) const;

 private:
  friend class RasterShadingPaintServer;

  ShadingType type_;
  ShadingParameters parameters_;
  size_t functions_;
  ColorRamp ramp_;  // in the shading's own space; sampled by the first fill
};

}  // namespace olm
