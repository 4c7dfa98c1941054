// The exports, which start and stop the binder. Everything else is found through the registry.

#include "cache.h"
#include "containers.h"
#include "errors.h"
#include "filters.h"
#include "memory.h"
#include "progress.h"
#include "registry.h"
#include "shared_buffers.h"
#include "streams.h"
#include "zev.h"

namespace binder {
namespace {

// Starts not yet matched by ZEVTerminate. The binder is up while this is above 0, and a failed
// start leaves it at 0.
constinit int32_t initializations = 0;
constinit bool hasHostMemory = false;

struct Host {
  BlockSource blocks;
  HostMemory memory;
  ZEVReportError* reportError;
  ZEVCacheGrowth* cacheGrowth;
  bool multiThreaded;
  int32_t unregisterCount;
};

// Also undoes a start that failed halfway, so each step must bear that its part never started, as
// StopAtoms does with isUp. Whatever holds atoms must let go before StopAtoms, which reports those
// left. Memory ends last because the other steps may still free.
void Stop() {
  StopCache();
  StopContainers();
  StopStreams();
  StopErrors();
  StopRegistry();
  StopAtoms();
  StopMemory();
}

// Interfaces are registered in this order.
bool Start(const Host& host) {
  // Set first, so that it is in place when a later step fails.
  ReportTo(host.reportError);
  StartMemory(host.memory, host.blocks);
  // An exception in a step becomes false, and the first registration that fails skips the rest.
  // What did start stays up until the caller calls Stop.
  return ResultOr(false, [&] {
    StartAtoms();
    StartRegistry(host.unregisterCount);
    StartErrors();
    StartContainers();
    StartCache(host.cacheGrowth);
    StartStreams();
    return RegisterMemoryInterface() && RegisterMemoryDebugInterface() &&
           RegisterErrorInterface() && RegisterContainerInterfaces() && RegisterStringInterface() &&
           RegisterSharedBufferInterface() && RegisterCacheInterface() &&
           RegisterProgressInterface() && RegisterStreamInterfaces() && RegisterFilterInterface() &&
           RegisterBaseProcs(host.reportError, host.multiThreaded);
  });
}

}  // namespace
}  // namespace binder

int32_t ZEVGetVersion() { return 65800; }

ZEVGetProcAddress* ZEVInitialize(ZEVBlockAllocate* blockAllocate, ZEVBlockFree* blockFree,
                                 ZEVReportError* reportError) {
  return ZEVInitialize2(blockAllocate, blockFree, nullptr, nullptr, nullptr, nullptr, reportError);
}

ZEVGetProcAddress* ZEVInitialize2(ZEVBlockAllocate* blockAllocate, ZEVBlockFree* blockFree,
                                  ZEVMemAllocProc* allocate, ZEVMemReallocProc* reallocate,
                                  ZEVMemFreeProc* free, ZEVMemGetBlockSizeProc* blockSize,
                                  ZEVReportError* reportError) {
  return ZEVInitialize3(blockAllocate, blockFree, allocate, reallocate, free, blockSize,
                        reportError, 1);
}

ZEVGetProcAddress* ZEVInitialize3(ZEVBlockAllocate* blockAllocate, ZEVBlockFree* blockFree,
                                  ZEVMemAllocProc* allocate, ZEVMemReallocProc* reallocate,
                                  ZEVMemFreeProc* free, ZEVMemGetBlockSizeProc* blockSize,
                                  ZEVReportError* reportError, int32_t unregisterCount) {
  // Without a growth callback the cache purges itself, through PurgeHere.
  return ZEVInitialize4(blockAllocate, blockFree, allocate, reallocate, free, blockSize,
                        reportError, nullptr, 0, unregisterCount);
}

ZEVGetProcAddress* ZEVInitialize4(ZEVBlockAllocate* blockAllocate, ZEVBlockFree* blockFree,
                                  ZEVMemAllocProc* allocate, ZEVMemReallocProc* reallocate,
                                  ZEVMemFreeProc* free, ZEVMemGetBlockSizeProc* blockSize,
                                  ZEVReportError* reportError, ZEVCacheGrowth* cacheGrowth,
                                  uint32_t flags, int32_t unregisterCount) {
  using namespace binder;
  // Comes before the nesting check: while the host's memory is in use, even a call without procs
  // is refused. It isn't counted, so it needs no ZEVTerminate.
  if (hasHostMemory) {
    if (reportError)
      reportError("ZEV already initialized with application-supplied memory allocators");
    return nullptr;
  }
  // A nested start only counts; its procs, flags and unregister count are ignored.
  if (initializations > 0) {
    ++initializations;
    return LookupProc;
  }

  const bool givesBlocks = blockAllocate && blockFree;
  HostMemory memory{allocate, reallocate, free, blockSize};
  // An incomplete set of memory procs counts as none, just as a lone block proc does.
  if (!memory) memory = {};
  const bool givesMemory = givesBlocks || memory;
  // On malloc alone the binder counts as multi-threaded whatever the flags say. With host procs it
  // does so only on request: block procs and flags of 0 give false.
  const Host host = {
      .blocks = givesBlocks ? BlockSource(blockAllocate, blockFree) : kMallocSource,
      .memory = memory,
      .reportError = reportError,
      .cacheGrowth = cacheGrowth,
      .multiThreaded = !givesMemory || (flags & ZEVMultiThreaded),
      .unregisterCount = unregisterCount,
  };
  if (!Start(host)) {
    Stop();
    return nullptr;
  }
  // Set only after a successful start, so that a failed one doesn't block the next.
  hasHostMemory = givesMemory;
  initializations = 1;
  return LookupProc;
}

ZEVGetProcAddress* ZEVGetGetProcAddress() {
  return binder::initializations > 0 ? binder::LookupProc : nullptr;
}

int32_t ZEVTerminate() {
  using namespace binder;
  // From 2 the count falls to 1 and nothing stops. At 0 a surplus call changes nothing.
  if (initializations > 0 && --initializations == 0) {
    hasHostMemory = false;
    Stop();
  }
  // Read after Stop, so this number must outlast the registry.
  return UnregisterCount();
}

int32_t ZEVLockSmithLockImpl() { return 0; }
void ZEVLockSmithUnlockImpl() {}
void ZEVLockSmithDeleteImpl() {}
void ZEVLockSmithAssertNoLocksImpl() {}
