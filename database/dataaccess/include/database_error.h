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

// There is no database of that name, or its file isn't there.
class EDatabaseMissing : public EDatabaseError {
 public:
  using EDatabaseError::EDatabaseError;
};

// The message of an error, begun with the name of the component, if it has one.
std::string WithName(std::string_view message, const TComponent* component);

// Raises EDatabaseError with that message.
[[noreturn]] void DatabaseError(std::string_view message, const TComponent* component = nullptr);

}  // namespace krv
