// Work that takes back a change which has failed, perhaps at the limit of MemoryManager. It needs little memory, and
// without that, half of the change would stay.
#pragma once

namespace krv {

// While one lives, its thread may go beyond the limit.
class TKRVBeyondMemoryLimit {
 public:
  TKRVBeyondMemoryLimit();
  ~TKRVBeyondMemoryLimit();
  TKRVBeyondMemoryLimit(const TKRVBeyondMemoryLimit&) = delete;
  TKRVBeyondMemoryLimit& operator=(const TKRVBeyondMemoryLimit&) = delete;
};

}  // namespace krv
