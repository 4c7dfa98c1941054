/*
 * Computes GROUP BY in memory: First reads the whole input, gives each distinct key a group number
 * and lets the aggregates accumulate under that number, then sorts the groups by their keys.
 * MakeRow afterwards only steps through the sorted groups, and has each aggregate select the group
 * whose row is current. Key records live in an arena that both the lookup map and the order list
 * point into, so First empties all three together. Aggregates are registered through
 * AddAggregates, and later binds renew their arguments.
 */
#include "group_operator.h"

#include <algorithm>

namespace krv {

namespace {

std::string_view TextOf(const std::byte* bytes, size_t size) {
  return {reinterpret_cast<const char*>(bytes), size};
}

}  // namespace

TKRVAOGroupBy::TKRVAOGroupBy(Ptr input, std::vector<TKRVGroupKey> keys)
    : input_(std::move(input)), keys_(std::move(keys)) {
  SetRecords({0});
  for (TKRVGroupKey& key : keys_) {
    TKRVFieldLink& link = Fields.emplace_back(key.Source);
    link.FieldName = key.Name;
    if (key.Expression.IsEmpty()) {
      layout_.AddColumn(key.Source.Column.Declared, key.Source.Column.Length);
    } else {
      layout_.AddColumn(key.Expression.Root()->GetDataType(), key.Expression.Root()->GetDataSize());
    }
  }
  // The columns read through row_[0], so a change of that pointer in MakeRow moves all fields to
  // another group.
  layout_.Finish(&row_[0], this);
  // Until here the fields are copies of the source fields and still refer to the input's columns.
  for (size_t i = 0; i < keys_.size(); ++i) Fields[i].Column = layout_.Column(i);
  recordSizes_[0] = layout_.RecordSize();
  key_.resize(layout_.RecordSize());
}

void TKRVAOGroupBy::AddAggregates(const TKRVExpression& expression, const TKRVScope& outer) {
  const TKRVScope scope = input_->ScopeWith(outer);
  expression.ForEachNode([&](TKRVExprNode& node) {
    auto* const aggregate = dynamic_cast<TKRVExprNodeAggregated*>(&node);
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
  for (TKRVExprNodeAggregated* aggregate : aggregates_) aggregate->BindArgument(scope);
  TKRVAO::Bind(outer);
}

// The group of the input's current row.
size_t TKRVAOGroupBy::FindGroup() {
  for (size_t i = 0; i < keys_.size(); ++i) {
    if (keys_[i].Expression.IsEmpty()) {
      layout_.Copy(key_.data(), i, keys_[i].Source.Column);
    } else {
      layout_.Put(key_.data(), i, keys_[i].Expression.GetValue());
    }
  }
  // Keys count as equal when their whole records are equal byte by byte.
  const auto found = groups_.find(TextOf(key_.data(), key_.size()));
  if (found != groups_.end()) return found->second;
  std::byte* const record = arena_.Allocate(key_.size());
  std::ranges::copy(key_, record);
  const size_t number = order_.size();
  // The map's key must view the copy in the arena: the next row overwrites key_, while the copy
  // stays until First clears the arena.
  groups_.emplace(TextOf(record, key_.size()), number);
  // The number is kept with the record because sorting moves the entries, while the aggregates go
  // on using the numbers given here.
  order_.push_back({record, number});
  return number;
}

void TKRVAOGroupBy::First() {
  next_ = 0;
  order_.clear();
  groups_.clear();
  arena_.Clear();
  for (TKRVExprNodeAggregated* aggregate : aggregates_) aggregate->Reset();
  // Without keys there is exactly one group, even for an empty input, so COUNT(*) over no rows
  // still yields a row with 0.
  if (keys_.empty()) order_.push_back({arena_.Allocate(key_.size()), 0});

  // The table knows how many records it has.
  const bool onlyCounts =
      keys_.empty() && std::ranges::all_of(aggregates_, [](const TKRVExprNode* aggregate) {
        return aggregate->Operator == TKRVExprOperator::CountAll;
      });
  // A negative count means that the input can't tell without a run, and the rows are read below.
  const int64_t count = onlyCounts ? input_->CountRows() : -1;
  if (count >= 0) {
    for (TKRVExprNodeAggregated* aggregate : aggregates_) aggregate->AddRows(count);
    return;
  }

  input_->First();
  while (input_->Next()) {
    const size_t group = keys_.empty() ? 0 : FindGroup();
    for (TKRVExprNodeAggregated* aggregate : aggregates_) aggregate->Accumulate(group);
  }
  if (keys_.empty()) return;
  std::vector<TSortColumn> columns;
  for (const TKRVFieldLink& field : Fields) columns.emplace_back(*this, field.Column);
  std::ranges::sort(order_, [&](const TGroup& a, const TGroup& b) {
    return CompareRows(&a.record, columns, &b.record, columns) < 0;
  });
}

bool TKRVAOGroupBy::MakeRow() {
  if (next_ == order_.size()) return false;
  const TGroup& group = order_[next_++];
  row_[0] = group.record;
  for (TKRVExprNodeAggregated* aggregate : aggregates_) aggregate->SelectGroup(group.number);
  return true;
}

}  // namespace krv
