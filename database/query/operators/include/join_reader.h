// Reads the inputs of a join into its sides.
//
// The inputs are read whole: first the one that promises fewer rows, which restricts the tables of
// the other one to records that can be its partners. If only the first rows are wanted, or the rows
// are too many to be kept, the outer input is read in batches, in its own order.
#pragma once

#include <cstdint>
#include <list>

#include "join_links.h"
#include "join_side.h"
#include "query_terms.h"

namespace krv {

class TJoinReader {
 public:
  TJoinReader(TJoinSide& left, TJoinSide& right, TKRVJoinType type, TJoinLinks& links)
      : left_(left), right_(right), type_(type), links_(links) {}

  // Call this before the first run.
  void ReadInBatches(TJoinSide& outer) {
    way_ = TWay::Batches;
    outer_ = &outer;
  }
  void ReadLargerInBatches() { way_ = TWay::BatchesOfLarger; }
  void Expect(int64_t wanted) { wanted_ = wanted; }  // the rows that will be read
  void AllowAnyOrder() { allowsAnyOrder_ = true; }
  bool AllowsAnyOrder() const { return allowsAnyOrder_; }

  bool IsWhole() const { return way_ == TWay::Whole; }
  // Whether the smaller input becomes the outer one, and so decides the order of the rows.
  bool ChoosesOuterByCount() const;

  void Start();     // a run, with no outer rows yet where they come in batches
  bool ReadMore();  // reads the next outer rows; false when there are none

  // The inner rows are sorted by the join's columns, and so are the outer rows, unless they are
  // read in batches.
  TJoinSide& Outer() const { return *outer_; }
  TJoinSide& Inner() const { return OtherThan(*outer_); }

 private:
  enum class TWay : uint8_t { Whole, Batches, BatchesOfLarger };
  struct TBatches {
    size_t Size = 0;  // of the next one
    double OuterUnfiltered = 0;
    bool HasWholeInner = false;  // the inner rows serve all batches that follow
    bool HasRows = false;        // false when no row can have a partner
    std::list<TRestriction> Restrictions;
  };

  TJoinSide& OtherThan(const TJoinSide& side) const { return &side == &left_ ? right_ : left_; }
  void Read(TJoinSide& side);
  void ReadPartners(TJoinSide& side, double othersUnfiltered);
  void ReadBoth();
  void StartBatches();

  TJoinSide &left_, &right_;
  const TKRVJoinType type_;
  TJoinLinks& links_;
  bool allowsAnyOrder_ = false;
  TWay way_ = TWay::Whole;
  int64_t wanted_ = 0;
  TJoinSide* outer_ = nullptr;
  TBatches batches_;
};

}  // namespace krv
