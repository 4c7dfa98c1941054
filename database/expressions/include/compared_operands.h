// What the operands of a comparison mean beside each other.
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

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return MakeCopy<TKRVExprNodeShownNumber>(std::move(children));
  }

 private:
  TKRVVariant value_;
};

// Prepares bound operands, the first of which is compared with each of the others, where one of them would be compared
// letter by letter though it says how it is meant: pieces < '3', went - came < '00:05'.
void MatchOperands(const std::vector<TKRVExprNode::Ptr*>& operands);

}  // namespace krv
