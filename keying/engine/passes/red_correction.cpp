// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void RedCorrectFG(const PassContext&, const KelImg& source, const KelImg&,
                  const KelImg& destination) {
  kvxImgUtils::Copy(source, destination);
}

void TransparencyBalance(const PassContext&, const KelImg&, const KelImg&) {}

}  // namespace kvx
