// SUM, AVG, MIN, MAX and COUNT over the rows of groups.
#pragma once

#include <deque>
#include <vector>

#include "expr_node.h"
#include "key_table.h"
#include "value_key.h"

namespace krv {

// Keeps an accumulator for each group (hash aggregation), so that rows can come in any order.
class TKRVExprNodeAggregated final : public TKRVExprNode {
 public:
  // COUNT(*) has no argument. With `distinct`, equal values count once.
  TKRVExprNodeAggregated(TKRVExprOperator op, Ptr argument, bool distinct)
      : TKRVExprNode(op), distinct_(distinct) {
    if (argument) Children.push_back(std::move(argument));
  }

  // Whether equal rows count only once.
  bool IgnoresRepeats() const {
    return distinct_ || Operator == TKRVExprOperator::Minimum ||
           Operator == TKRVExprOperator::Maximum;
  }

  // Of texts that differ only in case, MIN and MAX give the first.
  bool DependsOnOrder() const {
    const bool isExtreme =
        Operator == TKRVExprOperator::Minimum || Operator == TKRVExprOperator::Maximum;
    const TKRVExprNodeField* const field = isExtreme ? Children[0]->AsField() : nullptr;
    return isExtreme && (!field || IsBaseStringType(field->GetColumn()->Type));
  }

  void Reset() {
    counts_.clear();
    totals_.clear();
    seen_.Clear();
  }
  void Accumulate(size_t group);   // takes the current row into a group
  void AddRows(int64_t count);     // to the only group of a COUNT(*)
  void SelectGroup(size_t group);  // the group whose value GetValue gives

  // The argument is bound to the rows that are counted; the expression around the aggregate is
  // bound to the groups.
  void BindArgument(const TKRVScope& rows);
  void Bind(const TKRVScope&) override {}

  const TKRVVariant& GetValue() override;
  AdvancedType GetDataType() const override;
  size_t GetDataSize() override;
  TValueFacts GetFacts() const override;
  bool IsAggregated() const override { return true; }
  TKRVExprNodeAggregated* AsAggregate() override { return this; }
  bool IsFixed() const override { return false; }
  bool AppliesTo(TKRVRowSource&) const override { return true; }

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return std::make_unique<TKRVExprNodeAggregated>(
        Operator, children.empty() ? nullptr : std::move(children[0]), distinct_);
  }

 private:
  struct TTotal {
    TKRVVariant value;  // the sum, or the extreme of MIN and MAX
    double cutOff = 0;  // the part of a sum of fractions that rounding has cut off
    double size = 0;    // the sum of their absolute values
    bool hasAmounts = false, hasMoney = false;

    void AddFraction(double number);
    TKRVVariant GetSum() const;
  };
  bool IsNew(size_t group, const TKRVVariant& value);
  void AddNumber(TTotal& total, const TKRVVariant& value) const;
  void MakeRoom(size_t group);

  const bool distinct_;
  std::vector<int64_t> counts_;  // of the rows or values of each group
  std::deque<TTotal> totals_;    // the same, unless it is a COUNT
  TKeyTable seen_;               // keys of DISTINCT: the group's number, then the value
  std::vector<std::byte> key_;   // the last key looked up in `seen_`
  TValueKey valueKey_;
  TKeyKind keyKind_ = TKeyKind::None;
  size_t selected_ = 0;
  TKRVVariant value_;
};

}  // namespace krv
