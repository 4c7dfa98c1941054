// A bounds-checked view of bytes that came from outside: a font table, a resource, a profile.
//
// Every read and every sub-view is checked and throws DamagedData when it reaches past the end, so
// a parser built on it needs no checks of its own for offsets and lengths. It still has to bound
// what is not a range: nesting depth, and work done for each byte read.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <span>
#include <string_view>

namespace platform {

struct DamagedData : std::exception {
  const char* what() const noexcept override { return "an offset or length points past the data"; }
};

// Numbers are in the byte order kOrder, at any alignment. The view doesn't own its bytes.
template <std::endian kOrder>
class BasicByteView {
 public:
  BasicByteView() = default;
  explicit BasicByteView(std::span<const uint8_t> bytes) : bytes_(bytes) {}
  explicit BasicByteView(std::string_view text)
      : bytes_(reinterpret_cast<const uint8_t*>(text.data()), text.size()) {}

  size_t Size() const { return bytes_.size(); }
  bool Empty() const { return bytes_.empty(); }
  std::span<const uint8_t> Bytes() const { return bytes_; }
  std::string_view Text() const { return {reinterpret_cast<const char*>(bytes_.data()), Size()}; }

  // Compared without adding: offset + length may wrap.
  bool Has(size_t offset, size_t length) const {
    return offset <= Size() && length <= Size() - offset;
  }

  BasicByteView Slice(size_t offset, size_t length) const {
    if (!Has(offset, length)) throw DamagedData();
    return BasicByteView(bytes_.subspan(offset, length));
  }

  // Everything from `offset` on.
  BasicByteView From(size_t offset) const { return Slice(offset, Size() - offset); }

  // `count` records of `recordSize` bytes. Call it before reserving memory for them: a count that
  // the data can't hold is refused here.
  BasicByteView Array(size_t offset, uint32_t count, uint32_t recordSize) const {
    return Slice(offset, size_t{count} * recordSize);
  }

  uint8_t U8(size_t offset) const { return static_cast<uint8_t>(Number(offset, 1)); }
  uint16_t U16(size_t offset) const { return static_cast<uint16_t>(Number(offset, 2)); }
  uint32_t U32(size_t offset) const { return Number(offset, 4); }
  int8_t I8(size_t offset) const { return static_cast<int8_t>(U8(offset)); }
  int16_t I16(size_t offset) const { return static_cast<int16_t>(U16(offset)); }
  int32_t I32(size_t offset) const { return static_cast<int32_t>(U32(offset)); }

  // An unsigned number of `length` bytes, at most four.
  uint32_t Number(size_t offset, size_t length) const {
    const uint8_t* bytes = Slice(offset, length).bytes_.data();
    uint32_t value = 0;
    for (size_t i = 0; i < length; ++i) {
      value = value << 8 | bytes[kOrder == std::endian::big ? i : length - 1 - i];
    }
    return value;
  }

 private:
  std::span<const uint8_t> bytes_;
};

using ByteView = BasicByteView<std::endian::big>;
using LittleEndianView = BasicByteView<std::endian::little>;

}  // namespace platform
