// Memory for the rows that a query has to keep, given back all at once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace krv {

// Allocated rows never move. Once there are many, new ones lie in a mapped temporary file, which
// the system can write out when it needs memory.
class TRowArena {
 public:
  // Without temporary files, everything stays in memory.
  explicit TRowArena(bool useFiles = true) : useFiles_(useFiles) {}
  ~TRowArena() { Clear(); }
  TRowArena(const TRowArena&) = delete;
  TRowArena& operator=(const TRowArena&) = delete;

  std::byte* Allocate(size_t size) {  // at any alignment
    if (size > left_) AddChunk(size);
    std::byte* const place = next_;
    next_ += size;
    left_ -= size;
    return place;
  }
  void Clear();

 private:
  void AddChunk(size_t atLeast);

  enum class TPlace : uint8_t { Memory, LargePages, File };
  struct TChunk {
    std::byte* bytes;
    size_t size;
    TPlace place;
  };
  std::vector<TChunk> chunks_;
  std::byte* next_ = nullptr;
  size_t left_ = 0;
  size_t total_ = 0;
  const bool useFiles_;
};

}  // namespace krv
