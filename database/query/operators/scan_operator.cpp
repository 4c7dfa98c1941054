#include "scan_operator.h"

namespace krv {

void TKRVAOScan::TakeConditions(TKRVExpression& conditions) {
  scanCondition_.Own.AndWith(
      conditions.TakeConditions([this](TKRVExprNode& node) { return node.AppliesTo(*this); }));
}

bool TKRVAOScan::Passes(const std::byte* record) {
  scanCondition_.AssignRecordBuffer(record);
  return scanCondition_.IsTrue();
}

bool TKRVAOScan::StartInKept(size_t most) {
  candidates_ = kept_->Find(most);
  next_ = 0;
  return (candidates_ ? candidates_->size() : kept_->Count()) <= most;
}

bool TKRVAOScan::MakeKeptRow() {
  const size_t count = candidates_ ? candidates_->size() : kept_->Count();
  while (next_ < count) {
    row_[0] = (*kept_)[candidates_ ? (*candidates_)[next_] : next_];
    ++next_;
    if (Passes(row_[0])) return true;
  }
  return false;
}

}  // namespace krv
