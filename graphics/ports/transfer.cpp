/*
 * Samples up to four functions into byte tables at the first request for one, then answers from
 * those tables.
 */
#include <algorithm>
#include <cmath>

#include "raster_painter.h"

namespace olm {

CTransfer::CTransfer(Ref<Function> first, Ref<Function> second, Ref<Function> third,
                     Ref<Function> fourth)
    : functions_{std::move(first), std::move(second), std::move(third), std::move(fourth)} {}

const uint8_t* CTransfer::Table(int component) {
  if (!built_) {
    for (int i = 0; i < 4; ++i) {
      const Function* function = functions_[i].get();
      // The index of the first equal function, so equal ones share a table: f, f, f, g gives 0, 0,
      // 0, 3.
      source_[i] =
          static_cast<uint8_t>(std::find(functions_, functions_ + i, functions_[i]) - functions_);
      if (!function || source_[i] < i || function->DimIn() != 1 || function->DimOut() != 1)
        continue;
      tables_[i].resize(256);
      for (int k = 0; k < 256; ++k) {
        const float in = static_cast<float>(k / 255.0);
        float out = in;
        function->Evaluate(&in, &out);
        tables_[i][k] = UnitToByte(out);
      }
    }
    built_ = true;
  }
  const Vector<uint8_t>& table = tables_[source_[component]];
  // Null tells the caller that this component has no function of one input and one output.
  return table.empty() ? nullptr : table.data();
}

uint64_t NewColorGeneration() {
  static constinit uint64_t last = 0;
  return ++last;
}

}  // namespace olm
