// A cache of derived data that is expensive to build, purged when it grows too large.
#pragma once

#include "zev.h"

namespace binder {

// If `growth` is null, the binder purges by itself, during the attachment that exceeds the limit.
void StartCache(ZEVCacheGrowth* growth);
// Items that clients still hold can be released later.
void StopCache();
bool RegisterCacheInterface();

}  // namespace binder
