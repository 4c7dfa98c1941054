// The condition that a table's records must pass in a query. It consists of the query's own
// condition, and of restrictions by which joins ask only for records that can have a partner
// (semi-join reduction).
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "expression.h"
#include "value_key.h"

namespace krv {

class TScanCondition;

// Applies to the scans that begin during its lifetime. Some records without a partner may still
// pass.
class TRestriction {
 public:
  // About `share` of the table's records will pass.
  TRestriction(TScanCondition& condition, double share);
  ~TRestriction();
  TRestriction(const TRestriction&) = delete;

  // Whether a table can look for records whose column has such a relation to a value of that type.
  static bool CanCompare(const TKRVColumn& column, TKRVKeyRelation relation, BaseType value);

  // Records are found through an index when they make all comparisons of one alternative true.
  void StartAlternative() { alternatives_.emplace_back(); }
  void AddComparison(const TKRVColumn& column, TKRVKeyRelation relation, const TKRVVariant& value,
                     bool ignoreCase);

  // In addition, records must have one of about `count` values in this column, compared in the way
  // of `kind`. A Bloom filter tests that.
  void StartValues(const TKRVColumn& column, TKeyKind kind, size_t count);
  void AddValue(const TKRVVariant& value);
  const TKRVColumn& Column() const { return column_; }
  TKeyKind Kind() const { return kind_; }
  const std::vector<uint64_t>& Hashes() const { return hashes_; }  // of the values

 private:
  friend class TScanCondition;
  bool Admits(const std::byte* record);

  TScanCondition& condition_;
  const double share_;
  TKRVAlternatives alternatives_;
  std::deque<TKRVVariant> keys_;  // the values of `alternatives_`

  TKRVColumn column_;
  TKeyKind kind_ = TKeyKind::None;
  std::vector<uint64_t> hashes_;
  std::vector<bool> filter_;  // empty: all values; its size is a power of two
  TKRVVariant value_;
};

class TScanCondition final : public TKRVBaseExpression {
 public:
  TKRVExpression Own;  // bound to the scan by the owner of this object

  // While set, records that are NULL in this field don't pass.
  std::optional<size_t> RequiredField;

  int64_t TestedCount() const { return tested_; }  // of records, in all runs together
  bool IsRestricted() const { return !restrictions_.empty(); }
  double GetRestrictedShare() const;             // of the records that the restrictions let pass
  const TRestriction* FindFewestValues() const;  // null when no restriction names values

  void AssignRecordBuffer(const std::byte* record) override;
  bool IsTrue() override;
  bool IsEmpty() const override { return Own.IsEmpty() && !IsRestricted() && !RequiredField; }
  void ListComparisons(std::vector<TKRVFieldComparison>& found) const override;
  bool IsAllListed() const override;
  void ListAlternatives(std::vector<TKRVAlternatives>& found) const override;

 private:
  friend class TRestriction;

  std::vector<TRestriction*> restrictions_;
  const std::byte* record_ = nullptr;
  int64_t tested_ = 0;
  const TKRVVariant null_;
};

}  // namespace krv
