// Extracts index key conditions from an expression, so that a scan can use an index.

#include <algorithm>

#include "amount.h"
#include "collation.h"
#include "expr_conditions.h"
#include "expr_in_list.h"
#include "expression.h"
#include "integer_field.h"

namespace krv {

namespace {

// Writes a value in the type of the column, so that "column relation key" says the same as with the
// value itself. False when there is no such key.
bool ConvertToKey(const TKRVColumn& column, TKRVKeyRelation relation, TKRVVariant& value) {
  if (value.IsNull()) return false;
  if (value.DataType() == column.Type && !IsBaseStringType(column.Type)) return true;
  const TKRVVariant given = value;
  value.SetDataType(column.Type);
  if (value.IsNull() || value.Compare(given) != 0) return false;
  const BaseType common = GetCommonBaseDataType(column.Type, given.DataType(), true);
  if ((common == BaseType::Currency || common == BaseType::Time) && column.Type != common)
    return false;  // many of its values equal one amount or one time of day
  if (IsBaseStringType(column.Type)) {
    // Several texts may spell one date. A key cuts a longer text off.
    return IsBaseStringType(common) &&
           static_cast<size_t>(value.GetStringLength()) <= column.Length;
  }
  // Numbers compared as text have another order, and several fractions share a text.
  const bool isWhole = IsIntegerType(column.Type) || column.Type == BaseType::Logical;
  return !IsBaseStringType(common) || (relation == TKRVKeyRelation::Equal && isWhole);
}

// Whether the column drops the fraction of such a value, or its time of day.
bool DropsFraction(BaseType column, BaseType value) {
  return IsIntegerType(column) ? IsBaseNumericType(value)
                               : column == BaseType::Date && value == BaseType::DateTime;
}

class TLister {
 public:
  using TFound = std::vector<TKRVFieldComparison>;

  explicit TLister(TListedKeys& keys) : keys_(keys) {}

  // Collects the key conditions that the node implies. Returns whether they are also sufficient.
  bool List(TKRVExprNode& node, TFound& found) {
    using enum TKRVExprOperator;
    const auto child = [&node](size_t i) -> TKRVExprNode& { return *node.Children[i]; };
    switch (node.Operator) {
      case And: {
        bool isAll = true;
        for (const auto& operand : node.Children) isAll &= List(*operand, found);
        return isAll;
      }
      case IsNull:
        return AddNull(child(0), TKRVKeyRelation::Equal, found);
      case IsNotNull:
        return AddNull(child(0), TKRVKeyRelation::Greater, found);
      case Between: {
        const bool hasLow = Add(child(0), TKRVKeyRelation::GreaterOrEqual, child(1), true, found);
        const bool hasHigh = Add(child(0), TKRVKeyRelation::LessOrEqual, child(2), true, found);
        return hasLow && hasHigh && OwnColumn(child(0));
      }
      case Like:
        if (!static_cast<const TKRVExprNodeLike&>(node).IgnoresCase)
          AddLikePrefix(child(0), child(1), found);
        return false;
      default:
        if (dynamic_cast<const TKRVExprNodeUnlessItFails*>(&node)) {
          List(child(0), found);
          return false;
        }
        const auto* comparison = dynamic_cast<const TKRVExprNodeComparison*>(&node);
        return comparison && AddComparison(*comparison, found);
    }
  }

  // Collects the node's OR branches. False when one of them yields no key condition.
  bool ListWays(TKRVExprNode& node, TKRVAlternatives& ways) {
    if (node.Operator == TKRVExprOperator::Or) {
      return std::ranges::all_of(node.Children,
                                 [&](const auto& child) { return ListWays(*child, ways); });
    }
    if (node.Operator == TKRVExprOperator::In) {
      TKRVExprNode& tested = *node.Children[0];
      if (!dynamic_cast<const TKRVExprNodeInList*>(&node)) {
        return ListRows(tested, dynamic_cast<TKRVExprNodeSubquery&>(*node.Children[1]), ways);
      }
      return std::ranges::all_of(std::span(node.Children).subspan(1), [&](const auto& item) {
        return Add(tested, TKRVKeyRelation::Equal, *item, true, ways.emplace_back());
      });
    }
    List(node, ways.emplace_back());
    return !ways.back().empty();
  }

