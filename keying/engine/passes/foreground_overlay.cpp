// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void RenderForegroundOverlay(const PassContext&, const KelImg& foreground, const KelImg*,
                             const KelImg&, const KelImg& overlay) {
  kvxImgUtils::Copy(foreground, overlay);
}

}  // namespace kvx
