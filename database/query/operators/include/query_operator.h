// The operators of which a query consists: each makes its rows, one after the other, from those of
// its inputs.
//
//   scan -> join -> group -> projection -> order -> result
//
// A row is a tuple of records: one for a table, one for each table that a join has combined, one
// for a row that an operator made itself. Nothing is copied on the way until somebody has to keep
// rows; expressions and projections read the columns where they lie.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "expression.h"
#include "field_definitions.h"

namespace krv {

// The records of a row.
using TRow = const std::byte* const*;

// A column of an operator's rows.
struct TKRVFieldLink {
  std::string FieldName;         // unique among the operator's columns; empty when replaced
  std::string SourceName;        // its name in the table that it comes from
  std::string TableName, Alias;  // of that table; either may qualify the column
  TKRVColumn Column;

  TKRVCompressionAlgorithm BlobCompressionAlgorithm = TKRVCompressionAlgorithm::None;
  uint8_t BlobCompressionMode = 0;
  int32_t BlobBlockSize = 102400;

  // Whether `table` qualifies the column. An empty name qualifies every column.
  bool IsIn(std::string_view table, bool byHiddenName) const;

  // Whether USING or NATURAL has put a common column in its place. It is then found only when
  // qualified by its table's name.
  bool IsReplaced() const { return FieldName.empty(); }
  const std::string& ShownName() const { return IsReplaced() ? SourceName : FieldName; }
};

// The error of a join or a set operation that pairs columns whose values can't be compared.
EKRVException CannotCompareFields(int32_t code, const TKRVFieldLink& left,
                                  const TKRVFieldLink& right);

// Numbers of columns, and whether they descend.
using TColumnOrder = std::vector<std::pair<size_t, bool>>;

// The number of rows that a run will give, as far as it can be estimated.
struct TRowEstimate {
  double Rows;
  double Unfiltered;     // the number without any condition
  bool IsExact = false;  // `Unfiltered` is
};

class TKRVAOScan;

// A column of a stored table, or of a derived table that is kept.
struct TTableColumn {
  TKRVAOScan* Table = nullptr;
  size_t FieldNo = 0;
};

class TKRVAO : public TKRVRowSource {
 public:
  using Ptr = std::unique_ptr<TKRVAO>;

  std::vector<TKRVFieldLink> Fields;

  // Building. Takes over those conditions that the columns of this operator, or of one below it,
  // can answer (predicate pushdown). The rows are then only those for which they are true.
  virtual void TakeConditions(TKRVExpression& conditions);
  // When the tree is complete: binds all expressions. `outer` are the rows of the enclosing
  // queries.
  virtual void Bind(const TKRVScope& outer);

  // Running. First goes before the first row; every run begins with it, and the rows of the
  // enclosing queries may be others then. Next goes to the next row; false after the last one.
  virtual void First() = 0;
  bool Next() {
    while (MakeRow()) {
      if (!isConditionMet_ && !condition_.IsEmpty() && !condition_.IsTrue()) continue;
      if (makesDetails_) MakeDetails();
      return true;
    }
    return false;
  }

  // The records of the current row, at places that stay. Null: no partner in an outer join.
  const std::vector<const std::byte*>& Row() const { return row_; }
  const std::vector<size_t>& RecordSizes() const { return recordSizes_; }
  // Whether the records stay as they are until First is called again, or only until Next.
  virtual bool KeepsRecords() const { return false; }

