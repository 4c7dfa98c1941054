// For tests: a host that counts its blocks and can refuse them.
#pragma once

#include <cstdlib>

#include "kerjet.h"

namespace kerjet {

struct TestHostMemory {
  long liveBlocks = 0;
  long grantsLeft = -1;             // negative: no end
  void (*beforeGrant)() = nullptr;  // what the host does first at each request, such as a purge

  KJMemProcs Procs() {
    return {[](size_t size, void* self) -> void* {
              auto& host = *static_cast<TestHostMemory*>(self);
              if (host.grantsLeft == 0) return nullptr;
              if (host.grantsLeft > 0) --host.grantsLeft;
              if (host.beforeGrant) host.beforeGrant();
              ++host.liveBlocks;
              return std::malloc(size);
            },
            [](void* block, void* self) {
              --static_cast<TestHostMemory*>(self)->liveBlocks;
              std::free(block);
            },
            this};
  }
};

}  // namespace kerjet
