#include <algorithm>

#include "krv_exception.h"
#include "native_errors.h"
#include "tree_builder.h"

namespace krv {

std::unique_ptr<TKRVAOGroupBy> TKRVTreeBuilder::BuildGroups(TKRVSelect& select, Ptr source) const {
  TKRVAO& rows = *source;
  std::vector<TKRVGroupKey> keys;
  for (const TKRVFieldReference& field : select.GroupByFields) {
    keys.push_back(MakeGroupKey(field, select, rows));
    keys.back().Expression.Bind(rows.ScopeWith(outer_));
  }
  auto groups = std::make_unique<TKRVAOGroupBy>(std::move(source), std::move(keys));
  CheckGrouped(select, *groups, rows);
  for (const TKRVSelectListItem& item : select.SelectList) {
    groups->AddAggregates(item.Expression, outer_);
  }
  return groups;
}

// A name in GROUP BY may be the pseudonym of an expression in the select list, a column, or the
// pseudonym of a column.
TKRVGroupKey TKRVTreeBuilder::MakeGroupKey(const TKRVFieldReference& field, TKRVSelect& select,
                                           const TKRVAO& source) const {
  const auto findItem = [&](bool isExpression) {
    return std::ranges::find_if(select.SelectList, [&](const TKRVSelectListItem& item) {
      return item.IsExpression() == isExpression && !item.Expression.IsAggregated() &&
             EqualIgnoringCase(item.Pseudonym, field.FieldName);
    });
  };
  if (field.TableName.empty()) {
    const auto item = findItem(true);
    if (item != select.SelectList.end()) {
      TKRVGroupKey key{item->Pseudonym, {}, std::move(item->Expression)};
      // The item now names the group's column. An input column may have the same name: a table name
      // that no statement can write keeps the two apart.
      key.Source.SourceName = item->FieldName = item->Pseudonym;
      key.Source.TableName = item->TableName = std::string(1, '\0');
      item->Expression = {};
      return key;
    }
  }
  const TKRVFieldLink* column = source.FindField(field.TableName, field.FieldName);
  if (!column && field.TableName.empty()) {
    const auto item = findItem(false);
    if (item != select.SelectList.end()) {
      column = source.FindField(item->TableName, item->FieldName);
    }
  }
  if (!column) {
    throw EKRVException::CreateFmt(
        errors::GroupByFieldInvalid,
        "Invalid field for GROUP BY. Table name = '%s', FieldName = '%s', i = %d, FieldExists = %d",
        field.TableName, field.FieldName, &field - select.GroupByFields.data(), 0);
  }
  return {column->ShownName(), *column, {}};
}

// Throws when something outside aggregates reads a column that isn't the same in all rows of a
// group.
void TKRVTreeBuilder::CheckGrouped(const TKRVSelect& select, TKRVAOGroupBy& groups,
                                   const TKRVAO& source) const {
  for (const TKRVSelectListItem& item : select.SelectList) {
    if (!item.IsExpression()) {
      if (item.AllFields() || groups.FindField(item.TableName, item.FieldName)) continue;
      const TKRVFieldLink* column = source.FindField(item.TableName, item.FieldName);
      if (!column) continue;  // an error when the output is made, unless an enclosing query has it
      throw EKRVException::CreateFmt(
          errors::ColumnNotGrouped,
          "Field is not included in GROUP BY list. Table name = '%s', Field name = '%s', "
          "FieldNo = %d, Found field name = '%s'",
          item.TableName, item.FieldName, column - source.Fields.data(), column->ShownName());
    }
    item.Expression.ForEachNode([&](TKRVExprNode& node) {
      const TKRVExprNodeField* field = node.AsField();
      if (field && !groups.FindField(field->TableName, field->FieldName) &&
          source.FindField(field->TableName, field->FieldName)) {
        throw EKRVException::CreateFmt(
            errors::ExpressionNotGrouped,
            "Expression (Name=\"%s\", DisplayName=\"%s\") cannot be used with GROUP BY. Possibly "
            "expression is not aggregate, but it uses fields not included into group fields",
            item.Pseudonym, item.Pseudonym);
      }
      return !node.AsAggregate();
    });
  }
}

}  // namespace krv
