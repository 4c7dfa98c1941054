// Anonymous temporary files, for data that doesn't fit into memory.
#pragma once

#include <string>

namespace krv {

// Opens a file in a folder, or in TMPDIR, and unlinks it at once, so that it disappears with its descriptor. On a
// failure, returns a negative number, and `name` is the path that couldn't be made.
int OpenTemporaryFile(std::string& name, std::string folder = {});

}  // namespace krv
