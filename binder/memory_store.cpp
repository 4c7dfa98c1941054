// Bytes in chunks that double in size up to a limit, so that growing never moves what is written.
// The list of chunks tells where each begins; the one last used is tried first.

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

#include "memory.h"
#include "stores.h"
#include "var_size_pool.h"

namespace binder {
namespace {

class MemoryStore : public Store {
 public:
  size_t Read(int64_t position, std::span<std::byte> bytes) override {
    const size_t count = std::min<int64_t>(bytes.size(), std::max<int64_t>(size_ - position, 0));
    for (size_t done = 0; done < count;) {
      const std::span<std::byte> place = PlaceOf(position + done);
      const size_t step = std::min(place.size(), count - done);
      std::memcpy(&bytes[done], place.data(), step);
      done += step;
    }
    return count;
  }

  // If memory runs out, nothing is written.
  int64_t Write(int64_t position, std::span<const std::byte> bytes) override {
    const int64_t end = position + static_cast<int64_t>(bytes.size());
    while (capacity_ < end) AddChunk(end - capacity_);
    while (!bytes.empty()) {
      const std::span<std::byte> place = PlaceOf(position);
      const size_t step = std::min(place.size(), bytes.size());
      std::memcpy(place.data(), bytes.data(), step);
      bytes = bytes.subspan(step);
      position += step;
    }
    size_ = std::max(size_, end);
    return end;
  }

  int64_t End() override { return size_; }

 private:
  struct Freeing {
    void operator()(std::byte* bytes) const { Free(bytes); }
  };
  struct Chunk {
    int64_t start;
    size_t capacity;
    std::unique_ptr<std::byte, Freeing> data;
  };

  // The memory from the byte at `position` to the end of its chunk.
  std::span<std::byte> PlaceOf(int64_t position) {
    if (position < chunks_[current_].start || position >= EndOf(chunks_[current_])) {
      const auto next = std::ranges::upper_bound(chunks_, position, {}, &Chunk::start);
      current_ = next - chunks_.begin() - 1;
    }
    const Chunk& chunk = chunks_[current_];
    const size_t offset = position - chunk.start;
    return {chunk.data.get() + offset, chunk.capacity - offset};
  }
  static int64_t EndOf(const Chunk& chunk) { return chunk.start + chunk.capacity; }

  void AddChunk(size_t toWrite) {
    const size_t last = chunks_.empty() ? 0 : chunks_.back().capacity;
    const size_t capacity =
        std::min(std::max({2 * last, size_t{256}, 2 * toWrite}), VarSizePool::kMaxSize);
    std::unique_ptr<std::byte, Freeing> data(static_cast<std::byte*>(Allocate(capacity)));
    chunks_.push_back({capacity_, capacity, std::move(data)});
    capacity_ += capacity;
  }

  std::vector<Chunk, Allocator<Chunk>> chunks_;
  size_t current_ = 0;
  int64_t capacity_ = 0;
  int64_t size_ = 0;
};

}  // namespace

std::shared_ptr<Store> NewMemoryStore() {
  return std::allocate_shared<MemoryStore>(Allocator<MemoryStore>());
}

}  // namespace binder
