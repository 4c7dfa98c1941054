#include "unnested_subquery.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "column_values.h"
#include "table_lock_type.h"
#include "watched_rows.h"

namespace krv {

namespace {

// Copies an expression. False when a part of it can't be copied.
bool Copy(const TKRVExpression& from, TKRVExpression& to) {
  if (!from.IsEmpty()) to = TKRVExpression(from.Root()->Copy());
  return from.IsEmpty() == to.IsEmpty();
}

bool Copy(const TKRVTableReference& from, TKRVTableReference& to) {
  if (from.Subquery) return false;
  to.Table = from.Table;
  to.Pseudonym = from.Pseudonym;
  to.JoinType = from.JoinType;
  to.Natural = from.Natural;
  to.UsingFields = from.UsingFields;
  if (!from.IsJoin()) return true;
  to.Left = std::make_unique<TKRVTableReference>();
  to.Right = std::make_unique<TKRVTableReference>();
  return Copy(*from.Left, *to.Left) && Copy(*from.Right, *to.Right) &&
         Copy(from.OnCondition, to.OnCondition);
}

}  // namespace

TUnnestedSubquery::TUnnestedSubquery(TKRVSQLTables& tables, bool isOneValue)
    : tables_(tables),
      isOneValue_(isOneValue),
      keys_(!tables.Context().DisableTempFiles),
      arena_(!tables.Context().DisableTempFiles) {}

std::unique_ptr<TUnnestedSubquery> TUnnestedSubquery::Make(const TKRVQueryExpression& query,
                                                           TKRVSQLTables& tables, bool isOneValue) {
  if (!query.Select || tables.MayChange) return nullptr;
  const TKRVSelect& from = *query.Select;
  const bool isPlain =
      from.TopCount < 0 && from.GroupByFields.empty() && from.HavingCondition.IsEmpty();
  if (!isPlain || from.WhereCondition.IsEmpty()) return nullptr;
  if (isOneValue && (from.Distinct || from.SelectList.empty())) return nullptr;
  auto to = std::make_unique<TKRVSelect>();
  for (const TKRVSelectListItem& item : from.SelectList) {
    if (!isOneValue) {
      if (item.Expression.IsAggregated()) return nullptr;  // there is always a row
      continue;
    }
    TKRVSelectListItem& copy = to->SelectList.emplace_back();
    copy.TableName = item.TableName;
    copy.FieldName = item.FieldName;
    copy.Pseudonym = item.Pseudonym;
    if (!Copy(item.Expression, copy.Expression) || copy.Expression.CountsRows()) return nullptr;
  }
  for (const TKRVTableReference& reference : from.TableRefs) {
    if (!Copy(reference, to->TableRefs.emplace_back())) return nullptr;
  }
  if (!Copy(from.WhereCondition, to->WhereCondition)) return nullptr;
  std::unique_ptr<TUnnestedSubquery> unnested(new TUnnestedSubquery(tables, isOneValue));
  unnested->select_ = std::move(to);
  return unnested;
}

// Plans the unnested query, or runs it. On an error the subquery itself is used again: it doesn't
// evaluate everything for all rows, and may never meet the error.
bool TUnnestedSubquery::GoOn(const TKRVScope& outer) {
  const bool isPlanned = state_ == TState::Planned;
  state_ = TState::Useless;
  try {
    if (isPlanned) {
      Run();
      state_ = TState::Ready;
    } else if (Plan(outer)) {
      state_ = TState::Planned;
    }
  } catch (const TKRVTableInUse&) {
    throw;
  } catch (const EKRVException&) {
  } catch (const TKRVAOLimited::TTooManyRows&) {
  }
  if (state_ == TState::Useless) {
    query_.reset();
    keys_.Clear();
    rows_.clear();
    arena_.Clear();
  }
  return state_ == TState::Ready;
}

bool TUnnestedSubquery::Plan(const TKRVScope& outer) {
  query_ = TKRVTreeBuilder(tables_, outer).BuildUnnested(*select_);
  select_.reset();
  if (!query_) return false;
  const TWatchedScope around(outer);
  query_->Rows->Bind(around.Scope);
  if (around.IsRead()) return false;  // other conditions read them, too
  if (isOneValue_ && IsBaseBlobType(query_->Rows->Fields[0].Column.Type)) return false;
  query_->Rows->Bind(outer);
  for (size_t i = 0; i < query_->OuterValues.size(); ++i) {
    const BaseType type = AdvancedTypeToBaseType(query_->OuterValues[i].Root()->GetDataType());
    kinds_.push_back(GetKeyKind(query_->Keys()[i].Column.Type, type));
  }
  query_->Rows->AllowAnyOrder(!isOneValue_);
  constexpr double kCostOfRun = 2;  // in scans, since it keeps what it finds
  nextStep_ = static_cast<int64_t>(kCostOfRun * query_->Source->Estimate().Unfiltered);
  return true;
}

std::optional<TKeyTable::TKey> TUnnestedSubquery::MakeKey(auto valueOf) {
  const size_t count = query_->OuterValues.size();
  key_.clear();
  for (size_t i = 0; i < count; ++i) {
    const TKRVVariant& value = valueOf(i);
    if (value.IsNull()) return {};
    const TKeyTable::TKey key = part_.Make(value, kinds_[i]);
    if (count == 1) return key;
    const auto size = static_cast<uint32_t>(key.size());
    std::ranges::copy(std::as_bytes(std::span(&size, 1)), std::back_inserter(key_));
    std::ranges::copy(key, std::back_inserter(key_));
  }
  return key_;
}

void TUnnestedSubquery::Run() {
  query_->Source->Most = static_cast<size_t>(work_);
  TKRVAO& rows = *query_->Rows;
  const std::span<const TKRVFieldLink> keys = query_->Keys();
  TKRVVariant part;
  for (rows.First(); rows.Next();) {
    const auto key = MakeKey([&](size_t i) -> const TKRVVariant& {
      ReadColumn(keys[i].Column, rows.Row()[0], part);
      return part;
    });
    if (!key) continue;
    const auto [number, isNew] = keys_.Insert(*key);
    if (!isOneValue_) continue;
    if (isNew) {
      std::byte* const row = arena_.Allocate(rows.RecordSizes()[0]);
      std::memcpy(row, rows.Row()[0], rows.RecordSizes()[0]);
      rows_.push_back(row);
    } else {
      rows_[number] = nullptr;
    }
  }
}

const TKRVVariant* TUnnestedSubquery::FindResult() {
  const std::span<const TKRVFieldLink> keys = query_->Keys();
  const TKRVVariant null;
  bool isComparable = true;
  const auto valueOf = [&](size_t i) -> const TKRVVariant& {
    const TKRVVariant& value = query_->OuterValues[i].GetValue();
    if (value.IsNull() || GetKeyKind(keys[i].Column.Type, value.DataType()) == kinds_[i])
      return value;
    isComparable = false;
    return null;
  };
  std::optional<size_t> found;
  try {
    const auto key = MakeKey(valueOf);
    if (key) found = keys_.Find(*key);
  } catch (const EKRVException&) {
    isComparable = false;  // the subquery itself has to run
  }
  isOfNone_ = isComparable && !found && query_->IsGrouped;
  if (!isComparable) return nullptr;
  if (!isOneValue_) {
    value_.SetAsBoolean(true);
    if (!found) value_.SetNull();
    return &value_;
  }
  if (!found) return isOfNone_ && ofNone_ ? &*ofNone_ : nullptr;
  if (!rows_[*found]) return nullptr;
  ReadColumn(query_->Rows->Fields[0].Column, rows_[*found], value_);
  return &value_;
}

}  // namespace krv
