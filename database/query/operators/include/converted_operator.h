// Rows with one more record, in which some columns stand in other types: the keys of a join whose
// sides differ in type.
#pragma once

#include <algorithm>
#include <vector>

#include "made_records.h"
#include "query_operator.h"

namespace krv {

// Passes nearly all calls on to its input, whose records stand unchanged at the front of each row.
// Conditions go to the input as well, so a derived class that keeps its own has to override the
// methods concerned.
class TKRVAOConverted : public TKRVAO {
 public:
  TKRVAOConverted(Ptr input, const std::vector<TKRVColumn>& columns,
                  const std::vector<TColumnType>& types, TPurpose purpose);

  const TKRVColumn& Converted(size_t number) const { return layout_.Column(number); }
  // The same value in its own type, as a column of this operator's row.
  TKRVColumn Original(size_t number) const { return input_->ColumnIn(*this, 0, columns_[number]); }

  void TakeConditions(TKRVExpression& conditions) override { input_->TakeConditions(conditions); }
  void Bind(const TKRVScope& outer) override { input_->Bind(outer); }
  void First() override {
    condition_.StartRun();
    // The objects belong to converted values of the previous run, which end with it.
    layout_.ForgetLargeObjects();
    input_->First();
  }
  bool IsFiltered() const override { return input_->IsFiltered(); }
  TRowEstimate Estimate() override { return input_->Estimate(); }
  TTableColumn FindOrigin(const TKRVColumn& column) override {
    // Translates the column back to the input's row, as the input knows only its own records.
    return input_->FindOrigin(ColumnIn(*input_, 0, column));
  }
  void AllowAnyOrder(bool skipRepeats) override { input_->AllowAnyOrder(skipRepeats); }
  void PostponeDetails() override {
    // MakeRow copies these columns at once, so if one is a detail, it must be computed by then.
    if (std::ranges::none_of(columns_, &TKRVColumn::IsDetail)) input_->PostponeDetails();
  }
  void MakeDetails() override { input_->MakeDetails(); }
  void MakeDetailsOf(TRow row) override { input_->MakeDetailsOf(row); }
  size_t TakeOrder(const TColumnOrder& order, int64_t wanted) override {
    return input_->TakeOrder(order, wanted);
  }

 protected:
  bool MakeRow() override;

  const Ptr input_;
  const std::vector<TKRVColumn> columns_;  // of the input
  TRecordLayout layout_;
  // Overwritten by each MakeRow, so converted values hold only until the next row.
  std::vector<std::byte> record_;
};

}  // namespace krv
