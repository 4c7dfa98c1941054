// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void ComputeSubjectRegion(const PassContext&, const KelImg&, const KelImg&) {}

void ShrinkSubjectRegion(const PassContext&, const KelImg&) {}

}  // namespace kvx
