// The condition "value IN (item, …)" and its opposite.
#pragma once

#include <list>

#include "expr_conditions.h"
#include "value_set.h"

namespace krv {

// The comparison ignores case. In a long list the value is looked up among the constants by hash.
class TKRVExprNodeInList final : public TKRVExprNodeCondition {
 public:
  using TKRVExprNodeCondition::TKRVExprNodeCondition;  // the value, then the items
  TTruth GetTruth() override;
  void Bind(const TKRVScope& scope) override;

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return MakeCopy<TKRVExprNodeInList>(std::move(children));
  }

 private:
  bool Contains(const TKRVVariant& value);

  std::list<TValueSet> constants_;  // one set for each of their types
  std::vector<TKRVExprNode*> others_;
};

}  // namespace krv
