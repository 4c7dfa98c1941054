/*
 * Holds the work planes of the passes: SetSize() comes first and drops planes of another size,
 * Get() allocates a plane when it is first asked for.
 */
#include "pass_context.h"

#include <new>

namespace kvx {

void WorkPlanes::SetSize(int width, int height) {
  const size_t bytes =
      sizeof(int32_t) * (size_t(width) + 2 * kBorder) * (size_t(height) + 2 * kBorder);
  // Planes of as many bytes keep their memory and what is in it.
  if (bytes == bytes_) return;
  for (HostMemory& plane : planes_) plane.reset();
  bytes_ = bytes;
}

int32_t* WorkPlanes::Get(size_t plane) {
  HostMemory& memory = planes_[plane];
  if (!memory) memory = AllocateHostMemory(bytes_);
  if (!memory) throw std::bad_alloc();
  return static_cast<int32_t*>(memory.get());
}

}  // namespace kvx
