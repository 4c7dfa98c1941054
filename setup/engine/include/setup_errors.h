// The message of an error that ends a step or the whole run.
#pragma once

#include <string>

#include "exceptions.h"

namespace dorwin {

// `lookUp` is GetText or GetProgramText. Empty for a status that has no message.
std::string MessageOf(const CBsrException& error, std::string (*lookUp)(int));

}  // namespace dorwin
