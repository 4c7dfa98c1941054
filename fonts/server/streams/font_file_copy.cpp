// An sfnt file; numbers are big-endian:
//
//   header   0  u32  version     4  u16  number of tables     6  three u16 for a binary search
//   entry    0  u32  tag         4  u32  checksum             8  u32  offset     12  u32  length
//   tables   each padded to four bytes
//
// In a collection the offsets count from the start of the file, and members may share tables.
#include "font_file_copy.h"

#include <optional>

#include "byte_view.h"
#include "engine_status.h"
#include "sfnt.h"

namespace kerjet {
namespace {

using platform::ByteView;

constexpr size_t kHeaderSize = 12, kEntrySize = 16;
constexpr size_t kChecksumAdjustment = 8;  // its place in 'head'
constexpr uint32_t kChecksumOfFile = 0xB1B0AFBA;

void PutU32(Vector<uint8_t>& bytes, size_t at, uint32_t value) {
  for (size_t i = 0; i < 4; ++i) bytes[at + i] = static_cast<uint8_t>(value >> (24 - 8 * i));
}

void AdjustChecksum(Vector<uint8_t>& bytes, size_t at) {
  PutU32(bytes, at, 0);
  const ByteView file{std::span<const uint8_t>(bytes)};
  uint32_t sum = 0;
  for (size_t i = 0; i < file.Size(); i += 4) sum += file.U32(i);
  PutU32(bytes, at, kChecksumOfFile - sum);
}

Vector<uint8_t> CopyMember(ByteView collection, size_t offset) {
  const ByteView directory =
      collection.Slice(offset, kHeaderSize + kEntrySize * collection.U16(offset + 4));
  Vector<uint8_t> bytes(directory.Bytes().begin(), directory.Bytes().end());
  std::optional<size_t> adjustment;
  for (size_t entry = kHeaderSize; entry < directory.Size(); entry += kEntrySize) {
    const ByteView table = collection.Slice(directory.U32(entry + 8), directory.U32(entry + 12));
    // Only tables that overlap can add up to more than the collection.
    if (bytes.size() + table.Size() > 2 * collection.Size()) throw StatusError(Status::BadFont);
    if (directory.U32(entry) == "head"_tag && table.Has(kChecksumAdjustment, 4))
      adjustment = bytes.size() + kChecksumAdjustment;
    PutU32(bytes, entry + 8, bytes.size());
    bytes.insert(bytes.end(), table.Bytes().begin(), table.Bytes().end());
    bytes.resize((bytes.size() + 3) / 4 * 4);
  }
  if (adjustment) AdjustChecksum(bytes, *adjustment);
  return bytes;
}

}  // namespace

Ref<FontData> StandaloneFontFile(const FontRecord& record) {
  Ref<FontData> data = OpenFontData(record);
  if (!data || record.offset == 0) return data;
  return FontData::FromBytes(CopyMember(ByteView(data->Bytes()), record.offset));
}

}  // namespace kerjet
