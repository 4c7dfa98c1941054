// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void FlareCorrectPass(const PassContext&, const KelImg& input, const KelImg&, const KelImg*,
                      const KelImg& output) {
  kvxImgUtils::Copy(input, output);
}

}  // namespace kvx
