// "The ten newest, with details": subqueries in the select list of a TOP are run only for the rows
// that are left. Below the order and the TOP their columns are NULL, and what they read is carried
// along.

#include <algorithm>
#include <utility>

#include "carried_columns.h"
#include "code_page.h"
#include "tree_builder.h"

namespace krv {

namespace {

const std::byte* const kNoRecord = nullptr;

bool IsOrderedBy(const std::vector<TKRVSortSpecification>& order, const std::string& name,
                 size_t number) {
  return std::ranges::any_of(order, [&](const TKRVSortSpecification& specification) {
    return EqualIgnoringCase(specification.FieldName, name) ||
           specification.GetNumber() == static_cast<int64_t>(number);
  });
}

}  // namespace

TKRVTreeBuilder::TDetails TKRVTreeBuilder::TakeDetails(TKRVAO& rows, const SortSpecs& order,
                                                       std::vector<TKRVOutputColumn>& columns) {
  TDetails details;
  details.Rows = &rows;
  for (size_t i = 0; i < columns.size(); ++i) {
    const TKRVExpression& expression = columns[i].Expression;
    // Aggregates show the group of the row that is being made.
    if (!expression.HasSubquery() || expression.IsAggregated() || expression.CountsRows() ||
        IsOrderedBy(order, columns[i].Name, i + 1)) {
      continue;
    }
    for (const TKRVColumn& column : TKRVExpression::ListOwnColumns(*expression.Root())) {
      const auto isSame = [&](const TKRVColumn& known) { return known.IsSameAs(column); };
      if (std::ranges::none_of(details.Read, isSame)) details.Read.push_back(column);
    }
    TKRVOutputColumn missing;
    missing.Name = columns[i].Name;
    missing.Source.Column.Record = &kNoRecord;
    missing.Source.Column.Declared = AdvancedType::Logical;
    missing.Source.Column.Type = BaseType::Logical;
    DescribeOutput(missing);
    details.Columns.emplace_back(i, std::exchange(columns[i], std::move(missing)));
  }
  details.FirstRead = columns.size();
  for (const TKRVColumn& column : details.Read) {
    TKRVOutputColumn& carried = columns.emplace_back(std::string(columns.size(), '\0'));
    carried.Source.Column = column;
    DescribeOutput(carried);
  }
  return details;
}

// Without the columns that only the order or the details needed.
TKRVAO::Ptr TKRVTreeBuilder::KeepFirstColumns(Ptr rows, size_t count, TDetails details) {
  std::vector<TKRVOutputColumn> columns;
  for (size_t i = 0; i < count; ++i)
    DescribeOutput(columns.emplace_back(rows->Fields[i].FieldName, rows->Fields[i]));
  for (auto& [number, column] : details.Columns) columns[number] = std::move(column);
  std::unique_ptr<TKRVRowSource> names;
  if (!details.Columns.empty()) {
    names = std::make_unique<TCarriedColumns>(*details.Rows, std::move(details.Read), *rows,
                                              details.FirstRead);
  }
  return std::make_unique<TKRVAOTableExpr>(std::move(rows), std::move(columns), std::move(names));
}

}  // namespace krv