 private:
  bool ListRows(TKRVExprNode& tested, TKRVExprNodeSubquery& subquery, TKRVAlternatives& ways) {
    constexpr size_t kMost = 10'000;
    if (!OwnColumn(tested) || !subquery.IsFixed()) return false;
    const std::vector<TKRVVariant>& values = subquery.GetValues();
    return values.size() <= kMost && std::ranges::all_of(values, [&](const TKRVVariant& value) {
             TFound& found = ways.emplace_back();
             if (!value.IsNull())
               return AddKey(tested, TKRVKeyRelation::Equal, value, false, found);
             AddNull(tested, TKRVKeyRelation::Equal, found);
             return true;
           });
  }

  static const TKRVColumn* OwnColumn(TKRVExprNode& node) {
    const TKRVExprNodeField* field = node.AsField();
    return field && !field->GetOuterDepth() ? field->GetColumn() : nullptr;
  }

  static TKRVExprNode& InAnyCase(TKRVExprNode& node) {
    const bool isInOneCase =
        node.Operator == TKRVExprOperator::Upper || node.Operator == TKRVExprOperator::Lower;
    return isInOneCase ? *node.Children[0] : node;
  }

  bool AddNull(TKRVExprNode& tested, TKRVKeyRelation relation, TFound& found) {
    const TKRVColumn* column = OwnColumn(tested);
    if (!column) return false;
    found.push_back({column->FieldNo, relation, &keys_.Add(TKRVVariant(column->Type)), false});
    return true;
  }

  // Returns whether the added key conditions are equivalent to the comparison.
  bool AddComparison(const TKRVExprNodeComparison& node, TFound& found) {
    if (node.Options.PartialCompare) return false;
    TKRVExprNode &left = *node.Children[0], &right = *node.Children[1];
    const bool ignoreCase = node.Options.CaseInsensitive;
    if (Add(left, RelationOf(node.Operator), right, ignoreCase, found)) return OwnColumn(left);
    return Add(right, RelationOf(MirrorComparison(node.Operator)), left, ignoreCase, found) &&
           OwnColumn(right);
  }

  // The texts that match a pattern lie in one range if it begins with plain characters.
  void AddLikePrefix(TKRVExprNode& tested, TKRVExprNode& pattern, TFound& found) {
    const TKRVColumn* column = OwnColumn(tested);
    if (!column || !IsBaseStringType(column->Type) || !pattern.IsFixed()) return;
    const TKRVVariant& value = pattern.GetValue();
    if (value.IsNull() || !value.IsString()) return;
    TKRVVariant from, before;
    if (value.IsWideString()) {
      const std::u16string text = value.GetAsWideString();
      const auto [first, next] = GetWideTextsAround(text.substr(0, text.find_first_of(u"%_")));
      from.SetAsWideString(first);
      before.SetAsWideString(next);
    } else {
      const std::string_view prefix = value.Text().substr(0, value.Text().find_first_of("%_"));
      from.SetAsNarrowText(prefix);
      before.SetAsNarrowText(GetTextAfterPrefix(prefix));
    }
    AddKey(tested, TKRVKeyRelation::GreaterOrEqual, std::move(from), false, found);
    AddKey(tested, TKRVKeyRelation::Less, std::move(before), false, found);
  }

  // False when this is no comparison of a column with a value that stays, or has no key.
  bool Add(TKRVExprNode& tested, TKRVKeyRelation relation, TKRVExprNode& value, bool ignoreCase,
           TFound& found) {
    if (relation == TKRVKeyRelation::Any || !OwnColumn(InAnyCase(tested)) || !value.IsFixed())
      return false;
    const TKRVVariant& key = value.GetValue();
    // No comparison with NULL is true, and nothing is below it in an index.
    if (key.IsNull()) return AddNull(InAnyCase(tested), TKRVKeyRelation::Less, found);
    return AddKey(tested, relation, key, ignoreCase, found);
  }

