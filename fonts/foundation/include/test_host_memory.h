// For tests: a host that counts its blocks and can refuse them.
#pragma once

#include <malloc.h>

#include <cstdlib>

#include "kerjet.h"

namespace kerjet {

struct TestHostMemory {
  long liveBlocks = 0;
  size_t liveBytes = 0;
  long grantsLeft = -1;             // negative: no end
  void (*beforeGrant)() = nullptr;  // what the host does first at each request, such as a purge

  KJMemProcs Procs() {
    return {[](size_t size, void* self) -> void* {
              auto& host = *static_cast<TestHostMemory*>(self);
              if (host.grantsLeft == 0) return nullptr;
              if (host.grantsLeft > 0) --host.grantsLeft;
              if (host.beforeGrant) host.beforeGrant();
              ++host.liveBlocks;
              void* const block = std::malloc(size);
              host.liveBytes += malloc_usable_size(block);
              return block;
            },
            [](void* block, void* self) {
              auto& host = *static_cast<TestHostMemory*>(self);
              --host.liveBlocks;
              host.liveBytes -= malloc_usable_size(block);
              std::free(block);
            },
            this};
  }
};

}  // namespace kerjet
