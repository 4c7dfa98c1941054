/*
 * Routes the engine's memory through procedures that the host may supply, with malloc as the
 * default, and ends everything that holds such memory. Engine-wide objects register in a list when
 * they are made, so that termination can destroy them. The teardown runs from objects to pools to
 * the heap, and switches back to malloc last, because HostFree must reach the host that gave the
 * block.
 */
#include "engine_memory.h"

#include <cstdlib>

#include "cache_block.h"
#include "fixed_size_pool.h"
#include "small_block_heap.h"

namespace kerjet {
namespace {

constexpr KJMemProcs kMallocProcs = {[](size_t size, void*) { return std::malloc(size); },
                                     [](void* block, void*) { std::free(block); }, nullptr};

constinit KJMemProcs host = kMallocProcs;
constinit SmallBlockHeap mainHeap;
constinit EngineLocalBase* youngestLocal = nullptr;
constinit int requestsInProgress = 0;

}  // namespace

void InitEngineMemory(const KJMemProcs& procs) {
  TerminateEngineMemory();  // what was made before the start belongs to malloc
  host = procs;
}

void TerminateEngineMemory() {
  // EngineLocals go before the cache blocks that they own. The destructors of the other blocks may
  // make EngineLocals anew, so these are deleted again.
  EngineLocalBase::ResetAll();
  DeleteAllCacheBlocks();
  EngineLocalBase::ResetAll();
  // The pools may outlive the engine, so they must drop their pointers into the heap's memory
  // before it goes.
  KJFixedSizePool::ForgetAll();
  mainHeap.ReleaseAll();
  host = kMallocProcs;
}

void* HostAllocate(size_t size) noexcept {
  // A count and not a flag, because the host may call the engine from inside its allocation and
  // cause another request.
  ++requestsInProgress;
  void* block = host.allocate(size, host.clientData);
  --requestsInProgress;
  return block;
}

bool IsHostAllocating() { return requestsInProgress > 0; }

void HostFree(void* block) noexcept { host.free(block, host.clientData); }

void* KJMalloc(size_t size) noexcept { return mainHeap.Alloc(size); }
void* KJRealloc(void* block, size_t size) noexcept { return mainHeap.Realloc(block, size); }
void KJFree(void* block) noexcept { mainHeap.Free(block); }

void* Allocate(size_t size) {
  if (void* block = KJMalloc(size)) return block;
  throw std::bad_alloc();
}

void EngineLocalBase::Adopt(void* object, void (*destroy)(void*)) noexcept {
  object_ = object;
  destroy_ = destroy;
  older_ = std::exchange(youngestLocal, this);
}

// The object is unlinked and its pointer cleared before it is destroyed, so its destructor may
// make or reset other locals, and a second Reset does nothing.
void EngineLocalBase::Reset() noexcept {
  if (!object_) return;
  EngineLocalBase** link = &youngestLocal;
  while (*link != this) link = &(*link)->older_;
  *link = older_;
  destroy_(std::exchange(object_, nullptr));
}

void EngineLocalBase::ResetAll() noexcept {
  while (youngestLocal) youngestLocal->Reset();
}

}  // namespace kerjet
