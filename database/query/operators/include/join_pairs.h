// How a join finds the pairs of rows that may be partners. The way is chosen once for a run, by what
// is known of the two sides:
//
//   no columns to compare        each row with all others
//   both sorted by the columns   a merge, by the prefixes that sorting left if these are the keys
//   only the inner one sorted    binary search
//
// Where there are other comparisons between the sides, join_links.h picks pairs from those.
#pragma once

#include <memory>
#include <optional>
#include <span>

#include "join_links.h"
#include "join_side.h"

namespace krv {

// The inner rows that may be partners of an outer one, in their order.
struct TCandidates {
  TRowRange Run;                                  // the rows that are equal in the join's columns
  bool AreListed = false;                         // only those in Pairs
  std::span<const TJoinLinks::TPair> Pairs = {};  // with this outer row
  bool ArePartners = false;                       // all conditions between the sides are true

  std::optional<size_t> Take() {
    if (!AreListed) return Run.First < Run.End ? std::optional(Run.First++) : std::nullopt;
    if (Pairs.empty()) return {};
    const size_t row = Pairs.front().Inner();
    Pairs = Pairs.subspan(1);
    return row;
  }
};

class TPairFinder {
 public:
  // Chooses the way for the stored rows of both sides, of which the inner ones are sorted.
  static std::unique_ptr<TPairFinder> Choose(const TJoinSide& outer, const TJoinSide& inner,
                                             const TJoinLinks& links, bool isOuterSorted);
  virtual ~TPairFinder() = default;

  // Called for each outer row in turn. Later outer rows have no partners before the run that is
  // found.
  virtual TCandidates Find(size_t outerRow) = 0;
};

}  // namespace krv
