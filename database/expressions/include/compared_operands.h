// Makes texts and times comparable with the numbers beside them in a comparison.
#pragma once

#include <vector>

#include "expr_node.h"

namespace krv {

// A fraction as the number that is shown of it: 0.3 for 0.1 + 0.2, which is 0.30000000000000004.
class TKRVExprNodeShownNumber final : public TKRVExprNode {
 public:
  using TKRVExprNode::TKRVExprNode;
  const TKRVVariant& GetValue() override;
  AdvancedType GetDataType() const override { return AdvancedType::Float; }
  TValueFacts GetFacts() const override { return Children[0]->GetFacts(); }

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return MakeCopy<TKRVExprNodeShownNumber>(std::move(children));
  }

 private:
  double given_ = 0, shown_ = 0;  // the last number: a constant is the same for all rows
  TKRVVariant value_;
};

// Converts operands so that pieces < '3' compares numbers, and went - came < '00:05' times: otherwise, both would
// compare texts letter by letter. The operands are bound, and the first is compared with each of the others.
void MatchOperands(const std::vector<TKRVExprNode::Ptr*>& operands);

}  // namespace krv
