// Finding the links, and the pairs of rows that they leave.
//
// For one way, the rows of one side become points: a hash of the operands that must be equal, and
// the position of the operand that the other side bounds. They are sorted, and each row of the
// other side finds its interval among them by binary search. The position of a text is its rank
// among the texts of the points.

#include "join_links.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <numeric>
#include <optional>

#include "integer_field.h"
#include "native_errors.h"
#include "prefix_sort.h"

namespace krv {

namespace {

constexpr unsigned kLeftSide = 1, kRightSide = 2, kBothSides = kLeftSide | kRightSide;

bool IsSameValue(TKRVExprNode& a, TKRVExprNode& b) {
  if (&a == &b) return true;
  if (!a.AsField() || !b.AsField()) return false;
  const TKRVColumn &x = *a.AsField()->GetColumn(), &y = *b.AsField()->GetColumn();
  return x.Record == y.Record && x.FieldNo == y.FieldNo;
}

bool IsLowerBound(TKRVKeyRelation relation) {
  return relation == TKRVKeyRelation::Greater || relation == TKRVKeyRelation::GreaterOrEqual;
}

}  // namespace

const TKRVVariant& TJoinLinks::TRowValues::GetValue() {
  const auto known = values_.find(side_.Shown);
  if (known != values_.end()) return known->second;
  return values_.emplace(side_.Shown, operand_.GetValue()).first->second;
}

unsigned TJoinLinks::SidesReadBy(const TKRVExprNodeSubquery& subquery) const {
  unsigned sides = 0;
  for (const TKRVColumn& column : subquery.GetOwnColumns())
    sides |= sides_[0]->Has(column) ? kLeftSide : kRightSide;
  return sides;
}

// Returns the sides that a node reads. It counts as reading both when it can't be evaluated for one
// side alone, or gives another result each time.
unsigned TJoinLinks::SidesReadBy(TKRVExprNode& node) const {
  if (const TKRVExprNodeField* field = node.AsField()) {
    if (field->IsFixed()) return 0;
    return sides_[0]->Has(*field->GetColumn()) ? kLeftSide : kRightSide;
  }
  if (node.IsSubquery()) {
    const auto& subquery = static_cast<TKRVExprNodeSubquery&>(node);
    return subquery.IsOneValue() ? SidesReadBy(subquery) : kBothSides;
  }
  if (!node.IsRepeatable()) return kBothSides;
  unsigned sides = 0;
  for (const auto& child : node.Children) sides |= SidesReadBy(*child);
  return sides;
}

void TJoinLinks::AddLink(TKRVExprNode& first, TKRVExprOperator comparison, TKRVExprNode& second,
                         bool ignoresCase, TWay& way) const {
  const unsigned firstReads = SidesReadBy(first), secondReads = SidesReadBy(second);
  if (firstReads == kRightSide && secondReads == kLeftSide) {
    return AddLink(second, MirrorComparison(comparison), first, ignoresCase, way);
  }
  if (firstReads != kLeftSide || secondReads != kRightSide) return;
  AddLink({{&first, &second}, comparison, ignoresCase, {}, {}}, way);
}

void TJoinLinks::AddLink(TLink link, TWay& way) {
  try {
    for (const size_t side : {0, 1})
      link.Types[side] = AdvancedTypeToBaseType(link.Operands[side]->GetDataType());
  } catch (const EKRVException&) {
    return;  // Evaluating an operand without a type tells whether it is an error.
  }
  link.Kind = GetKeyKind(link.Types[0], link.Types[1]);
  const bool isEquality =
      link.Comparison == TKRVExprOperator::Equal || link.Comparison == TKRVExprOperator::In;
  if (isEquality && link.IgnoresCase) link.Kind = InAnyCase(link.Kind);
  if (isEquality ? link.Kind != TKeyKind::None
                 : HasPositions(link.Kind) || link.Kind == TKeyKind::Text)
    way.push_back(link);
}

// "tested IN (SELECT …)".
void TJoinLinks::AddMembership(TKRVExprNode& tested, TKRVExprNode& list, TWay& way) const {
  auto* const subquery = dynamic_cast<TKRVExprNodeSubquery*>(&list);
  if (!subquery || subquery->IsOneValue()) return;
  const unsigned testedReads = SidesReadBy(tested), subqueryReads = SidesReadBy(*subquery);
  if ((testedReads ^ subqueryReads) != kBothSides || testedReads == 0 || subqueryReads == 0) return;
  const bool isTestedLeft = testedReads == kLeftSide;
  AddLink({{isTestedLeft ? &tested : subquery, isTestedLeft ? subquery : &tested},
           TKRVExprOperator::In,
           false,
           {},
           {}},
          way);
}

void TJoinLinks::AddLinks(TKRVExprNode& condition, TWay& way) const {
  using enum TKRVExprOperator;
  const auto& operands = condition.Children;
  if (condition.Operator == And) {
    for (const auto& operand : operands) AddLinks(*operand, way);
  } else if (condition.Operator == Between) {
    AddLink(*operands[0], GreaterOrEqual, *operands[1], true, way);
    AddLink(*operands[0], LessOrEqual, *operands[2], true, way);
  } else if (condition.Operator == In) {
    AddMembership(*operands[0], *operands[1], way);
  } else if (RelationOf(condition.Operator) != TKRVKeyRelation::Any) {
    AddLink(*operands[0], condition.Operator, *operands[1], false, way);
  }
}

void TJoinLinks::Find(const std::vector<TKRVExprNode*>& conditions) {
  TWay common;
  for (TKRVExprNode* condition : conditions) AddLinks(*condition, common);
  isOneEquality_ = conditions.size() == 1 && common.size() == 1 &&
                   conditions[0]->Operator == TKRVExprOperator::Equal &&
                   std::ranges::all_of(common[0].Operands, [](const TKRVExprNode* operand) {
                     return IsIntegerType(AdvancedTypeToBaseType(operand->GetDataType()));
                   });
  ways_ = FindAlternatives(conditions, common);
  if (ways_.empty() && !common.empty()) ways_.push_back(std::move(common));
  KeepValuesOfSubqueries();
}

void TJoinLinks::AddWays(TKRVExprNode& condition, std::vector<TWay>& ways) const {
  using enum TKRVExprOperator;
  const auto& operands = condition.Children;
  if (condition.Operator == Or) {
    for (const auto& operand : operands) AddWays(*operand, ways);
  } else if (condition.Operator == In && !operands[1]->IsSubquery()) {
    for (const auto& item : std::span(operands).subspan(1))
      AddLink(*operands[0], Equal, *item, true, ways.emplace_back());
  } else {
    AddLinks(condition, ways.emplace_back());
  }
}

// The ways of one OR or IN, each with the `common` links, which all partners fulfil. With common
// links, the ways are worth the time only if each has an equality, which leaves the fewest pairs.
auto TJoinLinks::FindAlternatives(const std::vector<TKRVExprNode*>& conditions,
                                  const TWay& common) const -> std::vector<TWay> {
  const auto hasEquality = [](const TWay& way) {
    return std::ranges::find(way, TKRVExprOperator::Equal, &TLink::Comparison) != way.end();
  };
  for (TKRVExprNode* condition : conditions) {
    if (condition->Operator != TKRVExprOperator::Or && condition->Operator != TKRVExprOperator::In)
      continue;
    std::vector<TWay> ways;
    AddWays(*condition, ways);
    const bool isUseful = common.empty() ? std::ranges::none_of(ways, &TWay::empty)
                                         : std::ranges::all_of(ways, hasEquality);
    if (!isUseful) continue;
    for (TWay& way : ways) way.insert(way.end(), common.begin(), common.end());
    return ways;
  }
  return {};
}

void TJoinLinks::KeepValuesOfSubqueries() {
  const auto hasSubquery = [](const TKRVExprNode& node, auto&& self) -> bool {
    return node.IsSubquery() || std::ranges::any_of(node.Children, [&](const auto& child) {
             return self(*child, self);
           });
  };
  values_.clear();
  for (TWay& way : ways_) {
    for (TLink& link : way) {
      if (link.Comparison == TKRVExprOperator::In) continue;
      for (const size_t side : {0, 1}) {
        TKRVExprNode*& operand = link.Operands[side];
        if (!hasSubquery(*operand, hasSubquery)) continue;
        const auto known = std::ranges::find_if(
            values_, [&](const auto& values) { return values->AreOf(*operand); });
        operand =
            known != values_.end()
                ? known->get()
                : values_.emplace_back(std::make_unique<TRowValues>(*operand, *sides_[side])).get();
      }
    }
  }
}

class TJoinLinks::TWayMatcher {
 public:
  // `rows`: of the left and the right side.
  TWayMatcher(const TJoinLinks& links, const TWay& way, std::array<TRowRange, 2> rows)
      : sides_(links.sides_), rows_(rows), pointSide_(rows[1].Count() < rows[0].Count()) {
    for (const TLink& link : way) {
      if (link.Comparison == TKRVExprOperator::Equal) equal_.push_back(&link);
      if (link.Comparison == TKRVExprOperator::In) membership_ = &link;
    }
    if (membership_) {
      pointSide_ = FindRows(*membership_, 0) ? 1 : 0;
    } else {
      ChooseBounds(way);
    }
    if (!bounds_.empty() && bounds_[0]->Kind == TKeyKind::Text) RankTexts();
  }

