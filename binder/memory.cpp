// Threads are spread over a handful of pools, so that they rarely wait for one another. A process
// with one thread uses only the first pool.

#include "memory.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>

#include "errors.h"
#include "large_blocks.h"
#include "registry.h"
#include "single_thread.h"

namespace binder {
namespace {

// A pool's number equals its index in the array. ZEVMemFreeProc relies on this to find the pool of
// a block.
template <size_t... kNumbers>
constexpr std::array<VarSizePool, sizeof...(kNumbers)> MakePools(std::index_sequence<kNumbers...>) {
  return {VarSizePool(kNumbers)...};
}

constinit auto pools = MakePools(std::make_index_sequence<VarSizePool::kMaxPools>());
constinit LargeBlocks largeBlocks;
constinit HostMemory host;
// Counts how often StartMemory switched to a different host.
constinit uint32_t memoryInUse = 0;
constinit BlockSource blockSource = kMallocSource;

VarSizePool& PoolOfThisThread() {
  if (HasOneThread()) return pools[0];
  static constinit std::atomic<uint32_t> threads = 0;
  static constinit thread_local uint32_t number = 0;  // from 1; 0: none yet
  // The remainder is taken before 1 is added, so the number runs from 1 to the pool count. With 4
  // pools, the fifth thread draws 4, gets number 1 and shares pools[0]. Relaxed order is enough,
  // because only the counter's value matters.
  if (!number) number = 1 + threads.fetch_add(1, std::memory_order_relaxed) % pools.size();
  return pools[number - 1];
}

void* TakeFromSource(size_t size) {
  return size > VarSizePool::kMaxSize ? largeBlocks.Allocate(size, blockSource)
                                      : PoolOfThisThread().Allocate(size, blockSource);
}

// Called when the source is exhausted. Gives it back what was kept for reuse and tries again, then
// tries the pools of the other threads.
[[gnu::noinline]] void* TakeLastBlock(size_t size) {
  largeBlocks.Forget();
  for (VarSizePool& pool : pools) pool.GiveBackSpare();
  if (void* block = TakeFromSource(size)) return block;
  // A block may come from another thread's pool, since freeing goes by the number in the block and
  // not by the thread. Sizes above kMaxSize have no such fallback.
  if (size <= VarSizePool::kMaxSize)
    for (VarSizePool& pool : pools)
      if (void* block = pool.Allocate(size, kExhaustedSource)) return block;
  return nullptr;
}

void* TakeBlock(size_t size) {
  void* block = TakeFromSource(size);
  return block ? block : TakeLastBlock(size);
}

// ---- Procs ----

void* ZEVMemAllocProc(size_t size) {
  // A corrupt heap is reported and becomes a null result here, so the exception doesn't reach the
  // caller of the proc.
  try {
    void* block = TakeBlock(size);
    if (!block) ReportOutOfMemory();
    return block;
  } catch (const VarSizePool::corrupt_heap& failure) {
    Report(failure.what());
    return nullptr;
  }
}

void ZEVMemFreeProc(void* block) {
  if (!block) return;
  try {
    if (VarSizePool::IsOurs(block))
      pools[VarSizePool::NumberOf(block)].Free(block);
    else
      largeBlocks.Free(block, blockSource);
  } catch (const VarSizePool::corrupt_heap& failure) {
    Report(failure.what());
  }
}

size_t ZEVMemGetBlockSizeProc(void* block) {
  if (!block) return 0;
  return VarSizePool::IsOurs(block) ? VarSizePool::BlockSize(block) : LargeBlocks::BlockSize(block);
}

// Always moves, even when shrinking. From 100 bytes to 40 it copies 40; from 100 to 300 it copies
// at least the old 100 and leaves the rest unset. If the allocation fails, the old block stays
// valid and still belongs to the caller. A null block makes this a plain allocation.
void* ZEVMemReallocProc(void* block, size_t size) {
  void* moved = ZEVMemAllocProc(size);
  if (moved && block) {
    std::memcpy(moved, block, std::min(size, ZEVMemGetBlockSizeProc(block)));
    ZEVMemFreeProc(block);
  }
  return moved;
}

// ---- Placeholders of the debug interface ----

void ZEVMemDbgStartWatchProc() {}
void ZEVMemDbgStopWatchProc() {}
void ZEVMemDbgVerifyHeapProc() {}
size_t ZEVMemDbgGetCurAllocProc() { return 0; }
size_t ZEVMemDbgGetHighWaterAllocProc() { return 0; }
void ZEVMemDbgReportStatsProc() {}
void ZEVMemDbgSetFailureRateProc() {}

}  // namespace

// Unlike ZEVMemAllocProc, this throws when memory runs out, and it lets corrupt_heap from the
// pools pass through.
void* Allocate(size_t size) {
  void* block = host ? host.allocate(size) : TakeBlock(size);
  if (!block) ThrowOutOfMemory();
  return block;
}

// The current host decides where the block goes, so a block must be freed under the same host that
// allocated it.
void Free(void* block) {
  if (block) (host ? host.free : ZEVMemFreeProc)(block);
}

void StartMemory(const HostMemory& hostMemory, const BlockSource& blocks) {
  // The comparison has to precede the assignment. Starting again with the same host leaves the
  // count as it is.
  if (host != hostMemory) ++memoryInUse;
  host = hostMemory;
  blockSource = blocks;
}

uint32_t MemoryInUse() { return memoryInUse; }

// The host and the count are kept, so a later start with the same host isn't counted again.
void StopMemory() {
  for (VarSizePool& pool : pools) pool.Forget();
  largeBlocks.Forget();
  blockSource = kMallocSource;
}

bool RegisterMemoryInterface() {
  zev::ProcRow rows[] = {ZEVMemoryInterface_PROCS(ZEV_PROC_ROW)};
  if (host) {
    // The indexes depend on the order of the rows in ZEVMemoryInterface_PROCS: allocate,
    // reallocate, free, block size.
    rows[0].address = reinterpret_cast<ZEVProc>(host.allocate);
    rows[1].address = reinterpret_cast<ZEVProc>(host.reallocate);
    rows[2].address = reinterpret_cast<ZEVProc>(host.free);
    rows[3].address = reinterpret_cast<ZEVProc>(host.blockSize);
  }
  return zev::RegisterProcs(rows, "ZEVMemoryInterface", AddProc);
}

bool RegisterMemoryDebugInterface() {
  return RegisterInterface("ZEVMemDbgInterface", {ZEVMemDbgInterface_PROCS(ZEV_PROC_ROW)});
}

}  // namespace binder
