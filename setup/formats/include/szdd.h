// SZDD, the compression of a package's files. szdd.cpp draws the format.
#pragma once

#include <functional>
#include <string_view>

#include "byte_view.h"

namespace dorwin {

inline constexpr std::string_view kSzddSignature = "SZDD\x88\xF0\x27\x33";

// Hands the expanded bytes to `write`, a block at a time. False when the file is damaged or shorter
// than it says, and when `write` returns false.
bool ExpandSzdd(platform::LittleEndianView file,
                const std::function<bool(std::string_view)>& write);

}  // namespace dorwin
