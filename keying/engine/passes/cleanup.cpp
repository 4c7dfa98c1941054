// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void CleanupPass(const PassContext&, const KelImg& input, const KelImg& inputMatte,
                 const KelImg& output, const KelImg& outputMatte) {
  kvxImgUtils::Copy(input, output);
  kvxImgUtils::Copy(inputMatte, outputMatte);
}

}  // namespace kvx