  bool AddKey(TKRVExprNode& tested, TKRVKeyRelation relation, TKRVVariant key, bool ignoreCase,
              TFound& found) {
    const TKRVColumn& column = *OwnColumn(InAnyCase(tested));
    // A column that equals the value in capitals also equals it when case is ignored.
    const bool isInOneCase = &InAnyCase(tested) != &tested;
    if (isInOneCase && relation == TKRVKeyRelation::Greater) {
      relation = TKRVKeyRelation::GreaterOrEqual;
    }
    if (isInOneCase && relation == TKRVKeyRelation::Less) relation = TKRVKeyRelation::LessOrEqual;
    if (isInOneCase && IsBaseBytesType(column.Type)) return false;  // an index minds their case
    const bool isWide = isInOneCase && IsBaseWideStringType(column.Type);
    if (isWide && relation != TKRVKeyRelation::Equal)
      return false;  // the order of some letters differs
    // Many doubles, neighbours in the index, equal one amount.
    if (column.Type == BaseType::Float && key.DataType() == BaseType::Currency && !key.IsNull()) {
      const TAmountTraces doubles(key.GetAsDouble());
      if (relation == TKRVKeyRelation::Equal) {
        AddKey(tested, TKRVKeyRelation::LessOrEqual, std::move(key), false, found);
        relation = TKRVKeyRelation::GreaterOrEqual;
      }
      const bool isFirst =
          relation == TKRVKeyRelation::GreaterOrEqual || relation == TKRVKeyRelation::Less;
      key = TKRVVariant(column.Type);
      key.SetAsDouble(isFirst ? doubles.First : doubles.Last);
    }
    const bool dropsFraction = !isInOneCase && DropsFraction(column.Type, key.DataType());
    if (!ConvertToKey(column, relation, key)) {
      // No record can equal the value; scanning the neighbouring key is still cheaper than a full
      // scan.
      if (relation == TKRVKeyRelation::Equal && dropsFraction && !key.IsNull()) {
        found.push_back({column.FieldNo, relation, &keys_.Add(std::move(key)), false});
      }
      return false;
    }
    if (isWide) {
      const std::u16string first = key.GetAsWideString();
      const auto last = GetLastOfAnyCase(first);
      if (!last) return false;
      if (*last != first) {
        relation = TKRVKeyRelation::GreaterOrEqual;
        TKRVVariant& end = keys_.Add(key);
        end.SetAsWideString(*last);
        found.push_back({column.FieldNo, TKRVKeyRelation::LessOrEqual, &end, true});
      }
    }
    found.push_back(
        {column.FieldNo, relation, &keys_.Add(std::move(key)), ignoreCase || isInOneCase});
    // In an index NULL is below all values, but no comparison is true for it.
    if (relation == TKRVKeyRelation::Less || relation == TKRVKeyRelation::LessOrEqual) {
      AddNull(InAnyCase(tested), TKRVKeyRelation::Greater, found);
    }
    return true;
  }

  TListedKeys& keys_;
};

}  // namespace

void TKRVExpression::ListComparisons(std::vector<TKRVFieldComparison>& found) const {
  keys_.Clear();
  isAllListed_ = !root_ || TLister(keys_).List(*root_, found);
}

void TKRVExpression::ListAlternatives(std::vector<TKRVAlternatives>& found) const {
  otherKeys_.Clear();
  if (!root_) return;
  const auto list = [&](TKRVExprNode& node, auto&& self) -> void {
    if (node.Operator == TKRVExprOperator::And ||
        dynamic_cast<const TKRVExprNodeUnlessItFails*>(&node)) {
      for (const auto& child : node.Children) self(*child, self);
    } else if (node.Operator == TKRVExprOperator::Or || node.Operator == TKRVExprOperator::In) {
      TKRVAlternatives ways;
      if (TLister(otherKeys_).ListWays(node, ways)) found.push_back(std::move(ways));
    }
  };
  list(*root_, list);
}

}  // namespace krv
