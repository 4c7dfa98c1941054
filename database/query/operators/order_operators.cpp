#include "order_operators.h"

#include <algorithm>

namespace krv {

namespace {

// The fields of an operator whose rows are passed on as they are.
std::vector<TKRVFieldLink> TakeOverFields(const TKRVAO& input, const std::byte* const* record,
                                          TKRVRowSource* reader) {
  std::vector<TKRVFieldLink> fields = input.Fields;
  for (TKRVFieldLink& field : fields) {
    field.Column.Record = record;
    field.Column.Rows = reader;
  }
  return fields;
}

}  // namespace

TKeyTable::TKey TRowSet::KeyOf(const TKRVAO& rows) {
  largeColumns_.clear();
  for (const TKRVFieldLink& field : rows.Fields) {
    if (IsBaseBlobType(field.Column.Type)) largeColumns_.push_back(field.Column);
  }
  return key_.Make(rows.Row()[0], rows.RecordSizes()[0], largeColumns_);
}

TKRVAOSorted::TKRVAOSorted(Ptr input, const TColumnOrder& columns, size_t presorted, bool distinct,
                           int64_t limit, bool useFiles)
    : input_(std::move(input)),
      distinct_(distinct),
      useFiles_(useFiles),
      presorted_(presorted),
      limit_(limit < 0 ? SIZE_MAX : static_cast<size_t>(limit)),
      store_(useFiles) {
  SetRecords(input_->RecordSizes());
  Fields = TakeOverFields(*input_, &row_[0], this);
  for (const auto& [number, isDescending] : columns) {
    const TKRVColumn& column = Fields[number].Column;
    readsDetails_ |= column.IsDetail();
    if (column.Type == BaseType::Blob) continue;  // has no order
    columns_.emplace_back(*this, column, isDescending);
  }
  if (distinct_) {
    for (const TKRVFieldLink& field : Fields) field.Column.MarkNeeded();
  }
  // If all rows are wanted, details are computed faster in the order of the input.
  if (readsDetails_ || limit < 0) return;
  input_->PostponeDetails();
  makesDetails_ = HasDetails();
}

void TKRVAOSorted::PostponeDetails() {
  TKRVAO::PostponeDetails();
  if (!readsDetails_) input_->PostponeDetails();
}

void TKRVAOSorted::Bind(const TKRVScope& outer) {
  input_->Bind(outer);
  TKRVAO::Bind(outer);
}

void TKRVAOSorted::First() {
  next_ = 0;
  store_.Clear();
  TRowSet known(useFiles_);
  // When there are many more rows than wanted, those at the end are dropped now and then. From then
  // on, only rows before the last one that was kept are of interest.
  constexpr size_t kFew = 1000;
  const size_t most = limit_ < SIZE_MAX / 2 - kFew ? 2 * limit_ + kFew : SIZE_MAX;
  TRow last = nullptr;
  const auto cut = [&] {
    store_.Sort(columns_);
    store_.Truncate(limit_);
  };
  const size_t presorted = std::max(presorted_, input_->StartInOrder());
  while (input_->Next()) {
    if (presorted > 0 && store_.Count() >= limit_) {
      // The rows that follow come after all that were kept.
      const auto leading = std::span(columns_).first(presorted);
      if (limit_ == 0 ||
          CompareRows(input_->Row().data(), leading, store_[limit_ - 1], leading) > 0)
        break;
    }
    if (last && CompareRows(input_->Row().data(), columns_, last, columns_) >= 0) continue;
    if (distinct_ && !known.Insert(*input_)) continue;
    store_.Add(*input_);
    if (store_.Count() < most) continue;
    cut();
    if (limit_ == 0) return;
    last = store_[limit_ - 1];
  }
  cut();
}

bool TKRVAOSorted::MakeRow() {
  if (next_ == store_.Count()) return false;
  row_[0] = store_.Visit(next_++)[0];
  return true;
}

TKRVAOSQLTopRowCount::TKRVAOSQLTopRowCount(Ptr input, int64_t count, int64_t first)
    : input_(std::move(input)), count_(count), first_(first) {
  SetRecords(input_->RecordSizes());
  Fields = TakeOverFields(*input_, &row_[0], this);
  input_->PostponeDetails();
  makesDetails_ = HasDetails();
}

void TKRVAOSQLTopRowCount::Bind(const TKRVScope& outer) {
  input_->Bind(outer);
  TKRVAO::Bind(outer);
}

void TKRVAOSQLTopRowCount::First() {
  made_ = 0;
  if (count_ <= 0) return;
  input_->First();
  for (int64_t i = 1; i < first_ && input_->Next(); ++i) {
  }
}

bool TKRVAOSQLTopRowCount::MakeRow() {
  if (made_ == count_ || !input_->Next()) return false;
  ++made_;
  row_[0] = input_->Row()[0];
  return true;
}

}  // namespace krv
