// The comparisons between the two sides of a join besides its pairs of columns, such as
// "a.id = b.id + 1" and "a.day BETWEEN b.first AND b.last", and how they spare trying all pairs.
//
// They stay among the join's conditions, so whatever is found here may be too much, but never too
// little.
#pragma once

#include <array>
#include <cstdint>
#include <list>
#include <vector>

#include "join_side.h"
#include "match_keys.h"
#include "scan_condition.h"

namespace krv {

class TJoinLinks {
 public:
  TJoinLinks(const TJoinSide& left, const TJoinSide& right) : sides_{&left, &right} {}

  // Looks for links in conditions that are bound to the join's rows, and that all partners fulfil.
  void Find(const std::vector<TKRVExprNode*>& conditions);
  bool IsEmpty() const { return ways_.empty(); }

  // Asks the tables behind `target` only for records that can be partners of the stored rows of the
  // other side, by links and by the join's columns. These rows are `share` of all that it has.
  std::list<TRestriction> Restrict(const TJoinSide& target, double share) const;

  // Rows that may be partners, each pair a number: the outer row above 32 bits of the inner one.
  struct TPair {
    uint64_t prefix;
    size_t Outer() const { return prefix >> 32; }
    size_t Inner() const { return prefix & UINT32_MAX; }
  };
  enum class TFound : uint8_t {
    Nothing,    // trying all pairs is as good
    Likely,     // the conditions tell which of the pairs are partners
    AllAndOnly  // all pairs make all conditions true
  };
  // Gives them in rising order.
  TFound FindPairs(const TJoinSide& outer, TRowRange outerRows, TRowRange innerRows,
                   std::vector<TPair>& pairs) const;

 private:
  // "left Comparison right", each operand reading only its side.
  struct TLink {
    std::array<TKRVExprNode*, 2> Operands;
    TKRVExprOperator Comparison;
    TValueKind Kind;
    bool IgnoresCase;

    TKRVKeyRelation RelationFrom(size_t side) const {
      return RelationOf(side == 0 ? Comparison : MirrorComparison(Comparison));
    }
  };
  // Partners fulfil all links of one way at least. Only OR gives more than one way.
  using TWay = std::vector<TLink>;
  class TWayMatcher;
  struct TBound;

  static constexpr size_t kMostPairs = size_t{1} << 25;

  bool FindEqualIntegers(const TJoinSide& outer, TRowRange outerRows, TRowRange innerRows,
                         std::vector<TPair>& pairs) const;
  void AddLinks(TKRVExprNode& condition, TWay& way) const;
  void AddLink(TKRVExprNode& first, TKRVExprOperator comparison, TKRVExprNode& second,
               bool ignoresCase, TWay& way) const;
  unsigned SidesReadBy(TKRVExprNode& node) const;
  std::vector<TBound> ListBounds(size_t target, const TWay& way) const;
  static bool AddEnclosingRange(TRestriction& restriction, const TJoinSide& source,
                                const std::vector<TBound>& bounds);
  void Fill(TRestriction& restriction, const TJoinSide& source,
            const std::vector<std::vector<TBound>>& ways, double records) const;

  const std::array<const TJoinSide*, 2> sides_;
  std::vector<TWay> ways_;
  bool isOneEquality_ = false;  // of integers, and there is no other condition
};

}  // namespace krv
