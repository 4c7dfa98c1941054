// Columns as expressions find them by name: in a cursor over a table, or in an operator of a query.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "amount.h"
#include "sql_types.h"
#include "typed_value.h"

namespace krv {

class TKRVRowSource;

struct TRecordPart {  // bytes that lie together
  size_t Offset = 0, Size = 0;
  bool operator==(const TRecordPart&) const = default;
};

// Facts about a value that its type doesn't tell, such as that it was computed from a date.
struct TValueFacts {
  bool IsJoinedByPlus = false;  // a text that a "+" has joined
  bool IsAmount = false;        // MONEY, or a number computed from it (TKRVVariant::IsAmount)
  bool IsFromDate = false;      // a date or a time, or computed from one
  bool IsFromSpan = false;      // a span, or computed from one
  // For a span, a number like went - came: the type of the two dates or times. A span is in milliseconds between two
  // TIMEs, and otherwise in days. None for all other values.
  BaseType EndsOfSpan = BaseType::None;

  static TValueFacts Of(BaseType type) {
    return {.IsAmount = type == BaseType::Currency, .IsFromDate = IsBaseDateTimeType(type)};
  }
  // For a value that is now this one and now the other, as that of a CASE.
  void Add(const TValueFacts& other) {
    IsJoinedByPlus |= other.IsJoinedByPlus;
    IsAmount |= other.IsAmount;
    IsFromDate |= other.IsFromDate;
    IsFromSpan |= other.IsFromSpan;
    if (EndsOfSpan == BaseType::None) EndsOfSpan = other.EndsOfSpan;
  }
};

// A column's place in the current record. Moving to the next row only changes the pointer that
// `Record` points to.
struct TKRVColumn {
  // Where the current record's address stands. While that is null the row has no record on this
  // side, as for the missing partner of an outer join, and the column is NULL.
  const std::byte* const* Record = nullptr;

  size_t FieldNo = 0;  // counts the bits of the record's null bitmap
  size_t Offset = 0;   // of the value in the record
  size_t Size = 0;     // its bytes there
  BaseType Type = BaseType::None;
  AdvancedType Declared = AdvancedType::None;
  size_t Length = 0;              // declared characters of text, or bytes; else 0
  TKRVRowSource* Rows = nullptr;  // reads the large objects

  bool IsSameAs(const TKRVColumn& other) const {
    return Record == other.Record && FieldNo == other.FieldNo;
  }

  // Reads the value whose bytes in a record start at `field`, which is not null.
  inline void Read(const std::byte* field, TKRVVariant& value) const;

  // Of a column that a query computes. Of one stored in a table, only the type is known.
  TValueFacts Facts;
  TValueFacts GetFacts() const {
    TValueFacts facts = Facts;
    facts.Add(TValueFacts::Of(Type));
    return facts;
  }

  // Set by each reader of the column, so that a table can skip fetching the columns that nobody
  // reads.
  bool* IsNeeded = nullptr;
  void MarkNeeded() const {
    if (IsNeeded) *IsNeeded = true;
  }

  // Set for a detail (query_operator.h): the part of the record from which the missing value can be
  // computed later.
  const TRecordPart* MadeOf = nullptr;
  bool IsDetail() const { return MadeOf != nullptr; }
};

// The arguments with which FindColumn was called.
struct TKRVColumnName {
  std::string Table, Name;
  bool ByHiddenName = false;
  bool operator==(const TKRVColumnName&) const = default;
};

class TKRVRowSource {
 public:
  virtual ~TKRVRowSource() = default;

  bool AreChanged = false;  // by the DELETE or UPDATE that searches them

  // The first column with that name, in any case, in that table; an empty table name matches any.
  // False when there is none. A table with an alias matches its own name only with `byHiddenName`,
  // which the caller tries last.
  virtual bool FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                          TKRVColumn& column) = 0;
  bool FindColumn(std::string_view table, std::string_view name, TKRVColumn& column) {
    return FindColumn(table, name, false, column) || FindColumn(table, name, true, column);
  }

  // Reads the whole BLOB or MEMO of the column whose bytes in a record start at `field`, which is
  // not null.
  virtual void ReadLargeObject(const TKRVColumn& column, const std::byte* field,
                               TKRVVariant& value) = 0;
};

void TKRVColumn::Read(const std::byte* field, TKRVVariant& value) const {
  if (IsBaseBlobType(Type)) {
    Rows->ReadLargeObject(*this, field, value);
  } else {
    if (Type == BaseType::Currency)
      value.Put(Type, LoadAmount(field));
    else
      value.SetReference({field, Size}, Type);
    if (Facts.IsAmount) value.MarkAmount();
  }
}

// The records of a table, as a scan reads them.
class TKRVScanRows : public TKRVRowSource {
 public:
  const std::byte* Record = nullptr;  // the current one
};

// The rows around an expression, from its own outwards through the enclosing queries.
using TKRVScope = std::vector<TKRVRowSource*>;

}  // namespace krv
