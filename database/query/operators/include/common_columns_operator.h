// The common columns of USING and NATURAL, for joins in which either side may be missing.
#pragma once

#include <vector>

#include "converted_operator.h"

namespace krv {

// The rows of a join, with a record of the common columns: the left value, or else the right one.
class TKRVAOCommonColumns final : public TKRVAOConverted {
 public:
  // `left` and `right` are the paired columns of both sides, in the join's rows.
  TKRVAOCommonColumns(Ptr join, const std::vector<TKRVColumn>& left,
                      const std::vector<TKRVColumn>& right);

  // The conditions stay here: in the join itself, the names of the common columns mean other
  // columns.
  void TakeConditions(TKRVExpression& conditions) override { TKRVAO::TakeConditions(conditions); }
  void Bind(const TKRVScope& outer) override;
  bool IsFiltered() const override { return !condition_.IsEmpty() || input_->IsFiltered(); }
  TTableColumn FindOrigin(const TKRVColumn&) override { return {}; }
  void AllowAnyOrder(bool skipRepeats) override;
  size_t TakeOrder(const TColumnOrder&, int64_t) override { return 0; }
  void PostponeDetails() override;

 protected:
  bool MakeRow() override;

 private:
  const std::vector<TKRVColumn> others_;
};

}  // namespace krv
