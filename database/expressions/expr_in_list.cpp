#include "expr_in_list.h"

#include <algorithm>
#include <ranges>

#include "collation.h"
#include "integer_field.h"

namespace krv {

// A memo is any text: as such it is looked up like a wide one.
TKRVExprNodeInList::Kind TKRVExprNodeInList::KindOf(const TKRVVariant& value) {
  const BaseType type = value.DataType();
  if (value.IsNull()) return Kind::Other;
  if (IsIntegerType(type)) return Kind::Whole;
  if (value.IsString() && !value.IsWideString()) return Kind::NarrowText;
  const bool isMemo = type == BaseType::Memo || type == BaseType::WideMemo;
  return value.IsWideString() || isMemo ? Kind::WideText : Kind::Other;
}

void TKRVExprNodeInList::Bind(const TKRVScope& scope) {
  constexpr size_t kMany = 8;
  TKRVExprNodeCondition::Bind(scope);
  sorted_.clear();
  folded_.clear();
  if (Children.size() <= kMany) return;
  bool isText = true, isOneKind = true;
  for (size_t i = 1; i < Children.size(); ++i) {
    const auto* constant = Children[i]->AsConst();
    const Kind kind = constant ? KindOf(constant->Value) : Kind::Other;
    if (i == 1) kind_ = kind;
    isOneKind &= kind == kind_ && kind != Kind::Other;
    isText &= kind == Kind::NarrowText || kind == Kind::WideText;
    if (!isOneKind && !isText) return;
  }
  for (const Ptr& item : Children | std::views::drop(1)) {
    const TKRVVariant& value = item->AsConst()->Value;
    if (isText) folded_.push_back(FoldCase(value.GetAsWideString()));
    if (isOneKind && kind_ != Kind::WideText) sorted_.push_back(value);
  }
  std::ranges::sort(folded_);
  std::ranges::sort(
      sorted_, [](const TKRVVariant& a, const TKRVVariant& b) { return a.Compare(b, true) < 0; });
}

bool TKRVExprNodeInList::Contains(const TKRVVariant& value) const {
  const Kind kind = KindOf(value);
  if (!sorted_.empty() && kind == kind_) {
    const auto found = std::ranges::partition_point(
        sorted_, [&](const TKRVVariant& item) { return value.Compare(item, true) > 0; });
    return found != sorted_.end() && value.Compare(*found, true) == 0;
  }
  if (!folded_.empty() && (kind == Kind::NarrowText || kind == Kind::WideText))
    return std::ranges::binary_search(folded_, FoldCase(value.GetAsWideString()));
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
