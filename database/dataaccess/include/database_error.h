// The error of data sets and their relatives: misuse of a property or a state.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace krv {

class TComponent;

class EDatabaseError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// Raises EDatabaseError; the message begins with the name of the component, if it has one.
[[noreturn]] void DatabaseError(std::string_view message, const TComponent* component = nullptr);

}  // namespace krv
