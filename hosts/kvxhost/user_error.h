#pragma once

#include <stdexcept>

// What the user asked for and can't have. The text is for them.
struct UserError : std::runtime_error {
  using std::runtime_error::runtime_error;
};
