// Files for what doesn't fit into memory.
#pragma once

#include <string>

namespace krv {

// Opens a file that only its handle leads to: its name is gone at once, and the file is when the
// handle is closed. It lies in the folder that the environment names for such files (TMPDIR). Below
// 0 on a failure; `name` says then what could not be made.
int OpenTemporaryFile(std::string& name);

}  // namespace krv
