/*
 * Groups the input in memory and returns one row per group. First either takes the results
 * directly from the input, when there are no keys and the aggregates allow it, or reads all rows,
 * looks up each key's group number and accumulates under it. It then lists the group records in
 * the order of their numbers and sorts pointers to them, so that MakeRow can still derive the
 * number from a record's place. AddAggregates must have registered the aggregates before Bind,
 * which decides from them whether the input may change its order and whether details are needed.
 */
#include "group_operator.h"

#include <algorithm>
#include <cstring>

namespace krv {

TKRVAOGroupBy::TKRVAOGroupBy(Ptr input, std::vector<TKRVGroupKey> keys)
    : input_(std::move(input)), keys_(std::move(keys)) {
  SetRecords({0});
  for (TKRVGroupKey& key : keys_) {
    TKRVFieldLink& link = Fields.emplace_back(key.Source);
    link.FieldName = key.Name;
    key.Source.Column.MarkNeeded();
    layout_.AddColumn(GetTypeFor(key.Expression, key.Source.Column));
  }
  layout_.Finish(&row_[0], this);
  for (size_t i = 0; i < keys_.size(); ++i) {
    Fields[i].Column = layout_.Column(i);
    if (IsBaseBlobType(layout_.Column(i).Type)) largeColumns_.push_back(layout_.Column(i));
  }
  recordSizes_[0] = layout_.RecordSize();
  record_.resize(layout_.RecordSize());
  // Fields that are plain input columns follow the input's order, and computed keys come after
  // them in their own order, as the sort is stable. From here on, a field's position may differ
  // from its key's, so its FieldNo links the two.
  std::ranges::stable_sort(Fields, {}, [this](const TKRVFieldLink& field) {
    const TKRVGroupKey& key = keys_[field.Column.FieldNo];
    return key.Expression.IsEmpty() ? input_->NumberOf(key.Source.Column) : PTRDIFF_MAX;
  });
}

void TKRVAOGroupBy::AddAggregates(const TKRVExpression& expression, const TKRVScope& outer) {
  const TKRVScope scope = input_->ScopeWith(outer);
  // Collected over several calls, as each expression may bring its own aggregates.
  argumentsCountRows_ |= expression.CountsRows();
  expression.ForEachNode([&](TKRVExprNode& node) {
    auto* const aggregate = node.AsAggregate();
    if (!aggregate) return true;
    aggregate->BindArgument(scope);
    aggregates_.push_back(aggregate);
    return false;
  });
}

void TKRVAOGroupBy::Bind(const TKRVScope& outer) {
  input_->Bind(outer);
  const TKRVScope scope = input_->ScopeWith(outer);
  for (TKRVGroupKey& key : keys_) key.Expression.Bind(scope);
  const bool countsRows =
      std::ranges::any_of(keys_, &TKRVExpression::CountsRows, &TKRVGroupKey::Expression);
  for (TKRVExprNodeAggregated* aggregate : aggregates_) aggregate->BindArgument(scope);
  // The input may reorder its rows only if no key, argument or aggregate depends on their order.
  // It may skip repeats only if, besides, all aggregates ignore them.
  if (!countsRows && !argumentsCountRows_ &&
      std::ranges::none_of(aggregates_, &TKRVExprNodeAggregated::DependsOnOrder)) {
    input_->AllowAnyOrder(
        std::ranges::all_of(aggregates_, &TKRVExprNodeAggregated::IgnoresRepeats));
  }
  // Details are put off in the input, and First makes them for each row only if a key or an
  // aggregate reads them.
  input_->PostponeDetails();
  readsDetails_ =
      std::ranges::any_of(keys_,
                          [](const TKRVGroupKey& key) {
                            return key.Expression.IsEmpty() ? key.Source.Column.IsDetail()
                                                            : ReadsDetails(*key.Expression.Root());
                          }) ||
      std::ranges::any_of(
          aggregates_, [](TKRVExprNodeAggregated* aggregate) { return ReadsDetails(*aggregate); });
  TKRVAO::Bind(outer);
}

// Puts the key of the input's current row into `record_`.
void TKRVAOGroupBy::ReadKey() {
  for (size_t i = 0; i < keys_.size(); ++i) {
    if (keys_[i].Expression.IsEmpty()) {
      layout_.Copy(record_.data(), i, keys_[i].Source.Column);
    } else {
      layout_.Put(record_.data(), i, keys_[i].Expression.GetValue());
    }
  }
}

// The number of the group that has the key of the input's current row.
size_t TKRVAOGroupBy::FindGroup() {
  // Remembers how many large objects there were, so that those which ReadKey adds for a known
  // group can be dropped again.
  const size_t objects = layout_.LargeObjectCount();
  ReadKey();
  const TKeyTable::TKey key = key_.Make(record_.data(), record_.size(), largeColumns_);
  // Rows of one group often follow each other, as they do in an index.
  const TKeyTable::TKey last = groups_.Count() > 0 ? groups_[lastGroup_] : TKeyTable::TKey();
  // Comparing with the previous row's key saves a lookup. The empty key that stands in when there
  // are no groups differs in size from a real one.
  if (last.size() == key.size() && std::memcmp(last.data(), key.data(), key.size()) == 0) {
    layout_.ForgetLargeObjects(objects);
    return lastGroup_;
  }
  const auto [group, isNew] = groups_.Insert(key);
  if (!isNew) {
    layout_.ForgetLargeObjects(objects);
  } else if (!largeColumns_.empty()) {
    // With large columns, the lookup key isn't the record itself, so the record is stored
    // separately. Its size is rounded up to a multiple of 8, for instance from 13 to 16, which
    // keeps the records aligned to each other.
    std::byte* const record = arena_.Allocate((record_.size() + 7) & ~size_t{7});
    std::ranges::copy(record_, record);
    records_.push_back(record);
  }
  return lastGroup_ = group;
}

// Without GROUP BY: takes COUNT(*) from the table's record count, and MIN and MAX from an index.
// False when that can't be.
bool TKRVAOGroupBy::TakeFromTable() {
  using enum TKRVExprOperator;
  for (TKRVExprNodeAggregated* aggregate : aggregates_) {
    aggregate->Reset();
    if (aggregate->Operator == CountAll) {
      const int64_t count = input_->CountRows();
      // Aggregates handled before a failure already hold values. First resets them all before it
      // reads the rows.
      if (count < 0) return false;
      aggregate->AddRows(count);
      continue;
    }
    if (aggregate->Operator != Minimum && aggregate->Operator != Maximum) return false;
    const TKRVExprNodeField* const field = aggregate->Children[0]->AsField();
    if (!field) return false;
    const ptrdiff_t column = input_->NumberOf(*field->GetColumn());
    const bool isFound =
        column >= 0 && input_->GoToEnd(static_cast<size_t>(column), aggregate->Operator == Maximum);
    if (!isFound) return false;
    // GoToEnd has moved the input to the row with the lowest or highest value, so accumulating
    // this single row gives the result.
    aggregate->Accumulate(0);
  }
  return true;
}

void TKRVAOGroupBy::First() {
  condition_.StartRun();
  for (TKRVGroupKey& key : keys_) key.Expression.StartRun();
  next_ = 0;
  lastGroup_ = 0;
  records_.clear();
  if (!keys_.empty()) {
    groups_.Clear();
    arena_.Clear();
    layout_.ForgetLargeObjects();
  } else if (groups_.Count() == 0) {
    // Without keys, the only group is number 0. It is inserted once and kept for all later runs,
    // so even an empty input yields a row.
    groups_.Insert(record_);
  }
  if (!keys_.empty() || !TakeFromTable()) {
    for (TKRVExprNodeAggregated* aggregate : aggregates_) aggregate->Reset();
    for (input_->First(); input_->Next();) {
      if (readsDetails_) input_->MakeDetails();
      const size_t group = keys_.empty() ? 0 : FindGroup();
      for (TKRVExprNodeAggregated* aggregate : aggregates_) aggregate->Accumulate(group);
    }
  }

  if (largeColumns_.empty()) {
    // Without large columns, the lookup key is the record. The pointers are collected only now,
    // when no more groups are added.
    for (size_t i = 0; i < groups_.Count(); ++i) records_.push_back(groups_[i].data());
  }
  order_.clear();
  // Points at elements of records_, which must not grow or move until the last row is returned.
  for (const std::byte* const& record : records_) order_.push_back({&record});
  if (allowsAnyOrder_) return;
  std::vector<TSortColumn> columns;
  for (size_t i = 0; i < keys_.size(); ++i) {
    if (layout_.Column(i).Type == BaseType::Blob) continue;  // has no order
    columns.emplace_back(*this, layout_.Column(i));
  }
  SortRows(order_, columns);
}

bool TKRVAOGroupBy::MakeRow() {
  if (next_ == order_.size()) return false;
  const TRow row = order_[next_++].row;
  row_[0] = *row;
  for (TKRVExprNodeAggregated* aggregate : aggregates_) {
    // The place in records_ is the group's number: if sorting puts the third record first, its
    // distance is still 2.
    aggregate->SelectGroup(static_cast<size_t>(row - records_.data()));
  }
  return true;
}

}  // namespace krv