  // Calls `add` with the left and the right row of each pair. False, before any call, when there
  // would be more than `most`.
  bool ForEachPair(size_t most, auto add) {
    const TDirectory directory(MakePoints());
    const size_t side = 1 - pointSide_;
    std::vector<std::pair<size_t, std::span<const TPoint>>> matches;
    matches.reserve(std::min(rows_[side].Count(), rows_[pointSide_].Count()));
    size_t count = 0;
    const auto addPointsIn = [&](size_t row, const TInterval& interval) {
      const std::span<const TPoint> near = directory.Find(interval.first.prefix);
      const auto first = std::lower_bound(near.begin(), near.end(), interval.first);
      auto end = first;
      while (end != near.end() && !(interval.second < *end)) ++end;
      if (first != end) count += matches.emplace_back(row, std::span(first, end)).second.size();
      return count <= most;
    };
    for (size_t row = rows_[side].First; row < rows_[side].End; ++row) {
      const auto interval = GetInterval(side, row);
      if (!interval) continue;
      if (!membership_) {
        if (!addPointsIn(row, *interval)) return false;
        continue;
      }
      for (const TKRVVariant& value : FindRows(*membership_, side)->GetValues()) {
        TInterval ofValue = *interval;
        ofValue.first.prefix = ofValue.second.prefix =
            CombineKeyHashes(interval->first.prefix, GetMemberHash(value));
        if (!addPointsIn(row, ofValue)) return false;
      }
    }
    for (const auto& [row, partners] : matches) {
      for (const TPoint& point : partners) side == 0 ? add(row, point.row) : add(point.row, row);
    }
    return true;
  }

