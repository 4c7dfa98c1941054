// RAII holders of the binder's objects. They release on destruction, so a static object must not be
// one; Lasting keeps one for the life of the library.
#pragma once

#include <cstddef>
#include <new>
#include <tuple>
#include <utility>

#include "block_allocator.h"
#include "zev.h"
#include "zev_client.h"
#include "zev_errors.h"
#include "zev_methods.h"

namespace ZEV_HIDDEN zev {

// One reference to a string atom. The text never moves while the atom lives.
class ZEVStringAtomRef {
 public:
  ZEVStringAtomRef() = default;
  explicit ZEVStringAtomRef(const char* text);         // throws CZEVError without memory
  static ZEVStringAtomRef Share(ZEVStringAtom* atom);  // adds a reference; null gives an empty one

  ZEVStringAtomRef(const ZEVStringAtomRef& other) { *this = Share(other.atom_); }
  ZEVStringAtomRef(ZEVStringAtomRef&& other) noexcept
      : atom_(std::exchange(other.atom_, nullptr)), text_(std::exchange(other.text_, nullptr)) {}
  ZEVStringAtomRef& operator=(ZEVStringAtomRef other) noexcept {
    std::swap(atom_, other.atom_);
    std::swap(text_, other.text_);
    return *this;
  }
  ~ZEVStringAtomRef();

  ZEVStringAtom* get() const { return atom_; }
  const char* Text() const { return text_; }  // null when empty

 private:
  ZEVStringAtom* atom_ = nullptr;
  const char* text_ = nullptr;
};

// One reference to a container.
class ZEVContainerRef {
 public:
  ZEVContainerRef() = default;
  // Adds a reference. Throws HVNException "invalid container" for null.
  explicit ZEVContainerRef(ZEVContainer* container);
  ZEVContainerRef(const ZEVContainerRef& other);
  ZEVContainerRef(ZEVContainerRef&& other) noexcept
      : container_(std::exchange(other.container_, nullptr)) {}
  ZEVContainerRef& operator=(ZEVContainerRef other) noexcept {
    std::swap(container_, other.container_);
    return *this;
  }
  ~ZEVContainerRef() { Reset(); }

  ZEVContainer* get() const { return container_; }
  explicit operator bool() const { return container_; }
  void Reset();

  // Drops the reference without destroying the object, as a New proc returns a container.
  ZEVContainer* Yield();

 private:
  ZEVContainer* container_ = nullptr;
};

// A container and the methods that it offers, one record for each interface in use:
//
//     TZEVContainerBase<_t_ZEVSimpleStreamInterface> stream(container);
//     Check(stream.Call<&_t_ZEVSimpleStreamInterface::Write>(bytes, length));
//
// In the font engine's form a container that lacks a method leaves the holder empty.
template <typename... Methods>
class TZEVContainerBase : public ZEVContainerRef {
 public:
  TZEVContainerBase() = default;
  explicit TZEVContainerBase(ZEVContainer* container)
      : ZEVContainerRef(container), methods_(GetMethodTable<Methods>(container)...) {
    if (!(std::get<const Methods*>(methods_) && ...)) Reset();
  }

  template <auto Method, typename... Arguments>
  auto Call(Arguments... arguments) const {
    return (MethodsOf(Method)->*Method)(get(), arguments...);
  }

 private:
  template <typename Record, typename Proc>
  const Record* MethodsOf(Proc Record::*) const {
    return std::get<const Record*>(methods_);
  }

  std::tuple<const Methods*...> methods_;
};

// A stream that can seek.
class CZEVPositionableStream
    : public TZEVContainerBase<_t_ZEVSimpleStreamInterface, _t_ZEVRewindableStreamInterface,
                               _t_ZEVPositionableStreamInterface> {
 public:
  CZEVPositionableStream() = default;
  using TZEVContainerBase::TZEVContainerBase;
  static CZEVPositionableStream NewMemoryStream();
};

// Publishes an object as a new container without references, which destroys the object by
// `release`. If this throws CZEVError, the object is destroyed too.
ZEVContainer* NewZEVFullContainer(void* object, const ZEVStringAtomRef& interfaceName,
                                  const ZEVStringAtomRef& implementation, ZEVDeleteProc* release);

struct CZEVSharedBuff {
  // If the buffer can't be made, calls `release` with `data` and throws CZEVError. The font
  // engine's form returns null instead.
  static ZEVSharedBuff* NewBuffer(size_t size, void* data = nullptr,
                                  ZEVDeleteProc* release = nullptr);
  static void* GetBuffer(ZEVSharedBuff* buffer);  // null for null
  static size_t GetSize(ZEVSharedBuff* buffer);   // 0 for null
};

// One reference to a shared buffer, whose bytes are at hand.
class TZEVSharedBuffer {
 public:
  TZEVSharedBuffer() = default;
  explicit TZEVSharedBuffer(size_t size)
      : TZEVSharedBuffer(Adopt(CZEVSharedBuff::NewBuffer(size))) {}
  static TZEVSharedBuffer Adopt(ZEVSharedBuff* buffer);  // takes the caller's reference over
  static TZEVSharedBuffer Share(ZEVSharedBuff* buffer);  // adds one

  TZEVSharedBuffer(const TZEVSharedBuffer& other) { *this = Share(other.buffer_); }
  TZEVSharedBuffer(TZEVSharedBuffer&& other) noexcept
      : buffer_(std::exchange(other.buffer_, nullptr)),
        data_(std::exchange(other.data_, nullptr)),
        size_(std::exchange(other.size_, 0)) {}
  TZEVSharedBuffer& operator=(TZEVSharedBuffer other) noexcept {
    std::swap(buffer_, other.buffer_);
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    return *this;
  }
  ~TZEVSharedBuffer();

  ZEVSharedBuff* get() const { return buffer_; }
  std::byte* data() const { return data_; }
  size_t size() const { return size_; }

 private:
  ZEVSharedBuff* buffer_ = nullptr;
  std::byte* data_ = nullptr;
  size_t size_ = 0;
};

// The binder's memory.
void* ZEVClientAllocate(size_t size);  // throws CZEVError without memory
void ZEVClientFree(void* block);

// An allocator for the containers of the standard library.
template <typename T>
using ZEVAllocator = BlockAllocator<T, ZEVClientAllocate, ZEVClientFree>;

// Keeps an object from its first use until the library ends. Declare it constinit and list it among
// the library's lazy objects.
template <typename T>
class Lasting : public LazyTerminate {
 public:
  constexpr Lasting() = default;

  T* get() const { return value_; }  // null before the first Emplace
  template <typename... Arguments>
  T& Emplace(Arguments&&... arguments) {
    Terminate();
    value_ = new (place_) T(std::forward<Arguments>(arguments)...);
    return *value_;
  }

  void Terminate() override {
    if (T* value = std::exchange(value_, nullptr)) value->~T();
  }
  void Unload() override { value_ = nullptr; }

 private:
  alignas(T) std::byte place_[sizeof(T)] = {};
  T* value_ = nullptr;
};

}  // namespace zev
