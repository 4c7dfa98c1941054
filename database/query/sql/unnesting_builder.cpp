#include <algorithm>

#include "integer_field.h"
#include "tree_builder.h"
#include "value_key.h"

namespace krv {

namespace {

// Whether "own = outer" correlates the subquery: `own` reads only its rows, and `outer` only those
// around it. A column of `own`'s type must hold its values unchanged.
bool IsCorrelation(TKRVExprNode& own, TKRVExprNode& outer) {
  if (own.IsFixed() || own.GetOuterDepth() > 0 || !TKRVExpression::IsRepeatable(own)) return false;
  if (!outer.IsFixed() || outer.GetOuterDepth() == 0 || !TKRVExpression::IsRepeatable(outer))
    return false;
  try {
    const BaseType type = AdvancedTypeToBaseType(own.GetDataType());
    return (own.AsField() || IsIntegerType(type)) &&
           GetKeyKind(type, AdvancedTypeToBaseType(outer.GetDataType())) != TKeyKind::None;
  } catch (const EKRVException&) {
    return false;  // evaluating the operands tells whether it is an error
  }
}

}  // namespace

std::optional<TUnnestedQuery> TKRVTreeBuilder::BuildUnnested(TKRVSelect& select) {
  Ptr rows = BuildSource(select);
  TKRVExpression& where = select.WhereCondition;
  ResolveAliases(where, select, *rows);
  if (!TakeUnknown(where, *rows).IsEmpty()) return {};
  where.Bind(rows->ScopeWith(outer_));
  const TKRVExpression equalities = where.TakeConditions([](TKRVExprNode& node) {
    return node.Operator == TKRVExprOperator::Equal &&
           (IsCorrelation(*node.Children[0], *node.Children[1]) ||
            IsCorrelation(*node.Children[1], *node.Children[0]));
  });
  if (equalities.IsEmpty() || equalities.CountsRows() || where.CountsRows()) return {};
  rows->TakeConditions(where);
  if (!where.IsEmpty()) return {};

  TUnnestedQuery query;
  auto source = std::make_unique<TKRVAOLimited>(std::move(rows));
  query.Source = source.get();
  rows = std::move(source);
  std::vector<TKRVGroupKey> keys;
  for (TKRVExprNode* equality : equalities.GetConditions()) {
    const size_t own = equality->Children[0]->IsFixed() ? 1 : 0;
    query.OuterValues.emplace_back(std::move(equality->Children[1 - own]));
    TKRVExpression value(std::move(equality->Children[own]));
    value.Bind(rows->ScopeWith(outer_));
    TKRVGroupKey& key = keys.emplace_back();
    key.Name = std::to_string(keys.size() - 1);
    if (const TKRVExprNodeField* const field = value.AsField()) {
      key.Source = rows->Fields[static_cast<size_t>(rows->NumberOf(*field->GetColumn()))];
    } else {
      key.Expression = std::move(value);
    }
  }

  query.IsGrouped = std::ranges::any_of(select.SelectList, [](const TKRVSelectListItem& item) {
    return item.Expression.IsAggregated();
  });
  if (query.IsGrouped) {
    const size_t count = keys.size();
    auto groups = std::make_unique<TKRVAOGroupBy>(std::move(rows), std::move(keys));
    for (const TKRVSelectListItem& item : select.SelectList)
      groups->AddAggregates(item.Expression, outer_);
    keys.clear();
    for (size_t i = 0; i < count; ++i) {
      const auto isKey = [i](const TKRVFieldLink& field) { return field.Column.FieldNo == i; };
      keys.push_back({std::to_string(i), *std::ranges::find_if(groups->Fields, isKey), {}});
    }
    rows = std::move(groups);
  }
  std::vector<TKRVOutputColumn> columns;
  if (!select.SelectList.empty()) columns = MakeOutput(select, *rows);
  for (TKRVGroupKey& key : keys) {
    columns.push_back({std::move(key.Name), std::move(key.Source), std::move(key.Expression)});
    DescribeOutput(columns.back());
  }
  query.Rows = std::make_unique<TKRVAOTableExpr>(std::move(rows), std::move(columns), false);
  for (const TKRVFieldLink& field : query.Rows->Fields) field.Column.MarkNeeded();
  return query;
}

}  // namespace krv
