// The cursor's operations that need no table: access to fields, filters and ranges.

#include "cursor.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "btree_record_index.h"
#include "column_names.h"
#include "native_errors.h"
#include "record_fields.h"
#include "table_data.h"
#include "table_scan.h"

namespace krv {
namespace {

// The number is unsigned, so a negative one converted on the way in becomes huge and is refused as
// well.
void CheckFieldNo(size_t field, const TKRVFieldDefs& fields, int32_t code) {
  if (field >= fields.GetCount())
    throw EKRVException::CreateFmt(code, "Invalid field number - FieldNo = %d, FieldCount = %d",
                                   field, fields.GetCount());
}

// Copies through local variables, since a field in a record needn't be aligned for its type.
template <class To, class From>
void Convert(std::byte* to, const std::byte* from) {
  From given;
  std::memcpy(&given, from, sizeof given);
  const auto converted = static_cast<To>(given);
  std::memcpy(to, &converted, sizeof converted);
}

// The processor's 10-byte number is what long double has in its first 10 bytes.
void WidenExtended(std::byte* to, const std::byte* from) {
  // The zero fills the bytes of long double beyond the ten that are copied.
  long double given = 0;
  std::memcpy(&given, from, 10);
  const auto converted = static_cast<double>(given);
  std::memcpy(to, &converted, sizeof converted);
}
void NarrowExtended(std::byte* to, const std::byte* from) {
  double given;
  std::memcpy(&given, from, sizeof given);
  const long double converted = given;
  // Only ten bytes are written; the full size of long double would run into whatever follows the
  // field.
  std::memcpy(to, &converted, 10);
}

}  // namespace

std::string_view GetCursorStatusText(int32_t status) {
  static constexpr std::array<std::string_view, 16> kTexts = {
      "",
      "Error adding record",
      "Error updating record",
      "Error deleting record",
      "Error updating record - record was modified by other process",
      "Error deleting record - record was modified by other process",
      "Error updating record - record was deleted by other process",
      "Error deleting record - record was deleted by other process",
      "",
      "Cannot update record in temporary mode",
      "Cannot delete record in temporary mode",
      "Cannot cancel operation in temporary mode",
      "Record is locked",
      "Table is locked. Somebody else has been using it for too long: try again later",
      "This connection is editing another record of the table: post or cancel that first",
      "This program is editing the record itself: post or cancel that first",
  };
  // Codes are negative, and their negation is the index: -4 gives the text on a record modified by
  // another process. Widening first keeps the lowest int32_t from overflowing. A positive status
  // such as 1 becomes a huge index and gets an empty text.
  const auto i = static_cast<size_t>(-static_cast<int64_t>(status));
  return i < kTexts.size() ? kTexts[i] : std::string_view();
}

TKRVCursor::TKRVCursor() : positionCache_(std::make_unique<TKRVIndexPositionCache>()) {}
TKRVCursor::~TKRVCursor() = default;

// Fields

void TKRVCursor::GetFieldValue(TKRVVariant& value, size_t field, bool byTableField) const {
  // Numbers count the shown fields unless byTableField is set. If the projection shows table
  // fields 4 and 2, shown field 0 is translated to 4.
  if (!byTableField) {
    CheckFieldNo(field, FieldDefs, errors::ShownFieldBeyondEnd);
    field = FieldDefs[field].TableFieldNo;
  }
  CheckFieldNo(field, TableFieldDefs, errors::TableFieldBeyondEnd);
  ReferToField(RecordBuffer, field, TableFieldDefs[field], value);
}

void TKRVCursor::SetFieldValue(const TKRVVariant& value, size_t field, std::byte* record,
                               bool byTableField) {
  if (!byTableField) {
    CheckFieldNo(field, FieldDefs, errors::ShownFieldIndexBeyondEnd);
    field = FieldDefs[field].TableFieldNo;
  }
  CheckFieldNo(field, TableFieldDefs, errors::TableFieldIndexBeyondEnd);
  StoreField(record ? record : RecordBuffer, field, TableFieldDefs[field], value);
}

// Returns false for null and leaves the buffer as it was. Without a buffer it only tells whether
// there is a value, and for a BLOB nothing is copied either.
bool TKRVCursor::GetFieldData(size_t field, std::byte* value, const std::byte* record) const {
  CheckFieldNo(field, FieldDefs, errors::ReadFieldBeyondEnd);
  if (!record) throw EKRVException(errors::CursorFieldBeyondEnd, "Nil pointer occured");
  const auto fieldNo = static_cast<size_t>(FieldDefs[field].TableFieldNo);
  const TKRVFieldDef& def = TableFieldDefs[fieldNo];
  if (IsBitSet(fieldNo, record)) return false;
  if (!value || IsBaseBlobType(def.Type)) return true;
  const std::byte* const stored = record + def.MemoryOffset;
  // Some types are handed out wider than they are stored, so the buffer needs 2 bytes for ShortInt
  // and 8 for Cardinal, Single and Extended. The others take the field's MemorySize. SetFieldData
  // does the reverse and must match case by case.
  switch (def.Type) {
    case BaseType::ShortInt:
      Convert<int16_t, int8_t>(value, stored);
      break;
    case BaseType::Cardinal:
      Convert<int64_t, uint32_t>(value, stored);
      break;
    case BaseType::Single:
      Convert<double, float>(value, stored);
      break;
    case BaseType::Extended:
      WidenExtended(value, stored);
      break;
    default:
      std::memcpy(value, stored, def.MemorySize);
  }
  return true;
}

void TKRVCursor::SetFieldData(size_t field, const std::byte* value, std::byte* record) {
  CheckFieldNo(field, FieldDefs, errors::WriteFieldBeyondEnd);
  const auto fieldNo = static_cast<size_t>(FieldDefs[field].TableFieldNo);
  const TKRVFieldDef& def = TableFieldDefs[fieldNo];
  std::byte* const stored = record + def.MemoryOffset;
  const bool isText = IsBaseStringType(def.Type);
  const size_t characterSize = IsBaseWideStringType(def.Type) ? 2 : 1;
  // A text whose first character is zero counts as null, so an empty string is stored as null. A
  // wide character is zero only if both its bytes are.
  const bool isNull =
      !value || (isText && std::all_of(value, value + characterSize,
                                       [](std::byte byte) { return byte == std::byte{0}; }));
  SetBitValue(isNull, fieldNo, record);
  // A null leaves the old bytes in place, as the bit alone decides. For a BLOB only the bit is
  // changed here.
  if (isNull || IsBaseBlobType(def.Type)) return;
  switch (def.Type) {
    case BaseType::ShortInt:
      Convert<int8_t, int16_t>(stored, value);
      break;
    case BaseType::Cardinal:
      Convert<uint32_t, int64_t>(stored, value);
      break;
    case BaseType::Single:
      Convert<float, double>(stored, value);
      break;
    case BaseType::Extended:
      NarrowExtended(stored, value);
      break;
    default:
      // The whole field is copied, so the caller's buffer must have MemorySize bytes even for a
      // short text.
      std::memcpy(stored, value, def.MemorySize);
      // Ends a text that fills the field. In a wide field of 22 bytes, the last two are zeroed.
      if (isText) std::fill_n(stored + def.MemorySize - characterSize, characterSize, std::byte{0});
  }
}

void TKRVCursor::SetProjection(std::span<const std::string> names,
                               std::span<const std::string> aliases) {
  if (names.size() != aliases.size())
    throw EKRVException::CreateFmt(errors::ProjectionListsDiffer,
                                   "Error - different lists length. L1 = %d, L2 = %d", names.size(),
                                   aliases.size());
  if (names.empty())
    throw EKRVException(errors::ProjectionEmpty,
                        "No fields were specified while setting projection");
  // Built aside and moved in at the end, so an unknown field leaves the old projection in force.
  TKRVFieldDefs shown;
  TColumnNames shownNames;
  for (size_t i = 0; i < names.size(); ++i) {
    const int fieldNo = TableFieldDefs.IndexOfName(names[i]);
    if (fieldNo < 0) throw FieldNotFound(errors::ProjectionFieldUnknown, names[i]);
    TKRVFieldDef def = TableFieldDefs[fieldNo];
    // The way back to the table's field, on which all access by shown number depends.
    def.TableFieldNo = fieldNo;
    const std::string name = shownNames.Take(aliases[i].empty() ? def.Name : aliases[i]);
    if (!aliases[i].empty()) def.Name = name;
    shown.Add(std::move(def));
  }
  FieldDefs = std::move(shown);
  projectionSet_ = true;
}

void TKRVCursor::StandOn(const std::byte* record) {
  // The record's ID lies right behind its data, so the buffer must reach beyond DataSize.
  const auto id = TKRVRecordID::Read(record + DataSize);
  SetBookmark({.RecordID = id});
  if (scan_) scan_->StandOn(id, record);
}

// Conditions

void TKRVCursor::InvalidateRecordBitmap() {
  // Filters, ranges, the index and the distinct count all decide which records come and in what
  // order, so their setters end here to drop the remembered position and restart the scan.
  positionCache_->IndexID = -1;
  if (scan_) scan_->Reset();
}

void TKRVCursor::TakeIndexDefs(const TKRVTableData& table) {
  const int32_t version = table.Indexes->DefsVersion();
  // The new version is stored at once, so the lists are copied again only after the table's
  // definitions have changed.
  if (std::exchange(indexDefsVersion_, version) == version) return;
  IndexDefs.Clear();
  for (const TKRVIndexDef& def : table.Indexes->Defs)
    if (def.IsFor(Session->SessionID)) IndexDefs.Add(def);
  ConstraintDefs = table.Constraints.Defs;

  // A range belongs to certain columns, which another index of that name may not have.
  const auto isSame = [](const TKRVIndexColumn& a, const TKRVIndexColumn& b) {
    return EqualIgnoringCase(a.Name, b.Name) && a.Descending == b.Descending;
  };
  const TKRVIndexDef* index = IndexDefs.FindByName(indexName_);
  if (FollowsIndexes && index && (IsRangeSet() || distinctKeyCount_ > 0) &&
      !std::ranges::equal(indexColumns_, index->Columns, isSame))
    index = nullptr;
  // Compared by ID, so that a change to some other index doesn't disturb the scan. An index made
  // anew under the same name has another ID and is selected afresh.
  if ((index ? index->ObjectID : -1) != indexID_) SelectIndex(index);
}

void TKRVCursor::SelectIndex(const TKRVIndexDef* index) {
  indexID_ = index ? index->ObjectID : -1;
  // Without an index the old columns are kept, so TakeIndexDefs can still tell whether a later
  // index of that name suits the range.
  if (index && FollowsIndexes) indexColumns_ = index->Columns;
  InvalidateRecordBitmap();
}

void TKRVCursor::RequireIndex() const {
  if (IsIndexGone())
    throw EKRVException::CreateFmt(
        errors::IndexMissing,
        "Index '%s' was deleted meanwhile, or made anew with other fields. Choose another order",
        indexName_);
}

void TKRVCursor::SetIndexName(std::string_view name) {
  // The name is kept even if no index bears it yet; TakeIndexDefs looks for it again when the
  // definitions change.
  indexName_ = name;
  SelectIndex(IndexDefs.FindByName(name));
}

void TKRVCursor::SetFilter(std::unique_ptr<TKRVBaseExpression> filter) {
  filter_ = std::move(filter);
  InvalidateRecordBitmap();
}

void TKRVCursor::SetSQLFilterExpression(TKRVBaseExpression* filter) {
  // Unlike filter_, this one isn't owned: the caller must keep it alive while it is set.
  sqlFilter_ = filter;
  InvalidateRecordBitmap();
}

void TKRVCursor::SetFilterCallback(std::function<bool(const std::byte* record)> accepts) {
  filterCallback_ = std::move(accepts);
  InvalidateRecordBitmap();
}

void TKRVCursor::SetRange(TKRVRangeBound low, TKRVRangeBound high) {
  low_ = low;
  high_ = high;
  InvalidateRecordBitmap();
}

void TKRVCursor::SetDistinctKeyCount(int32_t columns) {
  distinctKeyCount_ = columns;
  InvalidateRecordBitmap();
}

}  // namespace krv
