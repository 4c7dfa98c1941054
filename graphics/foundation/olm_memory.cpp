/*
 * Routes each allocation and release through one flag, which UseBinderMemory sets, so both sides
 * change allocator together.
 */
#include "olm_memory.h"

#include <cstdlib>

#include "zev_client.h"

namespace olm {
namespace {

constinit bool fromBinder = false;

const _t_ZEVMemoryInterface& BinderMemory() { return zev::EssentialProcs<_t_ZEVMemoryInterface>(); }

}  // namespace

void UseBinderMemory() { fromBinder = true; }

void* Allocate(size_t size) {
  // malloc may return null for zero bytes, which would pass for want of memory here.
  void* block = fromBinder ? BinderMemory().Alloc(size) : std::malloc(size ? size : 1);
  if (!block) throw std::bad_alloc();
  return block;
}

void Free(void* block) noexcept { (fromBinder ? BinderMemory().Free : std::free)(block); }

MemoryMark::MemoryMark() : free_(fromBinder ? BinderMemory().Free : std::free) {}
bool MemoryMark::IsCurrent() const { return free_ == MemoryMark().free_; }

}  // namespace olm
