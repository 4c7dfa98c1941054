#include "row_arena.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <new>
#include <string>
#include <utility>

#include "memory_manager.h"
#include "temporary_file.h"

namespace krv {

namespace {

// Huge pages mean fewer page faults and TLB misses.
constexpr size_t kLargePage = size_t{2} << 20;
constexpr size_t kFirstChunk = 4096;
constexpr size_t kLargestChunk = size_t{16} << 20;

// Chunks beyond this total, or beyond a tenth of the free memory if that is less, lie in files.
constexpr size_t kMemoryLimit = size_t{512} << 20;
bool IsMuch(size_t size) {
  return size >= kMemoryLimit ||
         (size >= kLargePage &&
          std::cmp_greater_equal(size, MemoryManager.GetFreeMemorySize() / 10));
}

// Maps an unnamed temporary file. Null when the disk has no room.
std::byte* MapTemporaryFile(size_t size) {
  std::string name;
  const int file = OpenTemporaryFile(name);
  if (file < 0) return nullptr;
  void* bytes = MAP_FAILED;
  // Reserve the disk space now: otherwise a full disk would raise SIGBUS at a write to the mapping.
  if (posix_fallocate(file, 0, static_cast<off_t>(size)) == 0) {
    bytes = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  }
  close(file);  // the mapping keeps it
  return bytes == MAP_FAILED ? nullptr : static_cast<std::byte*>(bytes);
}

}  // namespace

void TRowArena::AddChunk(size_t atLeast) {
  const size_t size = std::max(atLeast, std::clamp(total_, kFirstChunk, kLargestChunk));
  std::byte* bytes = nullptr;
  TPlace place = TPlace::File;
  if (useFiles_ && IsMuch(total_)) bytes = MapTemporaryFile(size);
  if (!bytes && size < kLargePage) {
    place = TPlace::Memory;
    bytes = static_cast<std::byte*>(::operator new(size));
  } else if (!bytes) {
    place = TPlace::LargePages;
    bytes = static_cast<std::byte*>(::operator new(size, std::align_val_t(kLargePage)));
    madvise(bytes, size, MADV_HUGEPAGE);  // only a hint
  }
  chunks_.push_back({bytes, size, place});
  next_ = bytes;
  left_ = size;
  total_ += size;
}

void TRowArena::Clear() {
  for (const TChunk& chunk : chunks_) {
    switch (chunk.place) {
      case TPlace::Memory:
        ::operator delete(chunk.bytes);
        break;
      case TPlace::LargePages:
        ::operator delete(chunk.bytes, std::align_val_t(kLargePage));
        break;
      case TPlace::File:
        munmap(chunk.bytes, chunk.size);
    }
  }
  chunks_.clear();
  next_ = nullptr;
  left_ = total_ = 0;
}

}  // namespace krv
