// The records of a table or a derived table, kept in memory because a condition searches them
// repeatedly with other values: for each row of an enclosing query, or for each batch of a join.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "key_table.h"
#include "query_operator.h"
#include "row_arena.h"
#include "scan_condition.h"

namespace krv {

// "Own = Value" in a scan's condition. `Own` reads only the record; `Value` is constant during a
// run.
struct TEquality {
  TKRVExprNode *Own, *Value;
  BaseType Type;  // of Own
  TKeyKind Kind;
};
// Lists the equalities that a bound condition implies, and that can be hashed.
std::vector<TEquality> ListEqualities(const TKRVExpression& condition);

// Finds records by hash: of the condition's equalities, or of the column that a join restricts.
// Where the condition bounds a column of numbers or dates, it finds them by binary search in that
// column's order, also among the records that the equalities have left.
class TKeptRecords {
 public:
  // `rows` are single records. They and their condition are bound, and outlive this object.
  TKeptRecords(const TKRVAO& rows, TScanCondition& condition, bool useFiles);

  void Add(const std::byte* record);  // all of them before the first Find
  size_t Count() const { return records_.size(); }
  const std::byte* operator[](size_t number) const { return records_[number]; }

  // Returns the numbers of the records that may pass the condition with its current values, rising
  // unless `inAnyOrder`; nothing when all may pass. Valid until the next call. A result of
  // `fewerThan` records or more is of no use: the caller has a better way then.
  using TNumbers = std::span<const size_t>;
  std::optional<TNumbers> Find(size_t fewerThan, bool inAnyOrder);

  // The same, in the order of a field and without records that are NULL in it; equal values by the
  // records' numbers. Nothing when the field has no such order, or when records with NULL may pass
  // and are wanted too.
  std::optional<TNumbers> FindInOrder(size_t field, bool descending, bool wantsNull);

  // The average number of records with the same values in all equalities.
  double GetRecordsPerKey() const;

 private:
  using THash = std::optional<uint64_t>;  // nothing for NULL, which equals nothing

  class THashIndex {
   public:
    THashIndex(std::span<const std::byte* const> records, bool useFiles,
               const std::function<THash(const std::byte*)>& hashOf);
    TNumbers Find(uint64_t hash) const;
    size_t KeyCount() const { return hashes_.Count(); }

   private:
    TKeyTable hashes_;
    std::vector<size_t> numbers_;  // the records' numbers, ordered by hash
    std::vector<size_t> starts_;   // of each hash in `numbers_`, and the end
  };

  using TFieldKey = std::pair<size_t, TKeyKind>;  // a field, compared in that way

  struct TPointsKey {
    TFieldKey Field;
    bool IsDescending;
    std::optional<size_t> Group;  // the first record that meets the equalities; nothing: all
    auto operator<=>(const TPointsKey&) const = default;
  };
  // Records in the order of a field. Where it descends, positions are negated.
  struct TPoints {
    std::vector<double> Positions;
    std::vector<size_t> Numbers;
  };

  bool ReadField(const std::byte* record, size_t field, TKRVVariant& value) const;  // false: NULL

  TKeyKind KindFor(const TKRVFieldComparison& comparison) const;
  const THashIndex& GetHashIndex(TFieldKey field);
  const TPoints& GetPoints(TFieldKey field, bool descending);
  TNumbers FindPoints(TFieldKey field, std::span<const TKRVFieldComparison> comparisons,
                      bool descending = false);

  THash HashOwnValues(const std::byte* record);
  std::optional<TNumbers> FindByEqualities();
  std::span<const TKRVFieldComparison> ListComparisons();
  std::optional<TNumbers> FindShortestRange();

  // These three add record numbers to `found_`, in any order. False when there would be `fewerThan`
  // or more.
  bool CollectByRestriction(size_t fewerThan);
  bool CollectByComparisons(std::span<const TKRVFieldComparison> comparisons, size_t fewerThan);
  bool CollectByCondition(size_t fewerThan);

  const TKRVAO& rows_;
  TScanCondition& condition_;
  const bool useFiles_;
  TRowArena arena_;
  std::vector<const std::byte*> records_;

  std::vector<TEquality> equalities_;
  std::optional<THashIndex> byEqualities_;
  std::map<TFieldKey, THashIndex> byField_;
  std::optional<TNumbers> equal_;  // records that meet the equalities; nothing: all records
  std::map<TPointsKey, TPoints> points_;
  std::vector<TKRVFieldComparison> comparisons_;
  std::vector<size_t> found_;
};

}  // namespace krv
