// The base class of the server objects, which counts their references.
#pragma once

#include <cstdint>

#include "engine_memory.h"
#include "kerjet_server.h"

namespace kerjet {

// `Object` is the final class, which derives from this one.
template <typename Object, typename Interface>
class zpk_BaseClass : public Interface, public Allocated {
 public:
  uint32_t QueryInterface(const void*, void** object) final {
    if (object) *object = nullptr;
    return KJNoInterface;
  }
  uint32_t AddRef() final { return ++references_; }
  uint32_t Release() final {
    const uint32_t left = --references_;
    if (left == 0) delete static_cast<Object*>(this);
    return left;
  }

 protected:
  ~zpk_BaseClass() = default;

 private:
  uint32_t references_ = 1;
};

}  // namespace kerjet
