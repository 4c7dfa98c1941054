// Finds font files that are missing or outdated in fontconfig's cache. Fontconfig caches the
// contents of a folder until the folder's modification time changes. So it never sees the rest of a
// file that was being written when it looked, nor a file that was overwritten in place. All
// programs are affected, since they share the cache.
#pragma once

#include <fontconfig/fontconfig.h>

#include "engine_memory.h"

namespace kerjet {

// A file that was written less than this before fontconfig read it, in nanoseconds, may have been
// incomplete then.
inline constexpr int64_t kMomentOfDoubt = 2'000'000'000;

struct SecondLook {
  bool hasRead = false;  // otherwise `config` is up to date
  struct UnreadFont {
    String path;
    int64_t time;  // of its last change
  };
  Vector<UnreadFont> doubtful;  // files that the cache lacks
};

// Has fontconfig read the folders again that may hold such files.
SecondLook LookAgainForFonts(FcConfig* config);

}  // namespace kerjet
