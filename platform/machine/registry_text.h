// The registry as text, and the rules for names that the text can hold.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "registry.h"

namespace platform {

// Nothing when any line can't be understood: `badLine` is the number of the first. An empty text is an
// empty registry.
std::optional<RegistryKeys> ParseRegistryText(std::string_view text, size_t& badLine);
std::string FormatRegistryText(const RegistryKeys& keys);

// The path without doubled, leading and trailing backslashes.
std::string NormalKeyPath(std::string_view key);
bool HasControlCharacter(std::string_view text);

// The values of the key with this normal path, which is created with its parents when missing.
RegistryValues& AddKey(RegistryKeys& keys, std::string_view key);
RegistryValue NumberValue(std::string_view name, uint32_t number);

}  // namespace platform
