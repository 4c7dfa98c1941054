// SUM, AVG, MIN, MAX and COUNT over the rows of a group.
#pragma once

#include <unordered_set>

#include "expr_node.h"

namespace krv {

class TKRVExprNodeAggregated final : public TKRVExprNode {
 public:
  // COUNT(*) has no argument. With `distinct`, equal values count once.
  TKRVExprNodeAggregated(TKRVExprOperator op, Ptr argument, bool distinct)
      : TKRVExprNode(op), distinct_(distinct) {
    if (argument) Children.push_back(std::move(argument));
  }

  const TKRVVariant& GetValue() override;
  AdvancedType GetDataType() const override;
  size_t GetDataSize() override;

  bool IsAggregated() const override { return true; }
  void ResetAggregate() override;
  void Accumulate() override;

 private:
  bool IsNew(const TKRVVariant& value);
  void AddNumber(const TKRVVariant& value);

  const bool distinct_;
  std::unordered_set<std::string> seen_;
  int64_t count_ = 0;
  TKRVVariant sum_;  // of SUM and AVG; the extreme of MIN and MAX
  TKRVVariant value_;
};

}  // namespace krv
