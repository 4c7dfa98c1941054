// Conversions between the records of olm_text.h and the types that ports compute with.
#pragma once

#include "matrix.h"
#include "olm_errors.h"
#include "olm_text.h"

namespace olm {

inline OLMFixedPoint ToFixed(FloatPoint point) {
  return {FloatToFixed(point.x), FloatToFixed(point.y)};
}
inline FloatPoint ToFloat(OLMFixedPoint point) {
  return {static_cast<float>(point.x) / kFixedOne, static_cast<float>(point.y) / kFixedOne};
}
inline OLMMatrix ToRecord(const FloatMatrix& m) { return {m.a, m.b, m.c, m.d, m.tx, m.ty}; }

// Whether the glyphs of a run with these flags have positions of their own; its origin then isn't used.
inline bool HavePositions(uint32_t flags) {
  constexpr uint32_t kPositioned = OLMRunGlyphEntries | OLMRunAbsolute;
  return (flags & kPositioned) == kPositioned;
}

inline const OLMFontServer& ServerOf(const OLMTextRun& run) {
  if (!run.server) throw OLMBadParamException("the text run has no font server");
  return *run.server;
}

}  // namespace olm
