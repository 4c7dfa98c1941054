// The names of tables, columns and indexes: UTF-8 everywhere but in files, which have a byte for each
// character, in code page 1252.
#pragma once

#include <string>
#include <string_view>

namespace krv {

// Throws when a database file can't hold the name: NameMissing, TextTooLong, NameCharacterUnknown.
void CheckName(std::string_view name);

// The name as files have it, up to the longest; CheckName has seen it.
std::string GetStoredName(std::string_view name);

}  // namespace krv
