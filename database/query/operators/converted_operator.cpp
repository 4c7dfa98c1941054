#include "converted_operator.h"

#include <algorithm>

namespace krv {

TKRVAOConverted::TKRVAOConverted(Ptr input, const std::vector<TKRVColumn>& columns,
                                 const std::vector<BaseType>& types)
    : input_(std::move(input)), columns_(columns) {
  for (size_t i = 0; i < columns.size(); ++i) {
    constexpr size_t kTextLength = 4096;
    const bool keepsLength = columns[i].Type == types[i] ||
                             (IsBaseStringType(columns[i].Type) && IsBaseStringType(types[i]));
    const size_t length = keepsLength                  ? columns[i].Length
                          : IsBaseStringType(types[i]) ? kTextLength
                                                       : 0;
    layout_.AddColumn(BaseTypeToAdvancedType(types[i]), length);
  }
  std::vector<size_t> sizes = input_->RecordSizes();
  const size_t last = sizes.size();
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
