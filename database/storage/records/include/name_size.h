// How long the names of tables, columns and indexes may be.
#pragma once

#include <string_view>

namespace krv {

// Throws (TextTooLong) when a database file can't hold the name.
void CheckNameSize(std::string_view name);

}  // namespace krv
