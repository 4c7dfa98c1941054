// Whole numbers of any width, read where they lie.
#pragma once

#include <cstdint>
#include <cstring>

#include "sql_types.h"

namespace krv {

template <class T>
T LoadField(const std::byte* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

// Reads a value of an integer type, a Date or a Time.
inline int64_t LoadInteger(BaseType type, const std::byte* bytes) {
  switch (type) {
    case BaseType::ShortInt:
      return LoadField<int8_t>(bytes);
    case BaseType::SmallInt:
      return LoadField<int16_t>(bytes);
    case BaseType::LargeInt:
      return LoadField<int64_t>(bytes);
    case BaseType::Byte:
      return LoadField<uint8_t>(bytes);
    case BaseType::Word:
      return LoadField<uint16_t>(bytes);
    case BaseType::Cardinal:
      return LoadField<uint32_t>(bytes);
    default:
      return LoadField<int32_t>(bytes);
  }
}

}  // namespace krv
