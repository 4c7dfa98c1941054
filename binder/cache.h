// Derived data that is dear to build, thrown away when there is too much of it.
#pragma once

#include "zev.h"

namespace binder {

// `growth` null: the binder purges by itself, on a thread of its own when `multiThreaded`.
void StartCache(ZEVCacheGrowth* growth, bool multiThreaded);
// Items that are left lose their place; their holders may still release them.
void StopCache();
bool RegisterCacheInterface();

}  // namespace binder
