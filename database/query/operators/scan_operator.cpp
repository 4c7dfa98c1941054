#include "scan_operator.h"

#include <algorithm>

#include "krv_exception.h"

namespace krv {

void TKRVAOScan::TakeConditions(TKRVExpression& conditions) {
  scanCondition_.Own.AndWith(
      conditions.TakeConditions([this](TKRVExprNode& node) { return node.AppliesTo(*this); }));
}

bool TKRVAOScan::Passes(const std::byte* record) {
  scanCondition_.AssignRecordBuffer(record);
  return scanCondition_.IsTrue();
}

bool TKRVAOScan::StartInKept(size_t most, bool inAnyOrder, bool wantsOne) {
  candidates_ = kept_->Find(most, inAnyOrder);
  next_ = 0;
  return (inAnyOrder && wantsOne && candidates_) ||
         (candidates_ ? candidates_->size() : kept_->Count()) <= most;
}

bool TKRVAOScan::GoToEndOfKept(size_t column, bool highest) {
  constexpr size_t kFew = 64, kShare = 16;
  const auto numbers = kept_->FindInOrder(column, highest, false);
  if (!numbers) return false;
  const size_t most = kFew + numbers->size() / kShare;
  row_[0] = nullptr;
  for (size_t i = 0; i < numbers->size(); ++i) {
    if (i == most) return false;
    const std::byte* const record = (*kept_)[(*numbers)[i]];
    if (!Passes(record)) continue;
    row_[0] = record;
    break;
  }
  return true;
}

// Assumes that the records that pass are spread evenly over the order of the column.
bool TKRVAOScan::SortKept(size_t column, bool descending, size_t wanted) {
  constexpr size_t kFew = 16;
  const size_t count = candidates_ ? candidates_->size() : kept_->Count();
  if (count <= kFew || count <= wanted) return false;
  const auto sorted = kept_->FindInOrder(column, descending, true);
  const bool isShorter = sorted && sorted->size() / count <= count / wanted;
  if (isShorter) candidates_ = sorted;
  return isShorter;
}

bool TKRVAOScan::MakeKeptRow() {
  const size_t count = candidates_ ? candidates_->size() : kept_->Count();
  while (next_ < count) {
    row_[0] = (*kept_)[candidates_ ? (*candidates_)[next_] : next_];
    ++next_;
    try {
      if (Passes(row_[0])) return true;
    } catch (const EKRVException&) {
      if (!GoToFirstInStorage()) throw;
    }
  }
  return false;
}

// Called when a condition has failed for a record that isn't the next one in storage order. The
// reader may need only a record before it, so the run begins again in storage order. False when it
// was in that order already.
bool TKRVAOScan::GoToFirstInStorage() {
  if (!mayRepeat_ || !candidates_ || std::ranges::is_sorted(*candidates_)) return false;
  inStorageOrder_.assign(candidates_->begin(), candidates_->end());
  std::ranges::sort(inStorageOrder_);
  candidates_ = inStorageOrder_;
  next_ = 0;
  return true;
}

}  // namespace krv
