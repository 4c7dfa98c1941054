// The binder's own streams: a position in a store.

#include <utility>

#include "errors.h"
#include "memory.h"
#include "stores.h"
#include "streams.h"

namespace binder {
namespace {

// Several streams may share one store, which lives as long as the last of them; each moves only
// its own position.
class ZEVStoreStream : public Stream {
 public:
  explicit ZEVStoreStream(std::shared_ptr<Store> store, int64_t position = 0)
      : store_(std::move(store)), position_(position) {}

  size_t Read(std::span<std::byte> bytes) override {
    const size_t count = store_->Read(position_, bytes);
    position_ += count;
    return count;
  }
  void Write(std::span<const std::byte> bytes) override {
    // The store tells where the writing ended, since an appending file writes at its end and not
    // at the position given. If it throws, the position stays.
    position_ = store_->Write(position_, bytes);
  }
  // The copy reads the same store but starts at 0, wherever this stream stands.
  ZEVContainer* CreateIndependentlyRewindable() override { return Publish(store_, 0); }
  ZEVContainer* CreateIndependentlyPositionable() override { return Publish(store_, 0); }
  void Rewind() override { position_ = 0; }
  int64_t Mark() override { return position_; }

  void Seek(int32_t offset, int32_t origin) override {
    int64_t base = 0;
    switch (origin) {
      case ZEVSeekFromStart:
        break;
      case ZEVSeekFromHere:
        base = position_;
        break;
      case ZEVSeekFromEnd:
        base = store_->End();
        break;
      default:
        throw HVNException("Invalid seek origin");
    }
    // The sum is made in 64 bits and checked before it is stored, so a refused seek moves nothing.
    // From position 100, an offset of -30 from here gives 70. For a store with the default check,
    // the end itself is valid, one byte beyond it is not.
    if (!store_->IsValidPosition(base + offset)) throw HVNException("invalid stream position");
    position_ = base + offset;
  }

  static ZEVContainer* Publish(std::shared_ptr<Store> store, int64_t position) {
    return NewStreamContainer(New<ZEVStoreStream>(std::move(store), position),
                              StreamKind::Positionable);
  }

 private:
  std::shared_ptr<Store> store_;
  int64_t position_;
};

}  // namespace

ZEVContainer* NewMemoryStream() { return ZEVStoreStream::Publish(NewMemoryStore(), 0); }

ZEVContainer* NewBufferStream(ZEVSharedBuff* buffer) {
  return ZEVStoreStream::Publish(NewBufferStore(buffer), 0);
}

ZEVContainer* NewFileStream(const char* name, const char* mode) {
  OpenedFile file = NewFileStore(name, mode);
  return ZEVStoreStream::Publish(std::move(file.store), file.position);
}

}  // namespace binder
