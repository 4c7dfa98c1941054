#include "product.h"

#include <embedded/duvokey_inf.h>

#include <cstdint>

namespace dorwin {
namespace {

// The program's own version record. No code names it: it is found by searching the program's file.
// clang-format off
[[gnu::used, gnu::retain]] constexpr uint8_t kVersionRecord[] = {
    0xF0, 0, 'd', 'u', 'v', 'o', 0x0F, 0,  // marks and tag
    1, 0, 9, 0, 27, 0,                     // 2001-09-27
    kMajorVersion, 0, kMinorVersion, 0,
    0, 0, 0xF4, 0x01};                     // build 0, level 500
// clang-format on

}  // namespace

std::string_view DriverInfText() { return embedded::duvokey_inf; }

}  // namespace dorwin