 private:
  struct TPoint {
    uint64_t prefix;  // the hash
    double position;
    size_t row = 0;
    bool operator<(const TPoint& other) const {
      return std::pair(prefix, position) < std::pair(other.prefix, other.position);
    }
  };

  using TInterval = std::pair<TPoint, TPoint>;

  // The points in order, and where those begin whose hashes have the same first bits.
  class TDirectory {
   public:
    explicit TDirectory(std::span<const TPoint> points)
        : points_(points.size()),
          shift_(std::countl_zero(uint64_t{points.size() | 1})),
          starts_((UINT64_MAX >> shift_) + 2) {
      // A counting sort from the back, which turns the ends of the slots into their starts.
      for (const TPoint& point : points) ++starts_[point.prefix >> shift_];
      std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
      for (auto point = points.rbegin(); point != points.rend(); ++point)
        points_[--starts_[point->prefix >> shift_]] = *point;
      for (size_t slot = 0; slot + 1 < starts_.size(); ++slot) {
        const auto first = points_.begin() + starts_[slot],
                   end = points_.begin() + starts_[slot + 1];
        if (!std::is_sorted(first, end)) std::sort(first, end);
      }
    }
    std::span<const TPoint> Find(uint64_t hash) const {
      const size_t slot = hash >> shift_;
      return std::span(points_).subspan(starts_[slot], starts_[slot + 1] - starts_[slot]);
    }

   private:
    std::vector<TPoint> points_;
    const int shift_;
    std::vector<uint32_t> starts_;
  };

