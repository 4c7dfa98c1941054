// Databases that live in files.
#pragma once

#include <memory>
#include <string_view>

#include "database_data.h"

namespace krv {

// The object for one file, which it opens with its first session. `settings` say how CreateDatabase
// makes the file.
std::unique_ptr<TKRVDatabaseData> MakeDiskDatabase(std::string_view fileName,
                                                   const TKRVLocalSession& settings);

}  // namespace krv
