// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void InterpolateBGRef(const PassContext&, const KelImg& source, const KelImg&, const KelImg&,
                      const KelImg& reference) {
  kvxImgUtils::Copy(source, reference);
}

void ComputeShadowChannel(const PassContext&, const KelImg&, const KelImg& shadow) {
  kvxImgUtils::Fill(shadow, 0);
}

void FinalBGRef(const PassContext&, const KelImg&, const KelImg&, const KelImg&, const KelImg&) {}

}  // namespace kvx
