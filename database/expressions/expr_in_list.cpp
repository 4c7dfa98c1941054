/*
 * Decides whether a value is among the items of a list. Bind sorts the constants of a long list
 * into sets by data type, and Contains asks those sets before it evaluates the remaining items one
 * by one. GetTruth yields Unknown for a null value.
 */
#include "expr_in_list.h"

#include <algorithm>

namespace krv {

void TKRVExprNodeInList::Bind(const TKRVScope& scope) {
  constexpr size_t kMany = 8;
  TKRVExprNodeCondition::Bind(scope);
  constants_.clear();
  others_.clear();
  for (const Ptr& item : std::span(Children).subspan(1)) {
    // Children includes the value, so sets are used from 8 items on: 8 items make 9 children, and
    // 9 > 8.
    const TKRVExprNodeConst* const constant = Children.size() > kMany ? item->AsConst() : nullptr;
    if (!constant) {
      others_.push_back(item.get());
      continue;
    }
    const TKRVVariant& value = constant->Value;
    auto set = std::ranges::find(constants_, value.DataType(), &TValueSet::Type);
    if (set == constants_.end()) {
      set = constants_.emplace(set, true);
      set->Start(value.DataType());
    }
    set->Add(value);
  }
}

bool TKRVExprNodeInList::Contains(const TKRVVariant& value) {
  return std::ranges::any_of(constants_, [&](TValueSet& set) { return set.Contains(value); }) ||
         std::ranges::any_of(others_, [&](TKRVExprNode* other) {
           const TKRVVariant& item = other->GetValue();
           return !item.IsNull() && value.CompareInAnyCase(item) == 0;
         });
}

TTruth TKRVExprNodeInList::GetTruth() {
  const TKRVVariant& value = Children[0]->GetValue();
  if (value.IsNull()) return TTruth::Unknown;
  return ToTruth(Contains(value) == (Operator == TKRVExprOperator::In));
}

}  // namespace krv
