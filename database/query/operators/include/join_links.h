// The comparisons between the two sides of a join besides its pairs of columns, such as
// "a.id = b.id + 1" and "a.day BETWEEN b.first AND b.last", and how they spare trying all pairs.
//
// The comparisons stay among the join's conditions, which are tested later. So the pairs found here
// may include false ones, but never lack partners.
#pragma once

#include <array>
#include <cstdint>
#include <list>
#include <memory>
#include <unordered_map>
#include <vector>

#include "expr_subquery.h"
#include "join_side.h"
#include "scan_condition.h"

namespace krv {

class TJoinLinks {
 public:
  TJoinLinks(const TJoinSide& left, const TJoinSide& right) : sides_{&left, &right} {}

  // Looks for links in conditions that are bound to the join's rows, and that all partners fulfil.
  void Find(const std::vector<TKRVExprNode*>& conditions);
  bool IsEmpty() const { return ways_.empty(); }
  // Drops the cached subquery values of a side whose stored rows are about to be replaced.
  void ForgetValues(const TJoinSide& side) {
    for (const auto& values : values_) values->Forget(side);
  }

  // Asks the tables behind `target` only for records that can be partners of the stored rows of the
  // other side, by links and by the join's columns. `share` is the part of the other side's rows
  // that is stored.
  std::list<TRestriction> Restrict(const TJoinSide& target, double share) const;

  // A pair of rows that may be partners, in one number: the outer row in the high 32 bits, the
  // inner row in the low ones.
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
  // Lists the pairs in rising order.
  TFound FindPairs(const TJoinSide& outer, TRowRange outerRows, TRowRange innerRows,
                   std::vector<TPair>& pairs) const;

 private:
  // Caches the values of an operand with a subquery, which is too costly to evaluate repeatedly.
  // The key is the row that its side shows.
  class TRowValues final : public TKRVExprNode {
   public:
    TRowValues(TKRVExprNode& operand, const TJoinSide& side)
        : TKRVExprNode(TKRVExprOperator::None), operand_(operand), side_(side) {}
    bool AreOf(const TKRVExprNode& operand) const { return &operand == &operand_; }
    void Forget(const TJoinSide& side) {
      if (&side == &side_) values_.clear();
    }
    const TKRVVariant& GetValue() override;
    AdvancedType GetDataType() const override { return operand_.GetDataType(); }

   private:
    TKRVExprNode& operand_;
    const TJoinSide& side_;
    std::unordered_map<TRow, TKRVVariant> values_;
  };

  // "left Comparison right", each operand reading only its side. The comparison may be IN, with a
  // subquery on one side.
  struct TLink {
    std::array<TKRVExprNode*, 2> Operands;
    TKRVExprOperator Comparison;
    bool IgnoresCase;
    std::array<BaseType, 2> Types;  // of the operands
    TKeyKind Kind;                  // of their keys

    TKRVKeyRelation RelationFrom(size_t side) const {
      return RelationOf(side == 0 ? Comparison : MirrorComparison(Comparison));
    }
  };
  // Partners fulfil all links of at least one way. Only OR and IN give more than one way.
  using TWay = std::vector<TLink>;
  class TWayMatcher;
  struct TBound;

  static constexpr size_t kMostPairs = size_t{1} << 25;

  bool FindEqualIntegers(const TJoinSide& outer, TRowRange outerRows, TRowRange innerRows,
                         std::vector<TPair>& pairs) const;
  void AddLinks(TKRVExprNode& condition, TWay& way) const;
  void AddLink(TKRVExprNode& first, TKRVExprOperator comparison, TKRVExprNode& second,
               bool ignoresCase, TWay& way) const;
  void AddMembership(TKRVExprNode& tested, TKRVExprNode& list, TWay& way) const;
  static void AddLink(TLink link, TWay& way);
  void AddWays(TKRVExprNode& condition, std::vector<TWay>& ways) const;
  std::vector<TWay> FindAlternatives(const std::vector<TKRVExprNode*>& conditions,
                                     const TWay& common) const;
  void KeepValuesOfSubqueries();
  unsigned SidesReadBy(TKRVExprNode& node) const;
  unsigned SidesReadBy(const TKRVExprNodeSubquery& subquery) const;
  std::vector<TBound> ListBounds(size_t target, const TWay& way) const;
  static bool AddEnclosingRange(TRestriction& restriction, const TJoinSide& source,
                                const std::vector<TBound>& bounds);
  void Fill(TRestriction& restriction, const TJoinSide& source,
            const std::vector<std::vector<TBound>>& ways, double records) const;

  const std::array<const TJoinSide*, 2> sides_;
  std::vector<TWay> ways_;
  std::vector<std::unique_ptr<TRowValues>> values_;  // operands of the links
  bool isOneEquality_ = false;                       // of integers, and there is no other condition
};

}  // namespace krv
