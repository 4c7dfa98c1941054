// How a substitute is searched when neither the host nor the font says.
#pragma once

#include <cstddef>

#include "kerjet.h"

namespace kerjet {

inline constexpr size_t kMaxPolicySteps = 32;

inline constexpr int32_t kDefaultSteps[] = {
    kjFindAliasedName, kjFindAnyTechnology, kjFindPSName,        kjFindCIDBaseName, kjFindPanose,
    kjFauxRoman,       kjFindPanose,        kjFindScriptDefault, kjFindAnyFont,     kjPolicyEnd};
inline constexpr KJFontPolicy kDefaultPolicy = kDefaultSteps;
inline constexpr KJSearchParam kDefaultSearchParam = {
    KJTechnologyAny, KJScriptAny, KJTechnologyType1, nullptr, nullptr, nullptr, nullptr};

}  // namespace kerjet
