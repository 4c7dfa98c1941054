#include "olm_memory.h"

#include <cstdlib>

#include "zev_client.h"

namespace olm {
namespace {

constinit bool fromBinder = false;

}  // namespace

void UseBinderMemory() { fromBinder = true; }

void* Allocate(size_t size) {
  void* block;
  if (fromBinder) {
    const auto* memory = zev::GetInterfaceProcs<_t_ZEVMemoryInterface>();
    block = memory ? memory->Alloc(size) : nullptr;
  } else {
    block = std::malloc(size ? size : 1);
  }
  if (!block) throw std::bad_alloc();
  return block;
}

void Free(void* block) noexcept {
  if (!fromBinder) {
    std::free(block);
  } else if (const auto* memory = zev::GetInterfaceProcs<_t_ZEVMemoryInterface>()) {
    memory->Free(block);
  }
}

}  // namespace olm
