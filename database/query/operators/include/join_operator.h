// Two inputs as one: CROSS, INNER, LEFT, RIGHT and FULL joins.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "join_links.h"
#include "join_pairs.h"
#include "join_reader.h"
#include "join_side.h"
#include "query_terms.h"

namespace krv {

// One column of each input; their values must be equal. Values of different types are compared in a
// common type.
struct TKRVJoinPair {
  TKRVColumn left, right;
};

// The inputs are kept (join_reader.h), and pairs of their rows that may be partners are found by the
// join's columns and other comparisons between them (join_pairs.h). The rows come in the order of
// the columns; among equal ones in that of the outer input, then of the inner one. Read in batches,
// they come in the order of the outer input.
class TKRVAOJoin final : public TKRVAO {
 public:
  TKRVAOJoin(Ptr left, Ptr right, TKRVJoinType type, const std::vector<TKRVJoinPair>& pairs,
             bool useFiles);

  // Sets the ON condition besides the pairs. Only outer joins, which keep rows without a partner,
  // need it; other joins can have it as an ordinary condition.
  void SetPartnerCondition(TKRVExpression on);

  void TakeConditions(TKRVExpression& conditions) override;
  void Bind(const TKRVScope& outer) override;
  void First() override;
  bool KeepsRecords() const override { return reader_.IsWhole(); }
  TRowEstimate Estimate() override;
  TTableColumn FindOrigin(const TKRVColumn& column) override;
  void AllowAnyOrder(bool skipRepeats) override;
  size_t TakeOrder(const TColumnOrder& order, int64_t wanted) override;
  void MakeDetailsOf(TRow row) override;

 protected:
  bool MakeRow() override;

 private:
  TJoinSide& OtherThan(const TJoinSide& side) { return &side == &left_ ? right_ : left_; }
  void SetKeys(TJoinSide& side, const std::vector<TKRVColumn>& columns,
               const std::vector<TKRVColumn>& others);
  void DropRowsWithoutPartner(TJoinSide& side, const TKRVExpression& conditions);
  bool ReadsOnly(TKRVExprNode& node, const TJoinSide& side) const;
  void GiveConditions(TJoinSide& side, TKRVExpression& conditions) const;
  void FindAntiJoin();
  bool ReadsDetailsOf(const TJoinSide& side) const;
  void TakeFirstRows(int64_t wanted);

  void StartWalk();
  bool ShowLonelyInnerRow(size_t end);

  TJoinSide left_, right_;
  const TKRVJoinType type_;
  TKRVExpression on_;
  TJoinLinks links_{left_, right_};
  TJoinReader reader_{left_, right_, type_, links_};
  bool isAntiJoin_ = false;  // rows with a partner fail the condition

  std::unique_ptr<TPairFinder> finder_;
  size_t outerRow_ = 0;
  std::optional<TCandidates> candidates_;  // of this row, those not tried yet
  bool isOuterShown_ = false, outerHasPartner_ = false;

  std::vector<bool> innerHasPartner_;  // of a FULL join
  size_t lonelyChecked_ = 0;           // the inner rows before this one were checked
};

// Gives each column a name of its own. A name that is taken is extended: first by "_1", then by one
// more digit each time.
void MakeUniqueFieldNames(std::span<TKRVFieldLink> fields, size_t knownUnique = 1);

}  // namespace krv