  // An operand that is bounded from both ends narrows most.
  void ChooseBounds(const TWay& way) {
    for (const TLink& link : way) {
      if (link.Comparison == TKRVExprOperator::Equal) continue;
      if (bounds_.empty()) bounds_ = {&link};
      for (const TLink& other : way) {
        const bool isOpposite =
            other.Comparison != TKRVExprOperator::Equal && other.Kind == link.Kind &&
            IsLowerBound(other.RelationFrom(0)) != IsLowerBound(link.RelationFrom(0));
        for (const size_t side : {0, 1}) {
          if (!isOpposite || !IsSameValue(*link.Operands[side], *other.Operands[side])) continue;
          bounds_ = {&link, &other};
          pointSide_ = side;
          return;
        }
      }
    }
  }

  // The subquery of an IN, if that side has it.
  static TKRVExprNodeSubquery* FindRows(const TLink& link, size_t side) {
    auto* const subquery = dynamic_cast<TKRVExprNodeSubquery*>(link.Operands[side]);
    return subquery && !subquery->IsOneValue() ? subquery : nullptr;
  }
  // For IN, a NULL equals a NULL.
  uint64_t GetMemberHash(const TKRVVariant& value) const {
    return value.IsNull() ? 0 : GetKeyHash(value, membership_->Kind);
  }

  // Returns a null pointer for NULL, for which no comparison is true.
  static const TKRVVariant* ValueOf(const TLink& link, size_t side) {
    const TKRVVariant& value = link.Operands[side]->GetValue();
    if (value.IsNull()) return nullptr;
    const BaseType type = value.DataType(), expected = link.Types[side];
    if (type == expected || GetKeyKind(type) == GetKeyKind(expected)) return &value;
    throw EKRVException(errors::ExpressionTypeUnknown, "Cannot determine expression type");
  }

  // Case is ignored, so that the ranks serve comparisons of both sorts.
  static bool IsTextBefore(const TKRVVariant& a, const TKRVVariant& b) {
    return a.Compare(b, true) < 0;
  }

  static TKRVVariant AsText(TKRVVariant value) {
    value.ReadLargeObjectAsText();
    if (!value.IsString()) value.ConvertToType(BaseType::String);
    return value;
  }

  void RankTexts() {
    const TJoinSide& side = *sides_[pointSide_];
    for (size_t row = rows_[pointSide_].First; row < rows_[pointSide_].End; ++row) {
      side.Show(side.Store[row]);
      const TKRVVariant* const text = ValueOf(*bounds_[0], pointSide_);
      if (text) texts_.push_back(AsText(*text));
    }
    std::ranges::sort(texts_, IsTextBefore);
  }

  // A text that no point has lies between two ranks.
  double PositionOf(const TKRVVariant& value, TKeyKind kind) const {
    if (kind != TKeyKind::Text) return GetKeyPosition(value, kind);
    const TKRVVariant text = AsText(value);
    const auto next = std::ranges::lower_bound(texts_, text, IsTextBefore);
    const bool isMissing = next == texts_.end() || IsTextBefore(text, *next);
    return static_cast<double>(next - texts_.begin()) - (isMissing ? 0.5 : 0);
  }

  // The lowest and highest point that a row matches. A row of the points' own side gets its own
  // point twice.
  std::optional<TInterval> GetInterval(size_t side, size_t row) const {
    sides_[side]->Show(sides_[side]->Store[row]);
    uint64_t hash = 0;
    for (const TLink* link : equal_) {
      const TKRVVariant* const value = ValueOf(*link, side);
      if (!value) return {};
      hash = CombineKeyHashes(hash, GetKeyHash(*value, link->Kind));
    }
    if (membership_ && side == pointSide_)
      hash = CombineKeyHashes(hash, GetMemberHash(membership_->Operands[side]->GetValue()));
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    TPoint low{hash, -kInfinity, row}, high{hash, kInfinity, row};
    for (const TLink* link : bounds_) {
      const TKRVVariant* const value = ValueOf(*link, side);
      if (!value) return {};
      const bool isLow = side == pointSide_ || IsLowerBound(link->RelationFrom(pointSide_));
      (isLow ? low : high).position = PositionOf(*value, link->Kind);
      if (side == pointSide_) break;
    }
    return std::pair(low, high);
  }

  std::vector<TPoint> MakePoints() const {
    std::vector<TPoint> points;
    points.reserve(rows_[pointSide_].Count());
    for (size_t row = rows_[pointSide_].First; row < rows_[pointSide_].End; ++row) {
      if (const auto interval = GetInterval(pointSide_, row)) points.push_back(interval->first);
    }
    return points;
  }

