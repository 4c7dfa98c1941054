// The condition "value IN (item, …)" and its opposite.
#pragma once

#include "expr_conditions.h"

namespace krv {

// Case is ignored. In a long list of constants the value is looked up.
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
  enum class Kind : uint8_t { Other, Whole, NarrowText, WideText };
  static Kind KindOf(const TKRVVariant& value);
  bool Contains(const TKRVVariant& value) const;

  std::vector<TKRVVariant> sorted_;  // the items, when there are many of one kind
  Kind kind_ = Kind::Other;
  std::vector<std::u16string> folded_;  // many texts, for values of another kind of text; sorted
};

}  // namespace krv
