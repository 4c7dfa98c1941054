#pragma once

#include <stdexcept>

// A request of the user that can't be met. The text is shown to the user.
struct UserError : std::runtime_error {
  using std::runtime_error::runtime_error;
};
