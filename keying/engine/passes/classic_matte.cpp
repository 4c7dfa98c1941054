// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void ClassicRender(const PassContext&, const ClassicImages& images) {
  kvxImgUtils::Copy(images.foreground, images.output);
}

void ClassicFastRender(const PassContext&, const ClassicImages& images) {
  kvxImgUtils::Copy(images.foreground, images.output);
}

}  // namespace kvx
