/*
 * Turns records into fixed-size index keys and puts such keys in order. The constructor lays out
 * the columns, and MakeKey, ReadKey, GetPrefix and Compare all rely on that layout. Long fields
 * are cut to fit, so Compare may answer kUndecided. CompareRecords and CompareStored read whole
 * records through the record manager and can settle such cases.
 */
#include "btree_keys.h"

#include <algorithm>
#include <cstring>

#include "amount.h"
#include "native_errors.h"
#include "prefix_sort.h"

namespace krv {
namespace {

int Sign(int order) { return (order > 0) - (order < 0); }

}  // namespace

// Subtracting the numbers could overflow for distant values, so two comparisons yield -1, 0 or 1.
int TKRVBTreeKeyRef::Compare(const TKRVBTreeProbe& probe, const std::byte* key) const {
  const int64_t number = NumberOf(key);
  return (probe.Number > number) - (probe.Number < number);
}

// These keys hold the whole number, so a record has nothing to add to the order.
int TKRVBTreeKeyRef::CompareRecords(TKRVSessionID, const TKRVBTreeProbe&, const std::byte*) const {
  return 0;
}

TKRVRecordKeyRef::TKRVRecordKeyRef(const TKRVIndexDef& index, const TKRVFieldDefs& fields,
                                   TKRVBaseRecordManager& records)
    : records_(records), recordSize_(fields.GetMemoryRecordSize()) {
  KeySize = 0;
  ValueSize = TKRVRecordID::kSize;
  for (const TKRVIndexColumn& part : index.Columns) {
    const int fieldNo = fields.IndexOfName(part.Name);
    if (fieldNo < 0)
      throw EKRVException::CreateFmt(errors::IndexFieldMissing,
                                     "Field '%s' not found: index '%s' has it", part.Name,
                                     index.Name);
    const TKRVFieldDef& field = fields[fieldNo];
    // Older versions need keys in the order of the stored doubles, but never read temporary
    // indexes.
    const bool mayHaveTraces = field.Type == BaseType::Currency && !index.Temporary;
    const BaseType type = mayHaveTraces ? BaseType::Float : field.Type;
    const bool isCut = field.MemorySize > part.MaxIndexedSize;
    // A negative indexed size counts as 0, which leaves a cut column with no value bytes in the
    // key.
    const int32_t size = isCut ? std::max(part.MaxIndexedSize, 0) : field.MemorySize;
    // IsPart marks cut values of types below Bytes that aren't text: their leading bytes say
    // nothing about the order. MayHaveLetters marks cut wide text whose value bytes may hold
    // letters written by WriteLetters instead of the text itself.
    columns_.push_back({
        .Compare = part.HasOlderOrder ? GetOlderTextComparator(part.CaseInsensitive)
                                      : GetFieldComparator(type, part.CaseInsensitive),
        .CompareValues = part.HasOlderOrder ? GetOlderTextComparator(part.CaseInsensitive)
                                            : GetFieldComparator(field.Type, part.CaseInsensitive),
        .KeyOffset = KeySize,
        .Size = static_cast<size_t>(size),
        .FieldNo = static_cast<size_t>(fieldNo),
        .RecordOffset = static_cast<size_t>(field.MemoryOffset),
        .FieldSize = static_cast<size_t>(field.MemorySize),
        .Type = type,
        .IsCut = isCut,
        .IsText = IsBaseStringType(field.Type),
        .IsWide = IsBaseWideStringType(field.Type),
        .MayHaveLetters = isCut && IsBaseWideStringType(field.Type) && !part.HasOlderOrder,
        .IsPart = isCut && !IsBaseStringType(field.Type) && field.Type < BaseType::Bytes,
        .IsDescending = part.Descending,
        .MayHaveTraces = mayHaveTraces,
    });
    // A column takes a null flag, its value and, if cut, two more bytes, the first of which tells
    // whether letters are stored. A whole 4-byte column followed by text cut to 20 bytes gives
    // offsets 0 and 5 and a KeySize of 28.
    KeySize += 1 + columns_.back().Size + (isCut ? 2 : 0);
  }
  if (columns_.empty()) throw EKRVException(errors::SearchIndexInvalid, "Invalid index for search");
  ColumnCount = columns_.size();

  const BaseType first = fields[columns_[0].FieldNo].Type;
  // Only a whole, ascending first column can be compared as a plain number. The number starts at
  // offset 1, behind the null flag.
  isNumber_ = !columns_[0].IsCut && !columns_[0].IsDescending &&
              (first == BaseType::Integer || first == BaseType::Date || first == BaseType::Time);
  numberOffset_ = 1;
}

// Makes a variant of the layout with longer keys, up to the given length, by sharing the spare
// bytes among the cut columns. Keys made with one layout can't be read with the other, since the
// offsets shift.
TKRVRecordKeyRef::TKRVRecordKeyRef(const TKRVRecordKeyRef& keys, size_t longest)
    : TKRVBTreeKeyRef(keys),
      columns_(keys.columns_),
      records_(keys.records_),
      recordSize_(keys.recordSize_) {
  const auto cut = static_cast<size_t>(std::ranges::count_if(columns_, &Column::IsCut));
  if (cut == 0 || longest <= KeySize) return;
  // With a KeySize of 28, one cut column and a longest key of 61, the 33 spare bytes become 32, so
  // text cut to 20 bytes grows to 52 if the field is that long.
  const size_t more = (longest - KeySize) / cut / 2 * 2;  // whole characters of wide text
  KeySize = 0;
  for (Column& column : columns_) {
    column.KeyOffset = KeySize;
    if (column.IsCut) {
      column.Size = std::min(column.Size + more, column.FieldSize);
      // A column that now fits whole loses its two extra bytes and the special treatment of cut
      // values, so its comparisons become final.
      column.IsCut = column.Size < column.FieldSize;
      column.MayHaveLetters &= column.IsCut;
      column.IsPart &= column.IsCut;
    }
    KeySize += 1 + column.Size + (column.IsCut ? 2 : 0);
  }
}

void TKRVRecordKeyRef::MakeKey(const std::byte* record, std::byte* key) const {
  // Clearing first gives null columns zero value bytes and leaves the letters mark unset unless it
  // is written below.
  std::memset(key, 0, KeySize);
  for (const Column& column : columns_) {
    if (IsBitSet(column.FieldNo, record)) {
      key[column.KeyOffset] = std::byte{1};
      continue;
    }
    std::byte* const value = key + column.KeyOffset + 1;
    const std::byte* const field = record + column.RecordOffset;
    std::memcpy(value, field, column.Size);
    if (!column.MayHaveLetters || HasLettersInPlace(value, column.Size)) continue;
    // Letters are taken from the whole field, not from the part already copied, and replace that
    // part. The mark behind them tells readers which of the two forms the key holds.
    WriteLetters(field, column.FieldSize, {value, column.Size});
    value[column.Size] = std::byte{1};
  }
}

TCutWideText TKRVRecordKeyRef::CutText(const Column& column, const std::byte* value) {
  return {{value, column.Size}, value[column.Size] != std::byte{0}};
}

// Rebuilds the indexed fields from the key alone. It returns false as soon as a cut value can't be
// proved whole, and by then earlier columns may already have been written to the record.
bool TKRVRecordKeyRef::ReadKey(const std::byte* key, std::byte* record) const {
  for (const Column& column : columns_) {
    const bool isNull = key[column.KeyOffset] != std::byte{0};
    const std::byte* const value = key + column.KeyOffset + 1;
    if (column.IsCut && !isNull && !EndsInside(column, value)) return false;
    SetBitValue(isNull, column.FieldNo, record);
    std::memcpy(record + column.RecordOffset, value, column.Size);
  }
  return true;
}

// Whether a cut text is whole after all.
bool TKRVRecordKeyRef::EndsInside(const Column& column, const std::byte* value) {
  // Letters can't be turned back into the text, so a value stored that way never counts as whole.
  // The same goes for cut values that aren't text.
  if (!column.IsText || (column.MayHaveLetters && CutText(column, value).HasLetters)) return false;
  if (!column.IsWide) return std::memchr(value, 0, column.Size) != nullptr;
  // The step is a whole character, because neighbouring zero bytes can belong to two characters:
  // 41 00 followed by 00 01 contains no terminator.
  for (size_t i = 0; i + 1 < column.Size; i += 2)
    if (value[i] == std::byte{0} && value[i + 1] == std::byte{0}) return true;
  return false;
}

// Packs the start of the first column into a number that sorts like the key. Null gives 0 and
// other values have the top bit set, so nulls come first. A descending column inverts all bits,
// which turns null into the largest number.
uint64_t TKRVRecordKeyRef::GetPrefix(const std::byte* key, size_t from) const {
  constexpr uint64_t kNotNull = uint64_t{1} << 63;
  const Column& column = columns_[0];
  uint64_t prefix = 0;
  if (key[0] == std::byte{0}) {
    prefix = kNotNull;
    if (column.MayHaveLetters && CutText(column, key + 1).HasLetters)
      prefix |= GetLettersPrefix({key + 1, column.Size}, from);
    else if (!column.IsPart)
      prefix |= GetFieldPrefix(column.Type, key + 1, column.Size, from);
  }
  return column.IsDescending ? ~prefix : prefix;
}

size_t TKRVRecordKeyRef::GetNextPrefix(size_t from) const {
  return krv::GetNextPrefix(columns_[0].Type, columns_[0].Size, from);
}

// Compares the first probe.Columns columns and stops at the first that differs or can't be
// decided. Later columns mustn't be looked at after an undecided one, as they count only when it
// is equal.
int TKRVRecordKeyRef::Compare(const TKRVBTreeProbe& probe, const std::byte* key) const {
  for (size_t i = 0; i < probe.Columns; ++i) {
    const Column& column = columns_[i];
    const std::byte *left = probe.Key + column.KeyOffset, *right = key + column.KeyOffset;
    const bool leftIsNull = *left != std::byte{0}, rightIsNull = *right != std::byte{0};
    int order;
    if (leftIsNull || rightIsNull) {
      // Null sorts before any value: with only the left side null this is 0 - 1 = -1. Two nulls
      // are equal, and the next column decides.
      order = rightIsNull - leftIsNull;
    } else if (column.IsPart) {
      return kUndecided;
    } else if (column.MayHaveLetters &&
               (left[1 + column.Size] | right[1 + column.Size]) != std::byte{0}) {
      // One marked side is enough to need this comparison, and CutText passes on which form each
      // side has. Equal letters leave the rest of the text open.
      order = CompareLetters(CutText(column, left + 1), CutText(column, right + 1));
      if (order == 0) return kUndecided;
    } else {
      // For cut text, an order of 2 is final, while 1 is final only if the text ends inside the
      // key. Otherwise the whole fields have to be compared.
      order = column.Compare(left + 1, right + 1, column.Size);
      // Between cut texts a difference in accents or case can still be overturned. When all letters
      // are the same, both texts end inside or neither does.
      const bool isOpen = column.IsText ? order >= -1 && order <= 1 : order == 0;
      if (column.IsCut && isOpen && !EndsInside(column, left + 1)) return kUndecided;
    }
    // Sign drops the strength of a text difference, so callers see just the direction.
    if (order != 0) return column.IsDescending ? -Sign(order) : Sign(order);
  }
  return 0;
}

// Looks at the last of the given columns, so columns must be at least 1. A null there has no
// amount to widen.
bool TKRVRecordKeyRef::EndsInAmount(const std::byte* record, size_t columns) const {
  const Column& column = columns_[columns - 1];
  return column.MayHaveTraces && !IsBitSet(column.FieldNo, record);
}

// Overwrites the amount in the caller's record with one end of the range of its traces. A
// descending column swaps the ends: toFirst then picks traces.Last. The column must hold an
// amount, which EndsInAmount tells.
void TKRVRecordKeyRef::Widen(std::byte* record, size_t columns, bool toFirst) const {
  const Column& column = columns_[columns - 1];
  const TAmountTraces traces(LoadAmount(record + column.RecordOffset));
  const double end = toFirst != column.IsDescending ? traces.First : traces.Last;
  std::memcpy(record + column.RecordOffset, &end, sizeof end);
}

// The member pointer chooses between the comparator used for keys and the one for the field's own
// type. Whole fields are compared, so the result is never undecided.
int TKRVRecordKeyRef::CompareFields(const std::byte* a, const std::byte* b, size_t columns,
                                    FieldComparator Column::*compare) const {
  for (size_t i = 0; i < columns; ++i) {
    const Column& column = columns_[i];
    const bool leftIsNull = IsBitSet(column.FieldNo, a), rightIsNull = IsBitSet(column.FieldNo, b);
    const int order =
        leftIsNull || rightIsNull
            ? rightIsNull - leftIsNull
            : (column.*compare)(a + column.RecordOffset, b + column.RecordOffset, column.FieldSize);
    if (order != 0) return column.IsDescending ? -Sign(order) : Sign(order);
  }
  return 0;
}

const std::byte* TKRVRecordKeyRef::ReadRecord(TKRVSessionID session, const std::byte* id,
                                              OwnedRecord& buffer) const {
  // The buffer is allocated on first use and then reused, so the returned pointer shows this
  // record only until the next read into the same buffer.
  if (!buffer) buffer = AllocBytes(recordSize_);
  if (!records_.ReadRecord(session, TKRVRecordID::Read(id), buffer.get()))
    throw EKRVException(errors::IndexRecordUnreadable, "Cannot retreive record for index");
  return buffer.get();
}

// The probe must carry a record here, since its key isn't used.
int TKRVRecordKeyRef::CompareRecords(TKRVSessionID session, const TKRVBTreeProbe& probe,
                                     const std::byte* value) const {
  return CompareRecordBuffers(probe.Record, ReadRecord(session, value, right_), probe.Columns);
}

int TKRVRecordKeyRef::CompareStored(TKRVSessionID session, const std::byte* leftID,
                                    const std::byte* rightID) const {
  // Both records are needed at once, so each side has its own buffer. Reading both into one would
  // compare a record with itself.
  const std::byte* left = ReadRecord(session, leftID, left_);
  return CompareRecordBuffers(left, ReadRecord(session, rightID, right_), ColumnCount);
}

}  // namespace krv
