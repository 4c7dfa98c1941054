// Two short reads give a table: one of the directory, one of the table itself. Streams, and files
// whose directory isn't found that way, are opened as a whole.
#include "sfnt_table_reader.h"

#include <algorithm>
#include <array>
#include <optional>

#include "font_container.h"

namespace kerjet {
namespace {

using platform::ByteView;

constexpr size_t kUsualDirectoryRoom = 1024;  // holds 63 tables

std::optional<Vector<uint8_t>> ReadFromFile(const FontRecord& record, uint32_t tag,
                                            size_t limit) try {
  KJFile file;
  if (record.stream || !file.Open(record.outlinePath.c_str())) return std::nullopt;
  std::array<uint8_t, kUsualDirectoryRoom> buffer;
  file.Seek(record.offset);
  const ByteView directory{std::span(buffer).first(file.Read(buffer))};
  if (!Sfnt::StartsAt(directory, 0)) return std::nullopt;

  const auto [offset, length] = Sfnt(directory).Locate(tag);
  Vector<uint8_t> table(std::min(length, limit));
  file.Seek(offset);
  table.resize(file.Read(table));
  return table;
} catch (const platform::DamagedData&) {
  return std::nullopt;
}

}  // namespace

Vector<uint8_t> ReadSfntTable(const FontRecord& record, uint32_t tag, size_t limit) {
  if (!record.isSfnt) return {};
  if (auto table = ReadFromFile(record, tag, limit)) return std::move(*table);
  const Ref<FontData> data = OpenFontData(record);
  if (!data) return {};
  const auto table =
      FontContainer(ByteView(data->Bytes()), record.offset).tables.Table(tag).Bytes();
  return {table.begin(), table.begin() + std::min(table.size(), limit)};
}

}  // namespace kerjet
