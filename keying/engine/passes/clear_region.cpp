// Passes its input through for now.

#include "image_utils.h"
#include "passes.h"

namespace kvx {

void ComputeClearRegion(const PassContext&, const KelImg&, const KelImg*, const KelImg*,
                        const KelImg&, const KelImg&) {}

}  // namespace kvx
