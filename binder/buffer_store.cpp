/*
 * Presents a shared buffer as a store of fixed size: reads and writes go straight to the buffer's
 * own bytes, and a reference held for the store's lifetime keeps them alive.
 */
#include <algorithm>
#include <cstring>

#include "errors.h"
#include "memory.h"
#include "shared_buffers.h"
#include "stores.h"

namespace binder {
namespace {

class BufferStore : public Store {
 public:
  explicit BufferStore(ZEVSharedBuff* buffer)
      : buffer_(buffer), bytes_(static_cast<std::byte*>(buffer->data), buffer->size) {
    AddReference(buffer);
  }
  // A copy would release the buffer a second time for one AddReference.
  BufferStore(const BufferStore&) = delete;
  BufferStore& operator=(const BufferStore&) = delete;
  ~BufferStore() override { Release(buffer_); }

  // The position must lie between 0 and the size, or subspan is undefined. In a buffer of 10
  // bytes, a read of 4 at 8 returns 2, and at 10 it returns 0.
  size_t Read(int64_t position, std::span<std::byte> bytes) override {
    const std::span<std::byte> rest = bytes_.subspan(position);
    const size_t count = std::min(rest.size(), bytes.size());
    std::copy_n(rest.begin(), count, bytes.begin());
    return count;
  }
  int64_t Write(int64_t position, std::span<const std::byte> bytes) override {
    const std::span<std::byte> rest = bytes_.subspan(position);
    // Checked before copying, so a write that doesn't fit changes nothing.
    if (rest.size() < bytes.size()) throw HVNException("writing past end of fixed size buffer");
    std::ranges::copy(bytes, rest.begin());
    return position + bytes.size();
  }
  int64_t End() override { return bytes_.size(); }

 private:
  ZEVSharedBuff* buffer_;
  std::span<std::byte> bytes_;
};

}  // namespace

std::shared_ptr<Store> NewBufferStore(ZEVSharedBuff* buffer) {
  // Required stops a null here, before the constructor reads the buffer's fields.
  return std::allocate_shared<BufferStore>(Allocator<BufferStore>(), &Required(buffer));
}

}  // namespace binder
