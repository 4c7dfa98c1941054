// Lets the rollback of a failed change exceed the limit of MemoryManager. It needs little memory, but if it failed
// too, half of the change would stay.
#pragma once

namespace krv {

// Scope guard: while it lives, its thread may exceed the limit.
class TKRVBeyondMemoryLimit {
 public:
  TKRVBeyondMemoryLimit();
  ~TKRVBeyondMemoryLimit();
  TKRVBeyondMemoryLimit(const TKRVBeyondMemoryLimit&) = delete;
  TKRVBeyondMemoryLimit& operator=(const TKRVBeyondMemoryLimit&) = delete;
};

}  // namespace krv
