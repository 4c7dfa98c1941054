#include "tree_builder.h"

#include <algorithm>

#include "column_names.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "order_operators.h"
#include "syntax_hints.h"

namespace krv {

namespace {

// Throws for id NOT IN (SELECT "id" …), which compares with the word, and so holds for every row.
void RefuseTextForColumn(const TKRVSelect& select, TKRVAO& source) {
  for (const TKRVSelectListItem& item : select.SelectList) {
    const auto* const text =
        item.IsExpression() ? FindQuotedText(*item.Expression.Root()) : nullptr;
    TKRVColumn column;
    if (text && source.FindColumn("", text->Value.GetAsString(), column))
      throw TextForColumn(*text);
  }
}

}  // namespace

TKRVAO::Ptr TKRVTreeBuilder::Build(TKRVQueryExpression& query) {
  Ptr rows = BuildQuery(query);
  for (const TKRVFieldLink& field : rows->Fields) field.Column.MarkNeeded();
  return rows;
}

TKRVAO::Ptr TKRVTreeBuilder::BuildQuery(TKRVQueryExpression& query) {
  if (query.Select) return BuildSelect(*query.Select, query.SortSpecs);
  return Order(BuildSetOperation(query), query.SortSpecs);
}

TKRVAO::Ptr TKRVTreeBuilder::BuildSelect(TKRVSelect& select, const SortSpecs& orderOfAll) {
  if (select.WhereCondition.IsAggregated()) {
    throw EKRVException(
        errors::WhereNotApplicable,
        "Search condition is not applicable: aggregates can only be tested in HAVING");
  }
  Ptr rows = BuildSource(select);
  TKRVAO& source = *rows;
  sources_.push_back(&source);
  if (select.IsOperand) RefuseTextForColumn(select, source);
  ResolveAliases(select.WhereCondition, select, *rows);
  TKRVExpression late = TakeUnknown(select.WhereCondition, *rows);
  select.WhereCondition.Bind(rows->ScopeWith(outer_));
  rows->TakeConditions(select.WhereCondition);
  if (!select.WhereCondition.IsEmpty()) {
    throw EKRVException(errors::WhereNotApplicable, "Search condition is not applicable");
  }
  // For DISTINCT: the rows of a single table are also ordered by the columns that ORDER BY doesn't
  // name.
  const bool isOneTable = select.TableRefs.size() == 1 && !select.TableRefs[0].IsJoin() &&
                          !select.TableRefs[0].Subquery;

  const bool isGrouped = !select.GroupByFields.empty() ||
                         std::ranges::any_of(select.SelectList, [](const TKRVSelectListItem& item) {
                           return item.Expression.IsAggregated();
                         });
  if (isGrouped) {
    ResolveAliases(select.HavingCondition, select, *rows);
    std::unique_ptr<TKRVAOGroupBy> groups = BuildGroups(select, std::move(rows));
    groups->AddAggregates(select.HavingCondition, outer_);
    late.AndWith(TakeUnknown(select.HavingCondition, *groups));
    select.HavingCondition.Bind(groups->ScopeWith(outer_));
    groups->TakeConditions(select.HavingCondition);
    rows = std::move(groups);
  }
  if (!select.HavingCondition.IsEmpty()) {
    throw EKRVException(errors::HavingNotApplicable,
                        isGrouped ? "Having condition is not applicable"
                                  : "Having condition is not applicable without GROUP BY");
  }

  if (isOneTable && !isGrouped) CheckQualifiers(select, *rows);
  std::vector<TKRVOutputColumn> columns = MakeOutput(select, *rows);
  const size_t shown = columns.size();
  if (!select.Distinct) AddSortColumns(select.SortSpecs, *rows, isGrouped, columns);
  // Rows are put in order before TOP cuts them, by the order of the whole if it has to be.
  const bool isCut = select.TopCount >= 0;
  const bool takesOrderOfAll = isCut && select.SortSpecs.empty();
  const SortSpecs& order = takesOrderOfAll ? orderOfAll : select.SortSpecs;
  auto projection =
      std::make_unique<TKRVAOTableExpr>(std::move(rows), std::move(columns), !select.Distinct);
  CheckNames(late, source, *projection);
  projection->TakeLateConditions(std::move(late));
  rows = std::move(projection);

  int64_t limit = -1;
  if (isCut && __builtin_add_overflow(select.TopFirstRow - 1, select.TopCount, &limit)) limit = -1;
  rows = Order(std::move(rows), order, select.Distinct, isOneTable && !isGrouped, limit);
  if (isCut) {
    rows = std::make_unique<TKRVAOSQLTopRowCount>(std::move(rows), select.TopCount,
                                                  select.TopFirstRow);
  }
  if (rows->Fields.size() > shown) rows = KeepFirstColumns(std::move(rows), shown);
  return takesOrderOfAll ? std::move(rows) : Order(std::move(rows), orderOfAll);
}

bool TKRVTreeBuilder::Knows(TKRVExprNode& condition, TKRVAO& rows) const {
  const TKRVScope scope = rows.ScopeWith(outer_);
  const auto knows = [&](TKRVExprNode& node, auto&& self) -> bool {
    if (const TKRVExprNodeField* field = node.AsField()) {
      TKRVColumn column;
      return std::ranges::any_of(scope, [&](TKRVRowSource* source) {
        return source->FindColumn(field->TableName, field->FieldName, column);
      });
    }
    // The argument of an aggregate reads other rows: it isn't checked here.
    return node.AsAggregate() || std::ranges::all_of(node.Children, [&](const auto& child) {
             return self(*child, self);
           });
  };
  return knows(condition, knows);
}

// Replaces pseudonyms that the select list gives to plain columns by these columns. Marks those in double quotes, which
// are refused like columns.
void TKRVTreeBuilder::ResolveAliases(TKRVExpression& condition, const TKRVSelect& select,
                                     TKRVAO& rows) const {
  condition.ForEachNode([&](TKRVExprNode& node) {
    TKRVExprNodeConst* const text = node.AsConst();
    if (text && text->HasDoubleQuotes && !text->Value.IsNull()) {
      text->IsPseudonym = std::ranges::any_of(select.SelectList, [&](const auto& item) {
        return EqualIgnoringCase(item.Pseudonym, text->Value.GetAsString());
      });
    }
    TKRVExprNodeField* const field = node.AsField();
    if (!field || Knows(node, rows)) return true;
    for (const TKRVSelectListItem& item : select.SelectList) {
      const bool isMeant =
          !item.IsExpression() && EqualIgnoringCase(item.Pseudonym, field->FieldName) &&
          (field->TableName.empty() || EqualIgnoringCase(item.TableName, field->TableName));
      if (!isMeant) continue;
      field->TableName = item.TableName;
      field->FieldName = item.FieldName;
      break;
    }
    return true;
  });
}

// A name in a late condition that neither the source nor the select list has is an error of its own,
// before the condition is bound and another name fails.
void TKRVTreeBuilder::CheckNames(const TKRVExpression& late, TKRVAO& source,
                                 const TKRVAO& output) const {
  late.ForEachNode([&](TKRVExprNode& node) {
    const TKRVExprNodeField* const field = node.AsField();
    if (field && !Knows(node, source) && !output.FindShownField(field->TableName, field->FieldName))
      throw FieldNotFound(errors::FieldUnknown, field->FullName());
    return !node.AsAggregate();
  });
}

// Takes out the conditions that name columns which only the select list makes.
TKRVExpression TKRVTreeBuilder::TakeUnknown(TKRVExpression& condition, TKRVAO& rows) const {
  return condition.TakeConditions([&](TKRVExprNode& node) { return !Knows(node, rows); });
}

// Over one table, a qualifier in the select list names that table, or one of an enclosing query.
void TKRVTreeBuilder::CheckQualifiers(const TKRVSelect& select, TKRVAO& rows) const {
  const TKRVFieldLink& own = rows.Fields[0];
  for (const TKRVSelectListItem& item : select.SelectList) {
    if (own.IsIn(item.TableName, false) || own.IsIn(item.TableName, true)) continue;
    TKRVExprNodeField field(item.TableName, item.FieldName);
    if (Knows(field, rows)) continue;
    throw EKRVException::CreateFmt(
        errors::TableReferenceInvalid,
        "Invalid table name in reference. Table name = %s, table alias = %s, tname = %s",
        UpperCaseName(own.TableName), UpperCaseName(own.Alias), UpperCaseName(item.TableName));
  }
}

std::vector<TKRVOutputColumn> TKRVTreeBuilder::MakeOutput(TKRVSelect& select, TKRVAO& rows) const {
  std::vector<TKRVOutputColumn> columns;
  TColumnNames names;
  const TKRVScope scope = rows.ScopeWith(outer_);
  const auto add = [&](const std::string& name, TKRVFieldLink source, TKRVExpression expression) {
    TKRVOutputColumn column{names.Take(name), std::move(source), std::move(expression)};
    column.Expression.Bind(scope);
    DescribeOutput(column);
    columns.push_back(std::move(column));
  };
  const auto addAll = [&](const std::string& table) {
    const size_t before = columns.size();
    for (const bool byHiddenName : {false, true}) {
      for (const TKRVFieldLink& field : rows.Fields) {
        const bool isShown = !table.empty() || !field.IsReplaced();
        if (isShown && field.IsIn(table, byHiddenName)) add(field.ShownName(), field, {});
      }
      if (columns.size() > before) break;
    }
    if (columns.size() == before) {
      throw FieldNotFound(errors::ColumnUnknown, table + ".*");
    }
  };

  if (select.SelectList.empty()) addAll({});
  for (TKRVSelectListItem& item : select.SelectList) {
    if (item.IsExpression()) {
      const std::string name =
          item.Pseudonym.empty() ? "Expr" + std::to_string(columns.size() + 1) : item.Pseudonym;
      add(name, {}, std::move(item.Expression));
      continue;
    }
    if (item.AllFields()) {
      addAll(item.TableName);
      continue;
    }
    const std::string& name = item.Pseudonym.empty() ? item.FieldName : item.Pseudonym;
    if (const TKRVFieldLink* field = rows.FindField(item.TableName, item.FieldName)) {
      add(name, *field, {});
    } else {
      // The name may be a column of an enclosing query.
      TKRVExpression outer(std::make_unique<TKRVExprNodeField>(item.TableName, item.FieldName));
      if (!Knows(*outer.Root(), rows)) {
        throw FieldNotFound(errors::ColumnUnknown, QualifiedName(item.TableName, item.FieldName));
      }
      add(name, {}, std::move(outer));
    }
  }
  return columns;
}

// ORDER BY may name a column of GROUP BY that isn't selected, or a table's own column, while the
// select list has only the common column by which USING or NATURAL has replaced it. Such columns
// are added under a name that no statement can use, behind those of the select list, which are
// found first.
void TKRVTreeBuilder::AddSortColumns(const SortSpecs& order, const TKRVAO& rows, bool isGrouped,
                                     std::vector<TKRVOutputColumn>& columns) {
  for (const TKRVSortSpecification& specification : order) {
    if (!isGrouped && specification.TableName.empty()) continue;
    const TKRVFieldLink* const field =
        rows.FindField(specification.TableName, specification.FieldName);
    if (!field || !(isGrouped || field->IsReplaced())) continue;
    const bool isSelected = std::ranges::any_of(columns, [&](const TKRVOutputColumn& column) {
      return column.Expression.IsEmpty() && column.Source.IsReplaced() == field->IsReplaced() &&
             rows.NumberOf(column.Source.Column) == field - rows.Fields.data();
    });
    if (isSelected) continue;
    columns.push_back({std::string(columns.size(), '\0'), *field, {}});
    DescribeOutput(columns.back());
  }
}

TKRVAO::Ptr TKRVTreeBuilder::KeepFirstColumns(Ptr rows, size_t count) {
  std::vector<TKRVOutputColumn> columns;
  for (size_t i = 0; i < count; ++i) {
    columns.push_back({rows->Fields[i].FieldName, rows->Fields[i], {}});
    DescribeOutput(columns.back());
  }
  return std::make_unique<TKRVAOTableExpr>(std::move(rows), std::move(columns));
}

// With `orderByAll`, distinct rows are ordered by all columns that the order doesn't name. Only the
// first `limit` rows are wanted, unless that is -1.
TKRVAO::Ptr TKRVTreeBuilder::Order(Ptr rows, const SortSpecs& order, bool distinct, bool orderByAll,
                                   int64_t limit) const {
  TColumnOrder columns;
  for (const TKRVSortSpecification& specification : order) {
    const std::string& name = specification.FieldName;
    const TKRVFieldLink* field = nullptr;
    if (const std::optional<int64_t> number = specification.GetNumber()) {
      // The columns that AddSortColumns adds have no number.
      if (*number < 1 || *number > static_cast<int64_t>(rows->Fields.size()) ||
          rows->Fields[static_cast<size_t>(*number - 1)].FieldName.starts_with('\0')) {
        throw EKRVException::CreateFmt(errors::OrderByNumberInvalid,
                                       "Invalid field number in ORDER BY clause: %d", *number);
      }
      field = &rows->Fields[static_cast<size_t>(*number - 1)];
    } else {
      field = rows->FindShownField(specification.TableName, name);
    }
    const auto isOwnName = [&](const TKRVFieldLink* link) {
      return link && EqualIgnoringCase(link->SourceName, name);
    };
    // Behind a table's name, a name means that table's column, even if the result has another
    // column of that name.
    const bool mayMeanOther = !specification.TableName.empty() && !isOwnName(field);
    const bool exists =
        (!field || mayMeanOther) && std::ranges::any_of(sources_, [&](const TKRVAO* source) {
          return isOwnName(source->FindField(specification.TableName, name));
        });
    if (!field || exists) {
      // A subquery for a value or a list has no room for a second column.
      throw EKRVException::CreateFmt(
          errors::OrderByFieldUnknown,
          exists
              ? "Column '%s' from ORDER BY clause is not selected: add it to the select list, and "
                "in a subquery write SELECT a FROM (SELECT TOP 1 a, b FROM t ORDER BY b)"
              : "Column '%s' from ORDER BY clause not found",
          QualifiedName(specification.TableName, name));
    }
    field->Column.MarkNeeded();
    columns.emplace_back(field - rows->Fields.data(), specification.Descending);
  }
  if (distinct && orderByAll) {
    for (size_t i = 0; i < rows->Fields.size(); ++i) {
      const bool isNamed =
          std::ranges::any_of(columns, [i](const auto& column) { return column.first == i; });
      if (!isNamed) columns.emplace_back(i, false);
    }
  }
  if (distinct && orderByAll) rows->AllowAnyOrder(true);
  // An index gives the first rows at once.
  const size_t presorted = limit >= 0 && !distinct ? rows->TakeOrder(columns, limit) : 0;
  if (presorted == columns.size() && !distinct) return rows;
  return std::make_unique<TKRVAOSorted>(std::move(rows), columns, presorted, distinct, limit,
                                        useFiles_);
}

}  // namespace krv
