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

// The key that a search looks for.
struct TKRVBTreeProbe {
  const std::byte* Key;
  size_t Columns;                     // how many leading columns of it count
  const std::byte* Record = nullptr;  // the record that the key is made of
  const TKRVRecordID* ID = nullptr;   // tells apart entries that are equal in all columns
  int64_t Number = 0;                 // the key, where IsNumeric
};

// Keys of `KeySize` bytes that are compared in place, in the pages. This class by itself is for keys that are single
// int32 numbers.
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

  // Returns below 0, 0 or above 0 when the probe comes before, with or after the key. Returns kUndecided when both
  // begin alike and at least one of them is truncated: then CompareRecords decides.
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
  // Longer keys of the same columns and order. Fewer of them are undecided, as truncated columns keep more of their
  // fields. The keys have `longest` bytes at most, or as many as those of `keys`.
  TKRVRecordKeyRef(const TKRVRecordKeyRef& keys, size_t longest);

  size_t RecordSize() const { return recordSize_; }
  size_t FieldOf(size_t column) const { return columns_[column].FieldNo; }
  void MakeKey(const std::byte* record, std::byte* key) const;
  // The inverse of MakeKey: sets the key's columns in the record. False when the key has only the beginning of one.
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

  // Prefixes of a key's first column, for sorting (prefix_sort.h).
  uint64_t GetPrefix(const std::byte* key, size_t from) const;
  size_t GetNextPrefix(size_t from) const;

  // Compare two records by their first columns. CompareRecordBuffers has the order of their keys, in which amounts
  // may have the rounding errors that older versions have stored (amount.h). CompareValues has the order of their
  // values.
  int CompareRecordBuffers(const std::byte* a, const std::byte* b, size_t columns) const {
    return CompareFields(a, b, columns, &Column::Compare);
  }
  int CompareValues(const std::byte* a, const std::byte* b, size_t columns) const {
    return CompareFields(a, b, columns, &Column::CompareValues);
  }

  // Whether the last of `columns` columns is an amount that other keys may hold with a rounding error. Widen changes
  // it to the first or the last double that stands for this amount, in the order of the keys.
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
    bool MayHaveLetters;  // letter numbers in place of a wide text
    bool IsPart;          // a truncated number, which can't be compared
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
