// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void ComputeMatteAndPFG(const PassContext& pass, const KelImg& foreground, const KelImg&,
                        const KelImg*, const KelImg& processed, const KelImg& matte) {
  kvxImgUtils::Copy(foreground, processed);
  kvxImgUtils::Fill(matte, pass.maxValue);
}

}  // namespace kvx
