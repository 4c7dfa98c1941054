#include "expr_in_list.h"

#include <algorithm>
#include <ranges>

#include "integer_field.h"

namespace krv {

TKRVExprNodeInList::Kind TKRVExprNodeInList::KindOf(const TKRVVariant& value) {
  if (value.IsNull()) return Kind::Other;
  if (IsIntegerType(value.DataType())) return Kind::Whole;
  return value.IsString() && !value.IsWideString() ? Kind::Text : Kind::Other;
}

void TKRVExprNodeInList::Bind(const TKRVScope& scope) {
  constexpr size_t kMany = 8;
  TKRVExprNodeCondition::Bind(scope);
  sorted_.clear();
  if (Children.size() <= kMany) return;
  for (const Ptr& item : Children | std::views::drop(1)) {
    const auto* constant = item->AsConst();
    const Kind kind = constant ? KindOf(constant->Value) : Kind::Other;
    if (kind == Kind::Other || (!sorted_.empty() && kind != kind_)) {
      sorted_.clear();
      return;
    }
    kind_ = kind;
    sorted_.push_back(constant->Value);
  }
  std::ranges::sort(
      sorted_, [](const TKRVVariant& a, const TKRVVariant& b) { return a.Compare(b, true) < 0; });
}

bool TKRVExprNodeInList::Contains(const TKRVVariant& value) const {
  if (!sorted_.empty() && KindOf(value) == kind_) {
    const auto found = std::ranges::partition_point(
        sorted_, [&](const TKRVVariant& item) { return value.Compare(item, true) > 0; });
    return found != sorted_.end() && value.Compare(*found, true) == 0;
  }
  return std::ranges::any_of(Children | std::views::drop(1), [&](const Ptr& child) {
    const TKRVVariant& item = child->GetValue();
    return !item.IsNull() && value.CompareInAnyCase(item) == 0;
  });
}

TTruth TKRVExprNodeInList::GetTruth() {
  const TKRVVariant& value = Children[0]->GetValue();
  if (value.IsNull()) return TTruth::Unknown;
  return ToTruth(Contains(value) == (Operator == TKRVExprOperator::In));
}

}  // namespace krv
