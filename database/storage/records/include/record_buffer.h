// A record as cursors, expressions and tables hold it: one block of bytes.
//
//   null bitmap     (field count + 7) / 8 bytes; bit n set: field n is NULL (IsBitSet)
//   field data      each field at its TKRVFieldDef::MemoryOffset, in the form of its base type
//   record ID       6 bytes: where the record is stored
//   bookmark flag   1 byte, the data set's; 3 after the cursor inserted the record
//   calculated      as many bytes as the data set asks for
//
// Fields are read where they lie: an expression remembers a column's number, offset and type once,
// and then looks into one buffer after the other.
#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>

#include "bits_array.h"
#include "memory_manager.h"

namespace krv {

// Names a record of a table for as long as the record exists. What the two numbers mean is the
// engine's business: on disk a page and a slot in it.
struct TKRVRecordID {
  static constexpr size_t kSize = 6;

  int32_t Page = 0;
  uint16_t Slot = 0;

  static TKRVRecordID Read(const std::byte* bytes) {
    TKRVRecordID id;
    std::memcpy(&id.Page, bytes, 4);
    std::memcpy(&id.Slot, bytes + 4, 2);
    return id;
  }
  void Write(std::byte* bytes) const {
    std::memcpy(bytes, &Page, 4);
    std::memcpy(bytes + 4, &Slot, 2);
  }

  auto operator<=>(const TKRVRecordID&) const = default;
};

// Owns the bytes of one record buffer, and nothing else. A buffer that held BLOB values must be
// freed by TKRVLocalCursor::FreeRecordBuffer.
using OwnedRecord = EngineBytes;

inline constexpr size_t NullBitmapSize(size_t fieldCount) { return (fieldCount + 7) / 8; }

}  // namespace krv
