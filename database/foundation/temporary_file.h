// Anonymous temporary files, for data that doesn't fit into memory.
#pragma once

#include <string>

namespace krv {

// Opens a file in a folder, or in TMPDIR, and unlinks it at once, so that it ends with its descriptor. Below 0 on
// a failure; `name` is then the path that could not be made.
int OpenTemporaryFile(std::string& name, std::string folder = {});

}  // namespace krv
