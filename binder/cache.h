// A cache of derived data that is expensive to build, purged when it grows too large.
#pragma once

#include "zev.h"

namespace binder {

// `growth` null: the binder purges by itself, on a thread of its own when `multiThreaded`.
void StartCache(ZEVCacheGrowth* growth, bool multiThreaded);
// Items still in the cache are unlinked; their holders may still release them.
void StopCache();
bool RegisterCacheInterface();

}  // namespace binder