  const std::array<const TJoinSide*, 2> sides_;
  const std::array<TRowRange, 2> rows_;
  size_t pointSide_;
  std::vector<const TLink*> equal_, bounds_;
  const TLink* membership_ = nullptr;
  std::vector<TKRVVariant> texts_;  // of the points, sorted, where text is bounded
};

// A hash join by one integer column. The inner rows with the same hash are chained in rising order.
bool TJoinLinks::FindEqualIntegers(const TJoinSide& outer, TRowRange outerRows, TRowRange innerRows,
                                   std::vector<TPair>& pairs) const {
  const size_t outerSide = &outer == sides_[0] ? 0 : 1, innerSide = 1 - outerSide;
  const auto keyOf = [&](size_t side, size_t row) -> std::optional<int64_t> {
    sides_[side]->Show(sides_[side]->Store[row]);
    const TKRVVariant& value = ways_[0][0].Operands[side]->GetValue();
    if (value.IsNull()) return {};
    if (IsIntegerType(value.DataType())) return LoadInteger(value.DataType(), value.Data().data());
    throw EKRVException(errors::ExpressionTypeUnknown, "Cannot determine expression type");
  };
  constexpr uint32_t kEnd = UINT32_MAX;
  constexpr uint64_t kGoldenRatio = 0x9E3779B97F4A7C15;
  const int shift = std::countl_zero(innerRows.Count()) - 1;
  std::vector<uint32_t> first((UINT64_MAX >> shift) + 1, kEnd), next(innerRows.Count());
  std::vector<int64_t> keys(innerRows.Count());
  const auto chainOf = [&](int64_t key) -> uint32_t& {
    return first[static_cast<uint64_t>(key) * kGoldenRatio >> shift];
  };
  for (size_t i = innerRows.Count(); i-- > 0;) {
    const std::optional<int64_t> key = keyOf(innerSide, innerRows.First + i);
    if (!key) continue;
    keys[i] = *key;
    next[i] = std::exchange(chainOf(*key), static_cast<uint32_t>(i));
  }
  for (size_t row = outerRows.First; row < outerRows.End; ++row) {
    const std::optional<int64_t> key = keyOf(outerSide, row);
    if (!key) continue;
    for (uint32_t i = chainOf(*key); i != kEnd; i = next[i])
      if (keys[i] == *key) pairs.push_back({uint64_t{row} << 32 | (innerRows.First + i)});
    if (pairs.size() > kMostPairs) return false;
  }
  return true;
}

auto TJoinLinks::FindPairs(const TJoinSide& outer, TRowRange outerRows, TRowRange innerRows,
                           std::vector<TPair>& pairs) const -> TFound {
  // A pair that is found costs about as much as this many that are tried.
  constexpr size_t kCostOfPair = 4;
  const size_t all = outerRows.Count() * innerRows.Count();
  if (IsEmpty() || all <= kCostOfPair * (outerRows.Count() + innerRows.Count()))
    return TFound::Nothing;
  if (std::max(outerRows.End, innerRows.End) > UINT32_MAX) return TFound::Nothing;

  pairs.clear();
  const bool isLeftOuter = &outer == sides_[0];
  const auto rows =
      isLeftOuter ? std::array{outerRows, innerRows} : std::array{innerRows, outerRows};
  const auto add = [&](uint64_t left, uint64_t right) {
    pairs.push_back({isLeftOuter ? left << 32 | right : right << 32 | left});
  };
  try {
    if (isOneEquality_) {
      return FindEqualIntegers(outer, outerRows, innerRows, pairs) ? TFound::AllAndOnly
                                                                   : TFound::Nothing;
    }
    for (const TWay& way : ways_) {
      const size_t most = std::min(all / kCostOfPair, kMostPairs) - pairs.size();
      if (!TWayMatcher(*this, way, rows).ForEachPair(most, add)) return TFound::Nothing;
    }
  } catch (const EKRVException&) {
    // Another condition may exclude the rows for which the operand fails: only the conditions in
    // order can tell.
    return TFound::Nothing;
  }
  std::vector<TPair> spare;
  SortByPrefix(std::span(pairs), spare);
  const auto isSame = [](const TPair& a, const TPair& b) { return a.prefix == b.prefix; };
  pairs.erase(std::unique(pairs.begin(), pairs.end(), isSame), pairs.end());
  return TFound::Likely;
}

}  // namespace krv
