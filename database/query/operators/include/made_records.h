// Records that operators make, in the form of table records: null bitmap, then the fields in order.
//
// Only large objects differ. A table's record has a reference that the table understands; a made
// record has a TLargeObjectCell: the reference, and the column that understands it. So a large
// object is only read when its value is needed.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <vector>

#include "expression.h"
#include "row_source.h"

namespace krv {

class TKRVLocalCursor;

struct TColumnType {
  AdvancedType Type = AdvancedType::None;
  size_t Length = 0;  // of text and bytes
  TValueFacts Facts = {};
};
// The type of a column whose values have one type in some rows and another in others. Its type is
// None when none holds the values of both.
TColumnType CombineTypes(const TColumnType& left, const TColumnType& right);
// The type of a column that shows a bound expression or, if that is empty, the column `source`.
TColumnType GetTypeFor(const TKRVExpression& expression, const TKRVColumn& source);

class TRecordLayout {
 public:
  explicit TRecordLayout(TPurpose purpose = TPurpose::Mixture) : purpose_(purpose) {}
  TRecordLayout(const TRecordLayout&) = delete;  // columns point into it

  // All columns are added before the first record is made. `record` is where the address of the
  // current one will stand.
  void AddColumn(const TColumnType& type);
  void Finish(const std::byte* const* record, TKRVRowSource* reader);

  const TKRVColumn& Column(size_t column) const { return columns_[column]; }
  size_t ColumnCount() const { return columns_.size(); }
  size_t RecordSize() const { return size_; }

  // Fills a column from a row's column, converted if the types differ. The source column must
  // outlive the record.
  void Copy(std::byte* record, size_t column, const TKRVColumn& source);
  // Fills a column from a value, converted. Text that is too long is cut.
  void Put(std::byte* record, size_t column, const TKRVVariant& value);

  // Frees the large objects that Put has stored, except the first `butFor`.
  void ForgetLargeObjects(size_t butFor = 0) { objects_.values.resize(butFor); }
  size_t LargeObjectCount() const { return objects_.values.size(); }

 private:
  // Large objects that were computed.
  struct TObjects : TKRVRowSource {
    bool FindColumn(std::string_view, std::string_view, bool, TKRVColumn&) override {
      return false;
    }
    void ReadLargeObject(const TKRVColumn& column, const std::byte* field,
                         TKRVVariant& value) override;
    std::deque<TKRVVariant> values;
  };

  const TPurpose purpose_;  // of conversions
  std::vector<TKRVColumn> columns_;
  std::vector<TKRVColumn> objectColumns_;  // by column: how `objects_` gives them
  TObjects objects_;
  size_t size_ = 0;
};

// Reads a large object of a made record.
void ReadLargeObjectCell(const std::byte* field, TKRVVariant& value);

// Copies a value, whose bytes in a made or stored record start at `field`, to a field of a table's
// record. Large objects are copied in their stored form where that is possible.
void CopyColumnValue(const TKRVColumn& column, const std::byte* field, TKRVLocalCursor& to,
                     size_t toField);

// Made records as keys of a hash table: equal rows have equal keys. Where a record only says where
// a large object lies, the key has the object itself.
class TRecordKey {
 public:
  // The key is valid until the next call, or until the record changes.
  std::span<const std::byte> Make(const std::byte* record, size_t size,
                                  std::span<const TKRVColumn> largeColumns);

 private:
  std::vector<std::byte> key_;
};

}  // namespace krv
