#include "live_query.h"

#include <algorithm>

#include "table_rows.h"

namespace krv {

namespace {

// Whether a single table has everything that the query asks for, as it is.
bool IsPlain(const TKRVSelect& select) {
  return select.TableRefs.size() == 1 && !select.TableRefs[0].IsJoin() &&
         !select.TableRefs[0].Subquery && !select.Distinct && select.TopCount < 0 &&
         select.Into.TableName.empty() && select.GroupByFields.empty() &&
         select.HavingCondition.IsEmpty() && !select.WhereCondition.CountsRows() &&
         std::ranges::none_of(select.SelectList, [&](const TKRVSelectListItem& item) {
           return item.IsExpression() || (item.AllFields() && select.SelectList.size() > 1);
         });
}

}  // namespace

std::unique_ptr<TLiveQuery> TLiveQuery::Open(TKRVSQLTables& tables, TKRVQueryExpression& query) {
  if (!query.Select || !IsPlain(*query.Select)) return nullptr;
  TKRVSelect& select = *query.Select;
  const TKRVTableReference& source = select.TableRefs[0];
  std::unique_ptr<TLiveQuery> live(new TLiveQuery(tables.OpenAlone(source.Table)));
  TKRVTableRows rows(live->Cursor(), source.Pseudonym);
  if (!select.WhereCondition.IsEmpty() && !select.WhereCondition.Root()->AppliesTo(rows)) {
    return nullptr;
  }
  if (!live->Shows(select, query.SortSpecs.empty() ? select.SortSpecs : query.SortSpecs)) {
    return nullptr;
  }
  if (!select.WhereCondition.IsEmpty()) tables.MayChange = true;
  live->filter_ = std::move(select.WhereCondition);
  live->alias_ = source.Pseudonym;
  live->Refresh();
  return live;
}

// Binds the condition anew, since subqueries keep their results until then.
void TLiveQuery::Refresh() {
  Cursor().UpdateIndexDefs();
  if (!filter_.IsEmpty()) filter_.BindToScan(std::make_unique<TKRVTableRows>(Cursor(), alias_));
  if (!order_.empty() && !Cursor().IsIndexSelected()) Cursor().SetIndexName(FindIndexForOrder());
  if (!filter_.IsEmpty()) Cursor().SetSQLFilterExpression(&filter_);
}

// Details are mostly sorted behind their master's number. An index that begins with columns in which all records of the
// result are equal has these in order, which saves sorting the whole table.
std::string TLiveQuery::FindIndexForOrder() {
  const TKRVIndexDefs& indexes = Cursor().IndexDefs;
  std::vector<TKRVFieldComparison> comparisons;
  if (!filter_.IsEmpty()) filter_.ListComparisons(comparisons);
  const auto isFixed = [&](const TKRVIndexColumn& column) {
    const int field = Cursor().TableFieldDefs.IndexOfName(column.Name);
    return std::ranges::any_of(comparisons, [field](const TKRVFieldComparison& comparison) {
      return std::cmp_equal(comparison.FieldNo, field) && !comparison.IgnoreCase &&
             comparison.Relation == TKRVKeyRelation::Equal;
    });
  };
  for (const TKRVIndexDef& def : indexes) {
    std::vector<TKRVIndexColumn> columns(def.Columns.begin(),
                                         std::ranges::find_if_not(def.Columns, isFixed));
    if (columns.empty()) continue;
    columns.insert(columns.end(), order_.begin(), order_.end());
    if (const auto found = indexes.FindMatchingIndex(columns, Cursor().Session->SessionID))
      return indexes.FindByObjectID(*found)->Name;
  }
  return Cursor().CreateTemporaryIndex(order_);
}

// Sets the columns and the order. False when the query names anything but columns.
bool TLiveQuery::Shows(const TKRVSelect& select, const std::vector<TKRVSortSpecification>& order) {
  TKRVLocalCursor& cursor = Cursor();
  TKRVTableRows rows(cursor, select.TableRefs[0].Pseudonym);
  TKRVColumn column;
  std::vector<std::string> names, aliases;
  for (const TKRVSelectListItem& item : select.SelectList) {
    const std::string& name = item.AllFields() ? cursor.TableFieldDefs[0].Name : item.FieldName;
    if (!rows.FindColumn(item.TableName, name, column)) return false;
    if (item.AllFields()) break;  // the only item: all columns are shown already
    names.push_back(cursor.TableFieldDefs[column.FieldNo].Name);
    aliases.push_back(item.Pseudonym.empty() ? item.FieldName : item.Pseudonym);
  }
  if (!names.empty()) cursor.SetProjection(names, aliases);

  for (const TKRVSortSpecification& specification : order) {
    const std::string& name = specification.FieldName;
    const std::string& table = specification.TableName;
    const bool isColumn = rows.FindColumn(table, name, column);
    int field = table.empty() || !isColumn ? cursor.FieldDefs.IndexOfName(name) : -1;
    if (const std::optional<int64_t> number = specification.GetNumber()) {
      field = std::cmp_less_equal(*number, cursor.FieldDefs.GetCount())
                  ? static_cast<int>(*number) - 1
                  : -1;
    } else if (field < 0 && isColumn) {
      const auto shown = std::ranges::find(cursor.FieldDefs, static_cast<int32_t>(column.FieldNo),
                                           &TKRVFieldDef::TableFieldNo);
      if (shown != cursor.FieldDefs.end())
        field = static_cast<int>(shown - cursor.FieldDefs.begin());
    }
    if (field < 0 || IsBaseBlobType(cursor.FieldDefs[field].Type)) return false;
    TKRVIndexColumn& sorted = order_.emplace_back();
    sorted.Name = cursor.TableFieldDefs[cursor.FieldDefs[field].TableFieldNo].Name;
    sorted.Descending = specification.Descending;
  }
  return true;
}

}  // namespace krv
