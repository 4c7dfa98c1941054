// What a faux font assumes where nothing is known, in thousandths of an em.
#pragma once

#include <cstdint>

namespace kerjet {

inline constexpr int32_t kUsualStemWidth = 25, kUsualCapHeight = 700, kUsualXHeight = 500;
// No text face has lower ones. Many documents tell 250 for every font, or a negative height.
inline constexpr int32_t kLowestXHeight = 300;

}  // namespace kerjet
