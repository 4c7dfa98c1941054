// Read-only mappings of files that survive the truncation of the file, which is how `cp` and many
// editors overwrite one. What the file no longer holds reads as zeros.
//
// While a mapping exists the engine handles SIGBUS, and passes every signal that isn't about its
// own mappings on to the handler that the host had set.
#pragma once

#include <cstddef>

namespace kerjet {

// Null when the file can't be mapped. Throws std::bad_alloc.
void* MapFile(int descriptor, size_t size);
void UnmapFile(void* address) noexcept;

}  // namespace kerjet
