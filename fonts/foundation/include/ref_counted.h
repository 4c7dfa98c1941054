// Reference counting: shared ownership through a count in the object itself.
#pragma once

#include <concepts>
#include <cstddef>
#include <utility>

#include "engine_memory.h"

namespace kerjet {

// A new object has one reference, which its maker owns.
class RefCounted : public Allocated {
 public:
  RefCounted() = default;
  RefCounted(const RefCounted&) = delete;
  RefCounted& operator=(const RefCounted&) = delete;

  void AddRef() const { ++references_; }
  void Release() const noexcept;  // deletes the object with its last reference
  size_t References() const { return references_; }

 protected:
  virtual ~RefCounted() = default;

 private:
  mutable size_t references_ = 1;
};

// Smart pointer that holds one reference, or none.
template <typename T>
class Ref {
 public:
  Ref() = default;
  Ref(std::nullptr_t) {}
  static Ref Adopt(T* object) {  // takes the caller's reference over
    Ref ref;
    ref.object_ = object;
    return ref;
  }
  static Ref Share(T* object) {  // adds one
    if (object) object->AddRef();
    return Adopt(object);
  }

  Ref(const Ref& other) : Ref(Share(other.object_)) {}
  Ref(Ref&& other) noexcept : object_(other.Yield()) {}
  template <std::derived_from<T> Derived>
  Ref(Ref<Derived> other) : object_(other.Yield()) {}
  Ref& operator=(Ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Ref() {
    if (object_) object_->Release();
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_; }
  bool operator==(const Ref&) const = default;

  T* Yield() { return std::exchange(object_, nullptr); }  // the caller takes the reference

 private:
  T* object_ = nullptr;
};

template <typename T, typename... Arguments>
Ref<T> MakeRef(Arguments&&... arguments) {
  return Ref<T>::Adopt(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace kerjet
