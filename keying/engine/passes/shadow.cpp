// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void ShadowPass(const PassContext&, const KelImg& input, const KelImg& inputMatte, const KelImg&,
                const KelImg& output, const KelImg& outputMatte, const KelImg& shadowMatte) {
  kvxImgUtils::Copy(input, output);
  kvxImgUtils::Copy(inputMatte, outputMatte);
  kvxImgUtils::Fill(shadowMatte, 0);
}

}  // namespace kvx
