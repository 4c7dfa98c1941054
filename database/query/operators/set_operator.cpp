#include "set_operator.h"

namespace krv {

TKRVAOUnion::TKRVAOUnion(Ptr left, Ptr right, TKRVSetOperation operation, bool all, bool useFiles)
    : left_(std::move(left)),
      right_(std::move(right)),
      operation_(operation),
      all_(all),
      isStreamed_(operation == TKRVSetOperation::Union && all),
      useFiles_(useFiles),
      store_(useFiles) {
  SetRecords(left_->RecordSizes());
  for (const Ptr* input : {&left_, &right_}) {
    for (const TKRVFieldLink& field : (*input)->Fields) field.Column.MarkNeeded();
  }
  Fields = left_->Fields;
  for (TKRVFieldLink& field : Fields) {
    field.Column.Record = &row_[0];
    field.Column.Rows = this;
    field.Column.IsNeeded = nullptr;
    if (!IsBaseBlobType(field.Column.Type)) columns_.emplace_back(*this, field.Column);
  }
}

void TKRVAOUnion::Bind(const TKRVScope& outer) {
  left_->Bind(outer);
  right_->Bind(outer);
  TKRVAO::Bind(outer);
}

// Equal rows have equal values, so that both inputs can be restricted.
void TKRVAOUnion::ListOrigins(const TKRVColumn& column, std::vector<TTableColumn>& origins) {
  for (const Ptr* input : {&left_, &right_})
    (*input)->ListOrigins((*input)->Fields[column.FieldNo].Column, origins);
}

void TKRVAOUnion::First() {
  next_ = 0;
  isRight_ = false;
  if (isStreamed_) {
    left_->First();
  } else {
    Collect();
  }
}

void TKRVAOUnion::Collect() {
  store_.Clear();
  // `known` has the rows of the right input; for UNION and EXCEPT, also those that the left one has
  // given already.
  TRowSet known(useFiles_), taken(useFiles_);
  const auto collect = [this](TKRVAO& input, auto isWanted) {
    for (input.First(); input.Next();) {
      if (isWanted(input)) store_.Add(input);
    }
  };
  const auto isNew = [&](const TKRVAO& rows) { return known.Insert(rows); };
  if (operation_ == TKRVSetOperation::Union) {
    collect(*left_, isNew);
    collect(*right_, isNew);
  } else {
    for (right_->First(); right_->Next();) known.Insert(*right_);
    if (operation_ == TKRVSetOperation::Intersect) {
      collect(*left_, [&](const TKRVAO& rows) {
        return known.Contains(rows) && (all_ || taken.Insert(rows));
      });
    } else if (all_) {
      collect(*left_, [&](const TKRVAO& rows) { return !known.Contains(rows); });
    } else {
      collect(*left_, isNew);
    }
  }
  store_.Sort(columns_);
}

bool TKRVAOUnion::MakeRow() {
  if (!isStreamed_) {
    if (next_ == store_.Count()) return false;
    row_[0] = store_.Visit(next_++)[0];
    return true;
  }
  if (!isRight_) {
    if (left_->Next()) {
      row_[0] = left_->Row()[0];
      return true;
    }
    isRight_ = true;
    right_->First();
  }
  if (!right_->Next()) return false;
  row_[0] = right_->Row()[0];
  return true;
}

}  // namespace krv
