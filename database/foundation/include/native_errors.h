// The database's error numbers by name: `errors::TableUnknown` is 20134.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <iterator>

namespace krv::errors {

enum Code : int32_t {
#define KRV_ERROR(number, name) name = number,
#include "native_errors.def"
#undef KRV_ERROR
};

// Comes from the same list as the enum, in the same order, so the two can't differ.
inline constexpr int32_t kAll[] = {
#define KRV_ERROR(number, name) number,
#include "native_errors.def"
#undef KRV_ERROR
};
// Looks for a number that is not less than its successor: 20134 before 20134 or 20133 stops the
// build, so kAll strictly ascends.
static_assert(std::adjacent_find(std::begin(kAll), std::end(kAll), std::greater_equal<>()) ==
                  std::end(kAll),
              "A number stands twice in native_errors.def, or in the wrong place");

}  // namespace krv::errors
