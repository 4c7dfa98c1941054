#include "forks.h"

#include <atomic>

namespace krv {
namespace {

// A linked list, so that leak checkers find the objects that were kept.
struct TKept {
  void* object;
  TKept* next;
};
constinit std::atomic<TKept*> kept = nullptr;

}  // namespace

void KeepForever(void* object) {
  auto* const entry = new TKept{object, kept.load(std::memory_order_relaxed)};
  while (!kept.compare_exchange_weak(entry->next, entry, std::memory_order_release,
                                     std::memory_order_relaxed)) {
  }
}

}  // namespace krv
