// A cache of derived data that is expensive to build, purged when it grows too large.
#pragma once

#include "zev.h"

namespace binder {

// `growth` null: the binder purges by itself, before the attachment that was too much returns.
void StartCache(ZEVCacheGrowth* growth);
// Items still in the cache are unlinked; their holders may still release them.
void StopCache();
bool RegisterCacheInterface();

}  // namespace binder
