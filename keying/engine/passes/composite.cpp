// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void CompositeSolid(const PassContext&, const KelImg& processed, const KelImg&,
                    const KelImg& composite) {
  kvxImgUtils::Copy(processed, composite);
}

void CompositeRamp(const PassContext&, const KelImg& processed, const KelImg&,
                   const KelImg& composite) {
  kvxImgUtils::Copy(processed, composite);
}

void CompositeBackground(const PassContext&, const KelImg& processed, const KelImg&, const KelImg&,
                         const KelImg& composite) {
  kvxImgUtils::Copy(processed, composite);
}

void CompositeChecker(const PassContext&, const KelImg& processed, const KelImg&,
                      const KelImg& composite) {
  kvxImgUtils::Copy(processed, composite);
}

}  // namespace kvx
