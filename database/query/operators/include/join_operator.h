// Two inputs as one: CROSS, INNER, LEFT, RIGHT and FULL joins.
#pragma once

#include <list>
#include <optional>
#include <vector>

#include "join_links.h"
#include "join_side.h"
#include "query_terms.h"

namespace krv {

// One column of each input; their values must be equal. Values of unlike types are compared as what
// both can become.
struct TKRVJoinPair {
  TKRVColumn left, right;
};

// A merge join. The input that promises fewer rows is read first, and restricts the tables of the
// other to what can be its partners. Both are kept, in the order of the join's columns, and walked
// side by side. The rows come in that order; among equal ones in that of the outer input, then of
// the inner one. Other comparisons between the inputs narrow the pairs that are tried
// (join_links.h).
//
// Where only the first rows are wanted, the outer input is read in batches, in its own order.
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
  bool KeepsRecords() const override { return !batched_; }
  TRowEstimate Estimate() override;
  TTableColumn FindOrigin(const TKRVColumn& column) override;
  void AllowAnyOrder(bool skipRepeats) override;
  size_t TakeOrder(const TColumnOrder& order, int64_t wanted) override;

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
  bool ChoosesOuterByCount() const;
  void TakeFirstRows(int64_t wanted);

  // Reading the inputs.
  void Read(TJoinSide& side);
  void ReadPartners(TJoinSide& side, double othersUnfiltered);
  void ReadBoth();
  void StartBatches();
  bool ReadBatch();

  // Walking.
  void StartWalk();
  void FindRun();
  void FindRunByPrefix();
  void FindPairs();
  std::optional<size_t> NextInnerRow();
  bool ShowLonelyInnerRow(size_t end);

  TJoinSide left_, right_;
  const TKRVJoinType type_;
  TKRVExpression on_;
  TJoinLinks links_{left_, right_};
  bool allowsAnyOrder_ = false;
  bool isAntiJoin_ = false;  // rows with a partner fail the condition

  TJoinSide* batched_ = nullptr;  // the outer side, where it is read in batches
  bool batchesLarger_ = false;    // each run chooses that side, and reads the other whole
  bool hasBatches_ = false;       // of this run; none when no row can have a partner
  int64_t wanted_ = 0;
  size_t batchSize_ = 0;
  double outerUnfiltered_ = 0;
  bool hasWholeInner_ = false;            // it serves all batches that follow
  std::list<TRestriction> restrictions_;  // on the batches

  TJoinSide* outer_ = nullptr;  // gone through once
  TJoinSide* inner_ = nullptr;
  size_t outerRow_ = 0;
  bool isOuterShown_ = false, outerHasPartner_ = false;
  size_t runOf_ = 0;     // the outer row whose key the run has
  TRowRange run_;        // the inner rows with that key
  size_t innerRow_ = 0;  // the next one to try

  size_t pairsEnd_ = 0;  // the first outer row for which FindPairs has not been asked
  TJoinLinks::TFound found_ = {};
  std::vector<TJoinLinks::TPair> pairs_;
  size_t nextPair_ = 0;

  std::vector<bool> innerHasPartner_;  // of a FULL join
  size_t lonelyChecked_ = 0;           // inner rows before this one are done with
};

// Gives each column a name of its own. One that is taken is extended: first by "_1", then by one
// more digit each time.
void MakeUniqueFieldNames(std::span<TKRVFieldLink> fields, size_t knownUnique = 1);

}  // namespace krv
