#include "query_parts.h"

#include <algorithm>
#include <charconv>

namespace krv {

namespace {

bool CountsRowsIn(const TKRVTableReference& reference) {
  if (reference.Subquery) return CountsRows(*reference.Subquery);
  return reference.IsJoin() && (reference.OnCondition.CountsRows() ||
                                CountsRowsIn(*reference.Left) || CountsRowsIn(*reference.Right));
}

}  // namespace

std::optional<int64_t> TKRVSortSpecification::GetNumber() const {
  const char* const end = FieldName.data() + FieldName.size();
  int64_t number = 0;
  const auto [last, error] = std::from_chars(FieldName.data(), end, number);
  if (!MayBeNumber || !TableName.empty() || error != std::errc() || last != end) return {};
  return number;
}

bool CountsRows(const TKRVQueryExpression& query) {
  if (!query.Select) return CountsRows(*query.Left) || CountsRows(*query.Right);
  const TKRVSelect& select = *query.Select;
  return select.WhereCondition.CountsRows() || select.HavingCondition.CountsRows() ||
         std::ranges::any_of(select.TableRefs, CountsRowsIn) ||
         std::ranges::any_of(select.SelectList, &TKRVExpression::CountsRows,
                             &TKRVSelectListItem::Expression);
}

bool HasOneRow(const TKRVQueryExpression& query) {
  if (!query.Select) return false;
  const TKRVSelect& select = *query.Select;
  return select.TopCount < 0 && select.GroupByFields.empty() && select.HavingCondition.IsEmpty() &&
         std::ranges::any_of(select.SelectList, &TKRVExpression::IsAggregated,
                             &TKRVSelectListItem::Expression);
}

}  // namespace krv
