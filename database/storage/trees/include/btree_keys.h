// The key formats of B-trees, and their order.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "collation.h"
#include "field_definitions.h"
#include "field_order.h"
#include "index_definitions.h"
#include "record_buffer.h"
#include "record_manager.h"

namespace krv {

// What is looked for in a tree.
struct TKRVBTreeProbe {
  const std::byte* Key;
  size_t Columns;                     // how many leading columns of it count
  const std::byte* Record = nullptr;  // that the key is made of
  const TKRVRecordID* ID = nullptr;   // tells apart entries that are equal in all columns
  int64_t Number = 0;                 // the key, where IsNumeric
};

// Keys of `KeySize` bytes that are compared as they lie in the pages. This class alone does for
// keys that are single int32 numbers.
class TKRVBTreeKeyRef {
 public:
  size_t KeySize = 4;
  size_t ValueSize = 2;  // of a leaf's entry
  size_t ColumnCount = 1;

  virtual ~TKRVBTreeKeyRef() = default;

  // Where the first column alone decides and is an int32, entries compare as numbers.
  bool IsNumeric(const TKRVBTreeProbe& probe) const { return isNumber_ && probe.Columns == 1; }
  int64_t NumberOf(const std::byte* key) const {
    if (numberOffset_ != 0 && key[0] != std::byte{0}) return INT64_MIN;  // NULL
    int32_t number;
    std::memcpy(&number, key + numberOffset_, sizeof number);
    return number;
  }

  // A probe for all of a key, without the record that it is made of.
  TKRVBTreeProbe ProbeFor(const std::byte* key) const {
    return {key, ColumnCount, nullptr, nullptr, isNumber_ ? NumberOf(key) : 0};
  }

  // Below 0, 0 or above 0 as the probe comes before, with or after the key. kUndecided: both begin
  // alike and at least one of them is cut; CompareRecords knows.
  static constexpr int kUndecided = 2;
  virtual int Compare(const TKRVBTreeProbe& probe, const std::byte* key) const;
  virtual int CompareRecords(TKRVSessionID session, const TKRVBTreeProbe& probe,
                             const std::byte* value) const;

 protected:
  bool isNumber_ = true;  // the first column
  size_t numberOffset_ = 0;
};

// Keys made of a record's columns:
//
//   for each column  1 byte, 1 for NULL
//                    the field as in the record buffer; of a field longer than the column's
//                    MaxIndexedSize only so many bytes, and 2 zeros. Where the first of these is a 1,
//                    the field is wide text, of which there are the numbers of the first letters
//                    (TCutWideText)
//
// A cut column may leave two keys undecided. Then the records themselves are compared, so those of
// the entries must still be stored as they were when their keys were made.
class TKRVRecordKeyRef : public TKRVBTreeKeyRef {
 public:
  // Throws (IndexFieldMissing) when a column names no field.
  TKRVRecordKeyRef(const TKRVIndexDef& index, const TKRVFieldDefs& fields,
                   TKRVBaseRecordManager& records);
  // Keys of the same columns and order, of which fewer are undecided: cut columns have more of their fields. They
  // have `longest` bytes at most, or as many as those of `keys`.
  TKRVRecordKeyRef(const TKRVRecordKeyRef& keys, size_t longest);

  size_t RecordSize() const { return recordSize_; }
  size_t FieldOf(size_t column) const { return columns_[column].FieldNo; }
  void MakeKey(const std::byte* record, std::byte* key) const;
  // The other way round, for the key's columns. False when the key has only the beginning of one.
  bool ReadKey(const std::byte* key, std::byte* record) const;
  bool MayBeCut() const { return std::ranges::any_of(columns_, &Column::IsCut); }
  TKRVBTreeProbe MakeProbe(const std::byte* record, std::byte* key, size_t columns) const {
    MakeKey(record, key);
    return {key, columns, record, nullptr, isNumber_ ? NumberOf(key) : 0};
  }

  int Compare(const TKRVBTreeProbe& probe, const std::byte* key) const override;
  int CompareRecords(TKRVSessionID session, const TKRVBTreeProbe& probe,
                     const std::byte* value) const override;

  // The order of two stored records in all columns.
  int CompareStored(TKRVSessionID session, const std::byte* leftID, const std::byte* rightID) const;

  // Of a key's first column, for sorting: see prefix_sort.h.
  uint64_t GetPrefix(const std::byte* key, size_t from) const;
  size_t GetNextPrefix(size_t from) const;

  // The order of two records by their first columns: as their keys have it, where those of a table have its amounts
  // with the traces that older versions have stored (amount.h), and by their values.
  int CompareRecordBuffers(const std::byte* a, const std::byte* b, size_t columns) const {
    return CompareFields(a, b, columns, &Column::Compare);
  }
  int CompareValues(const std::byte* a, const std::byte* b, size_t columns) const {
    return CompareFields(a, b, columns, &Column::CompareValues);
  }

  // Whether the last of so many columns has an amount that may have traces in other keys. Widen makes it the first or
  // the last one of these in the order of the keys.
  bool EndsInAmount(const std::byte* record, size_t columns) const;
  void Widen(std::byte* record, size_t columns, bool toFirst) const;

 private:
  struct Column {
    FieldComparator Compare, CompareValues;
    size_t KeyOffset;  // of the NULL byte
    size_t Size;       // of the value in the key
    size_t FieldNo, RecordOffset, FieldSize;
    BaseType Type;
    bool IsCut, IsText, IsWide;
    bool MayHaveLetters;  // of a wide text in place of its characters
    bool IsPart;          // of a number, from which nothing can be told
    bool IsDescending;
    bool MayHaveTraces;
  };
  int CompareFields(const std::byte* a, const std::byte* b, size_t columns,
                    FieldComparator Column::*compare) const;
  static bool EndsInside(const Column& column, const std::byte* value);
  static TCutWideText CutText(const Column& column, const std::byte* value);
  const std::byte* ReadRecord(TKRVSessionID session, const std::byte* id,
                              OwnedRecord& buffer) const;

  std::vector<Column> columns_;
  TKRVBaseRecordManager& records_;
  size_t recordSize_;
  mutable OwnedRecord left_, right_;  // for stored records
};

}  // namespace krv
