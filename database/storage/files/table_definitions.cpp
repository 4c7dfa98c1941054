/*
 * Turns the bytes of a definitions file into fields, indexes and constraints, and prepares indexes
 * for storing. Two properties of index columns are hidden in other values: the present order of
 * wide text in the column's name, and amounts without traces in its size. ReadColumn decodes what
 * MakeStoredIndexes encodes, so the two must change together. TKnownTableDefinitions keeps parsed
 * results by the stored bytes.
 */
#include "table_definitions.h"

#include <algorithm>
#include <charconv>
#include <string>
#include <string_view>

#include "krv_exception.h"
#include "native_errors.h"
#include "stream.h"

namespace krv {

namespace {

// Begins the stored name of such a column; the field's ID follows. Older programs show it in their
// error.
constexpr std::string_view kNewerColumn = "\1of a newer version, #";

// Stored as MaxIndexedSize of a column whose amounts were all stored without traces (see MayHaveTraces). To older
// programs it is as good as any other size that the 8 bytes of an amount don't exceed.
constexpr int32_t kSizeWithoutTraces = 9;

bool IsAmount(const TKRVFieldDef* field) { return field && field->Type == BaseType::Currency; }

void ReadColumn(TKRVIndexColumn& column, const TKRVFieldDefs& fields) {
  if (!column.Name.starts_with(kNewerColumn)) {
    const TKRVFieldDef* const field = fields.FindByName(column.Name);
    column.HasOlderOrder = field && IsBaseWideStringType(field->Type);
    column.MayHaveTraces = IsAmount(field) && column.MaxIndexedSize != kSizeWithoutTraces;
    // Restores the default, which MakeStoredIndexes looks for when it stores the mark again.
    if (IsAmount(field) && !column.MayHaveTraces)
      column.MaxIndexedSize = TKRVIndexColumn().MaxIndexedSize;
    return;
  }
  const char* const end = column.Name.data() + column.Name.size();
  // A name ending in #12 leads to the field with ID 12. Without digits, the ID stays 0; if no
  // field has it, the stored name remains.
  int32_t id = 0;
  std::from_chars(column.Name.data() + kNewerColumn.size(), end, id);
  if (const TKRVFieldDef* const field = fields.FindByObjectID(id)) column.Name = field->Name;
}

}  // namespace

TKRVIndexDefs MakeStoredIndexes(TKRVIndexDefs indexes, const TKRVFieldDefs& fields) {
  for (TKRVIndexDef& index : indexes)
    for (TKRVIndexColumn& column : index.Columns) {
      const TKRVFieldDef* const field = fields.FindByName(column.Name);
      if (field && IsBaseWideStringType(field->Type) && !column.HasOlderOrder)
        column.Name = std::string(kNewerColumn) + std::to_string(field->ObjectID);
      // Another size than the default is kept, and ReadColumn will then assume that there may be
      // traces.
      if (IsAmount(field) && !column.MayHaveTraces &&
          column.MaxIndexedSize == TKRVIndexColumn().MaxIndexedSize)
        column.MaxIndexedSize = kSizeWithoutTraces;
    }
  return indexes;
}

TTableDefinitions::TTableDefinitions(std::vector<std::byte> content) {
  TKRVMemoryStream stream(std::move(content));
  // The order is that of the file, and ReadColumn needs the fields.
  Fields.LoadFromStream(stream);
  Indexes.LoadFromStream(stream);
  for (TKRVIndexDef& index : Indexes)
    for (TKRVIndexColumn& column : index.Columns) ReadColumn(column, Fields);
  Constraints.LoadFromStream(stream);
  if (Fields.IsEmpty())
    throw EKRVException(errors::DiskTableWithoutFields,
                        "Error creating table - no fields were specified");
  RecordsRoot = LoadValue<int32_t>(stream, errors::LoadTableRoots);
  BlobsRoot = LoadValue<int32_t>(stream, errors::LoadTableRoots);
}

int32_t TTableDefinitions::LargestID() const {
  int32_t largest = 0;
  const auto add = [&](const auto& definitions) {
    for (const auto& definition : definitions) largest = std::max(largest, definition.ObjectID);
  };
  add(Fields);
  add(Indexes);
  add(Constraints);
  return largest;
}

const TTableDefinitions& TKnownTableDefinitions::Parse(TStoredContent file) {
  constexpr size_t kMost = 16;
  const auto found = std::ranges::find(known_, file, &TKnown::File);
  if (found != known_.end()) return found->Definitions;
  // Unpacks a copy, since the packed bytes are kept for comparison. A damaged file throws here,
  // before known_ changes.
  TTableDefinitions definitions(TStoredContent(file).Unpack());
  largestID_ = std::max(largestID_, definitions.LargestID());
  // Drops what was parsed first, even if it was used since. Its IDs still count in largestID_.
  if (known_.size() == kMost) known_.pop_front();
  return known_.emplace_back(TKnown{std::move(file), std::move(definitions)}).Definitions;
}

}  // namespace krv
