// Font files that fontconfig missed. It remembers what a folder holds until the folder's own time changes,
// and so never sees the rest of a file that was being written when it looked, nor one that was written
// anew in its place. That holds for all programs, since they share what it remembers.
#pragma once

#include <fontconfig/fontconfig.h>

#include "engine_memory.h"

namespace kerjet {

// A file that was written less than this before fontconfig's look, in nanoseconds, may have been half
// there.
inline constexpr int64_t kMomentOfDoubt = 2'000'000'000;

struct SecondLook {
  bool hasRead = false;  // otherwise `config` is up to date
  struct UnreadFont {
    String path;
    int64_t time;  // of its last change
  };
  Vector<UnreadFont> doubtful;  // those that the first look missed
};

// Has fontconfig read the folders again that may hold such files.
SecondLook LookAgainForFonts(FcConfig* config);

}  // namespace kerjet
