// What a faux font assumes where nothing is known, in thousandths of an em.
#pragma once

#include <cstdint>

namespace kerjet {

inline constexpr int32_t kUsualStemWidth = 25, kUsualCapHeight = 700, kUsualXHeight = 500;

}  // namespace kerjet
