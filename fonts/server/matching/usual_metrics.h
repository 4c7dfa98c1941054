// Default metrics of faux fonts, where those of the missing font aren't known. In thousandths of an
// em.
#pragma once

#include <cstdint>

namespace kerjet {

inline constexpr int32_t kUsualStemWidth = 25, kUsualCapHeight = 700, kUsualXHeight = 500;
// Lower x-heights are ignored. No text face has one, but many documents tell 250 for every font, or
// a negative height.
inline constexpr int32_t kLowestXHeight = 300;

}  // namespace kerjet
