// The rows of another operator, as long as they are not too many.
#pragma once

#include "query_operator.h"

namespace krv {

class TKRVAOLimited final : public TKRVAO {
 public:
  struct TTooManyRows {};  // thrown by Next

  explicit TKRVAOLimited(Ptr input);

  size_t Most = SIZE_MAX;  // rows in a run

  void Bind(const TKRVScope& outer) override;
  void First() override;
  bool KeepsRecords() const override { return input_->KeepsRecords(); }
  TRowEstimate Estimate() override { return input_->Estimate(); }
  void AllowAnyOrder(bool skipRepeats) override { input_->AllowAnyOrder(skipRepeats); }
  void PostponeDetails() override { input_->PostponeDetails(); }
  void MakeDetails() override { input_->MakeDetails(); }
  void MakeDetailsOf(TRow row) override { input_->MakeDetailsOf(row); }

 protected:
  bool MakeRow() override;

 private:
  const Ptr input_;
  size_t made_ = 0;
};

}  // namespace krv
