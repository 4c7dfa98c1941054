/*
 * Passes on copies of the input's rows and throws TTooManyRows once there are more than Most.
 */
#include "limited_operator.h"

#include <algorithm>

namespace krv {

TKRVAOLimited::TKRVAOLimited(Ptr input) : input_(std::move(input)) {
  SetRecords(input_->RecordSizes());
  Fields = input_->Fields;
  for (TKRVFieldLink& field : Fields) field.Column = input_->ColumnIn(*this, 0, field.Column);
}

void TKRVAOLimited::Bind(const TKRVScope& outer) {
  input_->Bind(outer);
  TKRVAO::Bind(outer);
}

void TKRVAOLimited::First() {
  made_ = 0;
  input_->First();
}

bool TKRVAOLimited::MakeRow() {
  if (!input_->Next()) return false;
  // With Most at 2, two rows pass and a third one throws before it is copied.
  if (++made_ > Most) throw TTooManyRows();
  std::ranges::copy(input_->Row(), row_.begin());
  return true;
}

}  // namespace krv
