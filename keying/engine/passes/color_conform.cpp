// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void ColorConformPass(const PassContext&, const KelImg& input, const KelImg&,
                      const KelImg& output) {
  kvxImgUtils::Copy(input, output);
}

void AutoConformColors(ControlTable&) {}

}  // namespace kvx
