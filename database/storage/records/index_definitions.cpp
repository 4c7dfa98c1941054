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

#include "names.h"
#include "native_errors.h"
#include "stream.h"

namespace krv {

void TKRVIndexDef::LoadFromStream(TKRVStream& stream) {
  LoadBase(stream);
  // The value goes unused; reading it only moves the stream past the byte that SaveToStream writes
  // as 0.
  LoadValue<uint8_t>(stream, errors::LoadIndexKind);
  Unique = LoadValue<uint8_t>(stream, errors::LoadIndexUnique) != 0;
  Primary = LoadValue<uint8_t>(stream, errors::LoadIndexPrimary) != 0;
  const auto count = LoadValue<int32_t>(stream, errors::LoadIndexColumnCount);
  RootPageNo = LoadValue<int32_t>(stream, errors::LoadIndexRootPage);
  // A definition that is loaded again keeps none of its former columns, and a count of 0 or less
  // leaves it with none.
  Columns.clear();
  for (int32_t i = 0; i < count; ++i) {
    TKRVIndexColumn& column = Columns.emplace_back();
    std::string name(LoadValue<uint8_t>(stream, errors::LoadIndexColumnNameSize), '\0');
    LoadDataFromStream(std::as_writable_bytes(std::span(name)), stream,
                       errors::LoadIndexColumnName);
    column.Name = TextToUtf8(name);
    column.Descending = LoadValue<uint8_t>(stream, errors::LoadIndexColumnDescending) != 0;
    column.CaseInsensitive =
        LoadValue<uint8_t>(stream, errors::LoadIndexColumnCaseInsensitive) != 0;
    column.MaxIndexedSize = LoadValue<int32_t>(stream, errors::LoadIndexColumnSize);
  }
  Temporary = false;
}

void TKRVIndexDef::SaveToStream(TKRVStream& stream) const {
  SaveBase(stream);
  SaveValue(uint8_t{0}, stream, errors::SaveIndexKind);
  SaveValue(StoredFlag(Unique), stream, errors::SaveIndexUnique);
  SaveValue(StoredFlag(Primary), stream, errors::SaveIndexPrimary);
  SaveValue(static_cast<int32_t>(Columns.size()), stream, errors::SaveIndexColumnCount);
  SaveValue(RootPageNo, stream, errors::SaveIndexRootPage);
  for (const TKRVIndexColumn& column : Columns) {
    const std::string name = GetStoredName(column.Name);
    // The size is that of the stored form, which can differ from the length of Name in UTF-8, and
    // it goes into one byte.
    SaveValue(static_cast<uint8_t>(name.size()), stream, errors::SaveIndexColumnNameSize);
    SaveDataToStream(std::as_bytes(std::span(name)), stream, errors::SaveIndexColumnName);
    SaveValue(StoredFlag(column.Descending), stream, errors::SaveIndexColumnDescending);
    SaveValue(StoredFlag(column.CaseInsensitive), stream, errors::SaveIndexColumnCaseInsensitive);
    SaveValue(column.MaxIndexedSize, stream, errors::SaveIndexColumnSize);
  }
}

// MaxIndexedSize takes no part, so columns that differ only in it sort alike.
bool TKRVIndexColumn::SortsLike(const TKRVIndexColumn& other) const {
  return Descending == other.Descending && CaseInsensitive == other.CaseInsensitive &&
         EqualIgnoringCase(Name, other.Name);
}

TKRVIndexDef& TKRVIndexDefs::AddIndexDef(std::string_view name,
                                         std::vector<TKRVIndexColumn> columns) {
  TKRVIndexDef def;
  def.Name = name;
  def.Columns = std::move(columns);
  return Add(std::move(def));
}

// Finds the first definition for the session whose leading columns sort like the wanted ones, in
// the same sequence. Columns a, b are served by an index on a, b, c, but not by one on b, a or on
// a alone. An empty list matches the first definition that is for the session.
std::optional<int32_t> TKRVIndexDefs::FindMatchingIndex(std::span<const TKRVIndexColumn> columns,
                                                        TKRVSessionID session) const {
  const auto isSame = [&](const TKRVIndexColumn& wanted, const TKRVIndexColumn& column) {
    // The address tells the last wanted column, so the parameters must stay references. Only in
    // that last place may a column have MayHaveTraces set, while HasOlderOrder rules it out in any
    // place.
    const bool isLast = &wanted == &columns.back();
    return !column.HasOlderOrder && (isLast || !column.MayHaveTraces) && column.SortsLike(wanted);
  };
  for (const TKRVIndexDef& def : items_) {
    // The test of the size also keeps std::equal from reading behind the end of def.Columns.
    if (def.Columns.size() < columns.size() || !def.IsFor(session)) continue;
    if (std::equal(columns.begin(), columns.end(), def.Columns.begin(), isSame))
      return def.ObjectID;
  }
  return {};
}

// The field may stand anywhere in a unique or primary index: with one on a, b the answer for b is
// true, although b alone may repeat.
bool TKRVIndexDefs::HasUniqueWith(std::string_view field) const {
  return std::ranges::any_of(items_, [&](const TKRVIndexDef& def) {
    return (def.Unique || def.Primary) &&
           std::ranges::any_of(def.Columns, [&](const TKRVIndexColumn& column) {
             return EqualIgnoringCase(column.Name, field);
           });
  });
}

void TKRVIndexDefs::LoadFromStream(TKRVStream& stream) {
  Clear();
  for (int32_t left = LoadValue<int32_t>(stream, errors::LoadConstraintCount); left > 0; --left)
    Add().LoadFromStream(stream);
}

void TKRVIndexDefs::SaveToStream(TKRVStream& stream) const {
  // The count comes first in the stream, so it must leave out just what the loop leaves out: of
  // three definitions with one temporary, 2 is written and two follow.
  const auto stored = std::ranges::count(items_, false, &TKRVIndexDef::Temporary);
  SaveValue(static_cast<int32_t>(stored), stream, errors::SaveIndexCount);
  for (const TKRVIndexDef& def : items_)
    if (!def.Temporary) def.SaveToStream(stream);
}

}  // namespace krv
