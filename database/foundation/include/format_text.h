// Message texts with placeholders, filled at run time.
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <variant>

namespace krv {

// An argument for one placeholder: a whole number (%d), a number (%f, %g) or a text (%s).
class FormatArg {
 public:
  template <std::integral T>
  FormatArg(T value) : value_(static_cast<int64_t>(value)) {}
  template <std::floating_point T>
  FormatArg(T value) : value_(static_cast<double>(value)) {}
  template <std::convertible_to<std::string_view> T>
  FormatArg(const T& value) : value_(std::string_view(value)) {}

 private:
  friend std::string FormatText(std::string_view format, std::initializer_list<FormatArg> args);
  std::variant<int64_t, double, std::string_view> value_;
};

// Fills the placeholders of `format` in order; "%%" gives a per cent sign. Placeholders take a
// width and a precision, which for %d is the least number of digits, and for %s the most characters
// of UTF-8. Never fails: when the arguments don't fit, it returns the unfilled format, followed by
// " Arguments are invalid!".
std::string FormatText(std::string_view format, std::initializer_list<FormatArg> args);

}  // namespace krv
