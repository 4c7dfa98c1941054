/*
 * Appends one record of converted columns to each row of the input. The input's records keep their
 * numbers, and the new one comes last.
 */
#include "converted_operator.h"

#include <algorithm>

namespace krv {

TKRVAOConverted::TKRVAOConverted(Ptr input, const std::vector<TKRVColumn>& columns,
                                 const std::vector<TColumnType>& types, TPurpose purpose)
    : input_(std::move(input)), columns_(columns), layout_(purpose) {
  for (const TColumnType& type : types) layout_.AddColumn(type);
  std::vector<size_t> sizes = input_->RecordSizes();
  const size_t last = sizes.size();
  // The size is only known after Finish, so 0 holds the place: an input with two records gives
  // three, and the last is number 2.
  sizes.push_back(0);
  SetRecords(sizes);
  layout_.Finish(&row_[last], this);
  recordSizes_[last] = layout_.RecordSize();
  record_.resize(layout_.RecordSize());
  Fields = input_->Fields;
  for (TKRVFieldLink& field : Fields) field.Column = input_->ColumnIn(*this, 0, field.Column);
}

bool TKRVAOConverted::MakeRow() {
  if (!input_->Next()) return false;
  std::ranges::copy(input_->Row(), row_.begin());
  for (size_t i = 0; i < columns_.size(); ++i) layout_.Copy(record_.data(), i, columns_[i]);
  row_.back() = record_.data();
  return true;
}

}  // namespace krv
