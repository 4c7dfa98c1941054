// Values of the fields of a KJLogFont.
#pragma once

#include <cstdint>

namespace kerjet {

inline constexpr int32_t kRegularWeight = 400, kBoldWeight = 700;
inline constexpr uint8_t kDefaultCharSet = 1;
inline constexpr uint8_t kOutlinesOnly = 7;  // an output precision

}  // namespace kerjet
