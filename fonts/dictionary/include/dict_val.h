// The values of a font dictionary. Fonts may share them, so a stored value doesn't change.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>

#include "atom.h"
#include "fixed_point.h"
#include "kerjet.h"
#include "ref_counted.h"

namespace kerjet {

// Objects of the engine (programs, tables) derive from this class and leave Data as it is: they
// have nothing for a host to copy.
class DictVal : public RefCounted {
 public:
  virtual std::span<const std::byte> Data() const { return {}; }

  size_t GetDataLength() const { return Data().size(); }
  const void* GetData() const { return Data().data(); }
  void CopyData(void* buffer) const {
    if (GetDataLength()) std::memcpy(buffer, GetData(), GetDataLength());
  }

  // The data as the elements that they were made of.
  template <typename T>
  std::span<const T> As() const {
    return {static_cast<const T*>(GetData()), GetDataLength() / sizeof(T)};
  }
};

template <typename T>
class ScalarObj final : public DictVal {
 public:
  explicit ScalarObj(const T& content) : value(content) {}
  std::span<const std::byte> Data() const override { return std::as_bytes(std::span(&value, 1)); }

  const T value;
};

template <typename T>
class ArrayObj final : public DictVal {
 public:
  explicit ArrayObj(Vector<T> content) : items(std::move(content)) {}
  explicit ArrayObj(std::span<const T> content) : items(content.begin(), content.end()) {}
  std::span<const std::byte> Data() const override { return std::as_bytes(std::span(items)); }

  const Vector<T> items;
};

using StringAtomObj = ScalarObj<Atom>;
using IntObj = ScalarObj<int32_t>;
using FixedObj = ScalarObj<Fixed>;
using VoidPtrObj = ScalarObj<const void*>;
using WinLOGFONTObj = ScalarObj<KJLogFont>;
using IntArrayObj = ArrayObj<int32_t>;
using FixedArrayObj = ArrayObj<Fixed>;
using ByteArrayObj = ArrayObj<uint8_t>;
using AtomArrayObj = ArrayObj<Atom>;  // a list of names ends with an item that is no atom
using PtrArrayObj = ArrayObj<const void*>;

}  // namespace kerjet
