#include "join_reader.h"

#include <algorithm>

namespace krv {

namespace {

double ShareOf(const TRowEstimate& estimate) {
  return std::min(1.0, estimate.Rows / std::max(1.0, estimate.Unfiltered));
}

// Whether the rows have computed memos, which are lost when the rows are made again.
bool MakesLargeObjects(TKRVAO& rows) {
  return std::ranges::any_of(rows.Fields, [&](const TKRVFieldLink& field) {
    return IsBaseBlobType(field.Column.Type) && !rows.FindOrigin(field.Column).Table;
  });
}

}  // namespace

bool TJoinReader::ChoosesOuterByCount() const {
  return (type_ == TKRVJoinType::Inner || type_ == TKRVJoinType::Full) &&
         !left_.Input->IsFiltered() && !right_.Input->IsFiltered();
}

void TJoinReader::Start() {
  batches_ = {};
  if (way_ == TWay::BatchesOfLarger)
    outer_ = left_.Input->Estimate().Rows > right_.Input->Estimate().Rows ? &left_ : &right_;
  IsWhole() ? ReadBoth() : StartBatches();
}

void TJoinReader::Read(TJoinSide& side) {
  links_.ForgetValues(side);
  side.Store.Read(*side.Input);
  side.Store.Sort(side.Keys);
}

// Reads the rows of a side that may be partners of the other side's stored rows, and perhaps more.
void TJoinReader::ReadPartners(TJoinSide& side, double othersUnfiltered) {
  const auto others = static_cast<double>(OtherThan(side).Store.Count());
  if (side.KeepsAll) return Read(side);
  if (others == 0) return side.Store.Clear();
  const auto restrictions = links_.Restrict(side, ShareOf({others, othersUnfiltered}));
  Read(side);
}

void TJoinReader::ReadBoth() {
  const TRowEstimate left = left_.Input->Estimate(), right = right_.Input->Estimate();
  const bool isLeftFirst = left_.KeepsAll || (!right_.KeepsAll && left.Rows <= right.Rows);
  Read(isLeftFirst ? left_ : right_);
  ReadPartners(isLeftFirst ? right_ : left_, (isLeftFirst ? left : right).Unfiltered);

  bool isRightOuter = type_ == TKRVJoinType::Right;
  if (ChoosesOuterByCount()) {
    const auto count = [](const TJoinSide& side, const TRowEstimate& estimate) {
      return estimate.IsExact ? estimate.Unfiltered : static_cast<double>(side.Store.Count());
    };
    isRightOuter = count(right_, right) < count(left_, left);
  }
  // Rows are read fastest in storage order, which only the outer side keeps: so the larger side
  // becomes the outer one.
  if (allowsAnyOrder_ && left_.Keys.empty() && !left_.KeepsAll && !right_.KeepsAll) {
    isRightOuter = right_.Store.Count() > left_.Store.Count();
  }
  outer_ = isRightOuter ? &right_ : &left_;
}

void TJoinReader::StartBatches() {
  constexpr double kMost = 1024, kFewRows = 16;
  TJoinSide& inner = Inner();
  outer_->Store.Clear();
  batches_.OuterUnfiltered = outer_->Input->Estimate().Unfiltered;
  const TRowEstimate estimate = inner.Input->Estimate();
  const double partners =
      std::max(1.0, estimate.Unfiltered / std::max(1.0, batches_.OuterUnfiltered));
  const double firstBatch = std::clamp(static_cast<double>(wanted_) / partners, 1.0, kMost);
  batches_.Size = static_cast<size_t>(firstBatch);
  // A small inner input is read at once: its rows may restrict the outer input to few rows.
  batches_.HasWholeInner = way_ == TWay::BatchesOfLarger ||
                           estimate.Rows <= kFewRows + 4 * firstBatch ||
                           MakesLargeObjects(*inner.Input);
  if (batches_.HasWholeInner) Read(inner);
  const bool needsPartners = batches_.HasWholeInner && !outer_->KeepsAll;
  batches_.HasRows = !needsPartners || inner.Store.Count() > 0;
  if (!batches_.HasRows) return;
  if (needsPartners) batches_.Restrictions = links_.Restrict(*outer_, ShareOf(estimate));
  outer_->Input->First();
}

// Each batch is larger than the one before; at some size it is cheaper to read the inner input
// whole.
bool TJoinReader::ReadMore() {
  constexpr size_t kLargest = size_t{1} << 16, kCostOfLookUp = 8;
  if (IsWhole()) return false;
  TRowStore& rows = outer_->Store;
  TJoinSide& inner = Inner();
  rows.Clear();
  links_.ForgetValues(*outer_);
  while (batches_.HasRows && rows.Count() < batches_.Size && outer_->Input->Next())
    rows.Add(*outer_->Input);
  if (rows.Count() == 0) return false;
  if (!batches_.HasWholeInner) {
    batches_.HasWholeInner =
        batches_.Size >= kLargest || (inner.Keys.empty() && links_.IsEmpty()) ||
        static_cast<double>(batches_.Size * kCostOfLookUp) > inner.Input->Estimate().Rows;
    batches_.HasWholeInner ? Read(inner) : ReadPartners(inner, batches_.OuterUnfiltered);
  }
  batches_.Size = std::min(batches_.Size * 4, kLargest);
  return true;
}

}  // namespace krv