  // Whether a condition has picked the rows from a table.
  virtual bool IsFiltered() const { return false; }
  // The number of rows where it is known without making them, else -1.
  virtual int64_t CountRows() { return -1; }
  // Asked before a run, never during one. It may read the rows of the enclosing queries.
  virtual TRowEstimate Estimate();
  // The table column that this column shows; none if leaving out records of that table could change
  // other rows than those made of them.
  virtual TTableColumn FindOrigin(const TKRVColumn& /*column*/) { return {}; }
  // Adds the result of FindOrigin; for a column of a set operation, that of each input.
  virtual void ListOrigins(const TKRVColumn& column, std::vector<TTableColumn>& origins) {
    if (const TTableColumn origin = FindOrigin(column); origin.Table) origins.push_back(origin);
  }
  // Tells that only the first `wanted` rows in this order will be read. Returns the number of
  // leading columns of the order by which the rows come sorted from then on.
  virtual size_t TakeOrder(const TColumnOrder& /*order*/, int64_t /*wanted*/) { return 0; }
  // Begins a run, as First does. Returns what TakeOrder returns, where that is known only for a
  // single run.
  virtual size_t StartInOrder() {
    First();
    return 0;
  }
  // Tells that the reader accepts any order and, with `skipRepeats`, any number of repeats of equal
  // rows.
  virtual void AllowAnyOrder(bool /*skipRepeats*/) {}
  // Tells that the reader is done with each row before the next one: large objects that were
  // computed for a row may be freed with it.
  virtual void KeepNoObjects() {}

  // Details are columns that are costly to compute: subqueries, texts made of memos, and
  // expressions over such columns. Next computes them, unless the reader has postponed them. Then a
  // row lacks them until MakeDetails is called while it is the current one, or MakeDetailsOf while
  // it is kept somewhere. Rows that are dropped before never cost that time.
  virtual void PostponeDetails() { makesDetails_ = false; }
  virtual void MakeDetails() { MakeDetailsOf(row_.data()); }
  virtual void MakeDetailsOf(TRow /*row*/) {}  // of this run
  bool HasDetails() const;
  static bool ReadsDetails(TKRVExprNode& node);  // a bound one, in its own rows

  // Goes to a row with the lowest or highest value of a column, or to one where it is NULL if it is
  // NULL in all rows. False when only reading all rows can tell.
  virtual bool GoToEnd(size_t /*column*/, bool /*highest*/) { return false; }

  // The scope of expressions over this operator: its own rows, then those of the enclosing queries.
  TKRVScope ScopeWith(const TKRVScope& outer);

  // Puts a common column in the place of one that USING or NATURAL has joined to another.
  void ReplaceField(size_t number, const TKRVColumn& common);
  // Gives all columns to one table of that name, as the alias of a derived table does.
  void SetAlias(const std::string& alias);
  // The first column that fits, or null. An empty `table` matches any. The name that a column has
  // in its table takes precedence over the name that it has in this operator.
  const TKRVFieldLink* FindField(std::string_view table, std::string_view name) const;
  const TKRVFieldLink* FindField(std::string_view table, std::string_view name,
                                 bool byHiddenName) const;
  // The same among the columns of a result, where the shown names go first unless `table` is given.
  const TKRVFieldLink* FindShownField(std::string_view table, std::string_view name) const;
  // Translates a column of these rows to its place in the rows of `other`, where they begin with
  // record `first`.
  TKRVColumn ColumnIn(const TKRVAO& other, size_t first, const TKRVColumn& column) const;
  // The number of a column, or -1 when it comes from elsewhere.
  ptrdiff_t NumberOf(const TKRVColumn& column) const;

  using TKRVRowSource::FindColumn;
  bool FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                  TKRVColumn& column) override;
  void ReadLargeObject(const TKRVColumn& column, const std::byte* field,
                       TKRVVariant& value) override;

 protected:
  virtual bool MakeRow() = 0;  // the next one, whatever the condition says

  // Scope guard that shows another row in place of the current one.
  class TShownRow {
   public:
    TShownRow(TKRVAO& rows, std::vector<const std::byte*>& other) : rows_(rows), other_(other) {
      Swap();
    }
    ~TShownRow() { Swap(); }
    TShownRow(const TShownRow&) = delete;

   private:
    void Swap() { std::ranges::swap_ranges(rows_.row_, other_); }
    TKRVAO& rows_;
    std::vector<const std::byte*>& other_;
  };

  // Sets the sizes of the records in a row. Call it before any column points to them.
  void SetRecords(std::vector<size_t> sizes);

  TKRVExpression condition_;
  bool isConditionMet_ = false;  // MakeRow knows that the current row meets it
  bool makesDetails_ = false;    // of each row that Next gives
  std::vector<const std::byte*> row_;
  std::vector<size_t> recordSizes_;
};

}  // namespace krv
