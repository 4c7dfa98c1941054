// Two inputs as one: CROSS, INNER, LEFT, RIGHT and FULL joins.
#pragma once

#include "query_terms.h"
#include "row_store.h"

namespace krv {

// One column of each input; their values must be equal. Values of unlike types are compared as what
// both can become.
struct TKRVJoinPair {
  TKRVColumn left, right;
};

// Both inputs are kept, in the order of the join's columns, and walked side by side. The rows come
// in that order; among equal ones in that of the outer input, then of the inner one. A join without
// such columns tries every pair.
class TKRVAOJoin final : public TKRVAO {
 public:
  TKRVAOJoin(Ptr left, Ptr right, TKRVJoinType type, const std::vector<TKRVJoinPair>& pairs,
             bool useFiles);

  // What tells, besides the pairs, whether two rows are partners. For joins that keep rows without
  // one; the others can have it as conditions.
  void SetPartnerCondition(TKRVExpression on);

  void TakeConditions(TKRVExpression& conditions) override;
  void Bind(const TKRVScope& outer) override;
  void First() override;
  bool KeepsRecords() const override { return true; }

 protected:
  bool MakeRow() override;

 private:
  // One input with what is kept of it.
  struct TSide {
    TSide(Ptr rows, bool keeps, bool useFiles)
        : input(std::move(rows)), store(useFiles), keepsAll(keeps) {}

    Ptr input;
    TRowStore store;
    std::vector<TSortColumn> keys;
    size_t firstRecord = 0;  // of this side in the join's rows
    const bool keepsAll;     // rows without a partner are rows of the join
  };

  void TakeFields(const TSide& side);
  void SetKeys(TSide& side, const std::vector<TKRVColumn>& columns,
               const std::vector<TKRVColumn>& others);
  void Show(const TSide& side, TRow row);
  void FindRun();
  bool ShowLonelyInnerRow(size_t end);

  TSide left_, right_;
  const TKRVJoinType type_;
  TKRVExpression on_;

  TSide* outer_ = nullptr;  // gone through once
  TSide* inner_ = nullptr;
  size_t outerRow_ = 0;
  bool isOuterShown_ = false, outerHasPartner_ = false;
  size_t runOf_ = 0, runStart_ = 0, runEnd_ = 0;  // the inner rows with an outer row's key
  size_t innerRow_ = 0;                           // the next one to try
  std::vector<bool> innerHasPartner_;             // of a FULL join
  size_t lonelyChecked_ = 0;                      // inner rows before this one are done with
};

}  // namespace krv
