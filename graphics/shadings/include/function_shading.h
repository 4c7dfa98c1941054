// A shading whose colours are functions of x and y.
#pragma once

#include "shading_paint_server.h"

namespace olm {

class ShadingFunctionPaintServer : public ShadingPaintServer {
 public:
  // `domainMatrix` leads from the domain to the shading's space. OLMBadParamException without
  // functions; OLMInternalException for a domain that is inside out, and for functions that don't
  // cover it or don't fit the colour space.
  ShadingFunctionPaintServer(ShadingParameters parameters, const RectF& domain,
                             const FloatMatrix& domainMatrix);

  const RectF& Domain() const { return domain_; }
  const FloatMatrix& DomainMatrix() const { return domainMatrix_; }

  bool MayLeaveUnpainted() const override { return !HasBackground(); }
  Ref<RasterPaintServer> MakeRasterServer() override;

 private:
  RectF domain_;
  FloatMatrix domainMatrix_;
};

}  // namespace olm
