// A list is its count (4 bytes) and the definitions. A definition, after its name and ID:
//
//   1  0
//   1  unique
//   1  primary
//   4  number of columns
//   4  page number of the root
//      for each column:
//   1  n, the size of the field's name
//   n  the name
//   1  descending
//   1  case-insensitive
//   4  how many leading bytes of the field a key holds

#include "index_definitions.h"

#include <algorithm>

#include "stream.h"

namespace krv {

void TKRVIndexDef::LoadFromStream(TKRVStream& stream) {
  LoadBase(stream);
  LoadValue<uint8_t>(stream, 10349);
  Unique = LoadValue<uint8_t>(stream, 10350) != 0;
  Primary = LoadValue<uint8_t>(stream, 10351) != 0;
  const auto count = LoadValue<int32_t>(stream, 10352);
  RootPageNo = LoadValue<int32_t>(stream, 10353);
  Columns.clear();
  for (int32_t i = 0; i < count; ++i) {
    TKRVIndexColumn& column = Columns.emplace_back();
    column.Name.resize(LoadValue<uint8_t>(stream, 10358));
    LoadDataFromStream(std::as_writable_bytes(std::span(column.Name)), stream, 10359);
    column.Descending = LoadValue<uint8_t>(stream, 10360) != 0;
    column.CaseInsensitive = LoadValue<uint8_t>(stream, 10361) != 0;
    column.MaxIndexedSize = LoadValue<int32_t>(stream, 20168);
  }
  Temporary = false;
}

void TKRVIndexDef::SaveToStream(TKRVStream& stream) const {
  SaveBase(stream);
  SaveValue(uint8_t{0}, stream, 10344);
  SaveValue(StoredFlag(Unique), stream, 10345);
  SaveValue(StoredFlag(Primary), stream, 10346);
  SaveValue(static_cast<int32_t>(Columns.size()), stream, 10347);
  SaveValue(RootPageNo, stream, 10348);
  for (const TKRVIndexColumn& column : Columns) {
    const std::string_view name = std::string_view(column.Name).substr(0, kMaxNameSize);
    SaveValue(static_cast<uint8_t>(name.size()), stream, 10354);
    SaveDataToStream(std::as_bytes(std::span(name)), stream, 10355);
    SaveValue(StoredFlag(column.Descending), stream, 10356);
    SaveValue(StoredFlag(column.CaseInsensitive), stream, 10357);
    SaveValue(column.MaxIndexedSize, stream, 20169);
  }
}

TKRVIndexDef& TKRVIndexDefs::AddIndexDef(std::string_view name,
                                         std::vector<TKRVIndexColumn> columns) {
  TKRVIndexDef def;
  def.Name = name;
  def.Columns = std::move(columns);
  return Add(std::move(def));
}

std::optional<int32_t> TKRVIndexDefs::FindMatchingIndex(std::span<const TKRVIndexColumn> columns,
                                                        int32_t session) const {
  const auto isSame = [](const TKRVIndexColumn& wanted, const TKRVIndexColumn& column) {
    return wanted.Descending == column.Descending &&
           wanted.CaseInsensitive == column.CaseInsensitive &&
           EqualIgnoringCase(wanted.Name, column.Name);
  };
  for (const TKRVIndexDef& def : items_) {
    if (def.Columns.size() < columns.size() || !def.IsFor(session)) continue;
    if (std::equal(columns.begin(), columns.end(), def.Columns.begin(), isSame))
      return def.ObjectID;
  }
  return {};
}

void TKRVIndexDefs::LoadFromStream(TKRVStream& stream) {
  Clear();
  for (int32_t left = LoadValue<int32_t>(stream, 10159); left > 0; --left)
    Add().LoadFromStream(stream);
}

void TKRVIndexDefs::SaveToStream(TKRVStream& stream) const {
  const auto stored = std::ranges::count(items_, false, &TKRVIndexDef::Temporary);
  SaveValue(static_cast<int32_t>(stored), stream, 10343);
  for (const TKRVIndexDef& def : items_)
    if (!def.Temporary) def.SaveToStream(stream);
}

}  // namespace krv
