// A directory                              A collection
//
//   offset  size  content                    offset  size  content
//        0     4  version                         0     4  "ttcf"
//        4     2  number of tables                4     4  version
//        6     6  aids for searching              8     4  number of fonts
//       12  16 n  tag, checksum,                 12   4 n  offsets of their directories
//                 offset, length
//
// All offsets count from the start of the file, in collections too.

#include "sfnt.h"

#include <algorithm>

namespace kerjet {
namespace {

using platform::ByteView;

constexpr size_t kHeaderSize = 12;
constexpr size_t kEntrySize = 16;

}  // namespace

Sfnt::Sfnt(ByteView file, size_t offset)
    : file_(file), entries_(file.Array(offset + kHeaderSize, file.U16(offset + 4), kEntrySize)) {}

bool Sfnt::StartsAt(ByteView file, size_t offset) {
  if (!file.Has(offset, kHeaderSize)) return false;
  const uint32_t version = file.U32(offset);
  return version == 0x00010000 || version == "true"_tag || version == "OTTO"_tag ||
         version == "typ1"_tag;
}

Sfnt::Extent Sfnt::Locate(uint32_t tag) const {
  // Directories should be sorted, but not all are.
  for (size_t entry = 0; entry < entries_.Size(); entry += kEntrySize) {
    if (entries_.U32(entry) == tag) return {entries_.U32(entry + 8), entries_.U32(entry + 12)};
  }
  return {};
}

ByteView Sfnt::Table(uint32_t tag) const {
  const auto [offset, length] = Locate(tag);
  if (length == 0 || offset > file_.Size()) return {};
  return file_.Slice(offset, std::min(length, file_.Size() - offset));
}

Vector<uint32_t> CollectionOffsets(ByteView file) {
  if (file.Size() < kHeaderSize || file.U32(0) != "ttcf"_tag) return {};
  const size_t count = file.U32(8);
  // Each font needs its offset and the header of a directory.
  if (!file.Has(kHeaderSize, count * (4 + kHeaderSize))) return {};
  Vector<uint32_t> offsets(count);
  for (size_t i = 0; i < count; ++i) offsets[i] = file.U32(kHeaderSize + 4 * i);
  return offsets;
}

}  // namespace kerjet
