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

// Prepares bound operands, the first of which is compared with each of the others. A text constant that is a
// number, such as a parameter with what somebody has typed, counts as a number beside a number. So it equals all
// numbers that show the same digits, as a text does.
void CountTextsAsNumbers(const std::vector<TKRVExprNode::Ptr*>& operands);

// Prepares two bound operands. Beside what lies between two moments, a number of days as in
// went - came < '00:05', a TIME and a text that is one count as a part of a day.
void MatchTimes(TKRVExprNode::Ptr& left, TKRVExprNode::Ptr& right);

}  // namespace krv
