// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void CorrectCompression(const PassContext&, ControlTable&, const KelImg& source,
                        const KelImg& destination) {
  kvxImgUtils::Copy(source, destination);
}

}  // namespace kvx
