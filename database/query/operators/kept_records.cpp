// Each index is built when it is first wanted. Indexes only narrow the search: the scan still
// evaluates its condition on what is found.

#include "kept_records.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <numeric>
#include <utility>

#include "bits_array.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

namespace {

// The key is a view of the caller's hash, not a copy, so the hash has to outlive its use.
TKeyTable::TKey KeyOf(const uint64_t& hash) { return std::as_bytes(std::span(&hash, 1)); }

}  // namespace

// Lists the conditions "own = value" in which one operand depends on the record and the other is
// fixed during the scan. The result points to nodes of the condition, which has to outlive it.
std::vector<TEquality> ListEqualities(const TKRVExpression& condition) {
  std::vector<TEquality> equalities;
  if (condition.CountsRows()) return equalities;
  const auto add = [&](TKRVExprNode& own, TKRVExprNode& value) {
    // A subquery may stand for ANY or ALL of its rows.
    if (!value.IsFixed() || value.IsSubquery()) return;
    if (own.IsFixed() || own.GetOuterDepth() > 0 || !TKRVExpression::IsRepeatable(own)) return;
    try {
      const BaseType type = AdvancedTypeToBaseType(own.GetDataType());
      const TKeyKind kind = GetKeyKind(type, AdvancedTypeToBaseType(value.GetDataType()));
      if (kind != TKeyKind::None) equalities.push_back({&own, &value, type, kind});
    } catch (const EKRVException&) {
      // An operand without a type can't be hashed. Evaluating it tells whether it is an error.
    }
  };
  for (TKRVExprNode* node : condition.GetConditions()) {
    if (node->Operator != TKRVExprOperator::Equal) continue;
    // Either operand may be the one that depends on the record, so both directions are tried.
    add(*node->Children[0], *node->Children[1]);
    add(*node->Children[1], *node->Children[0]);
  }
  return equalities;
}

// Groups record numbers by hash in two arrays: the group of key k is numbers_ from starts_[k] up
// to starts_[k + 1]. If records 0, 1 and 3 hash to A, B and A, and record 2 has no hash, starts_
// becomes 0, 2, 3 and numbers_ becomes 0, 3, 1.
TKeptRecords::THashIndex::THashIndex(std::span<const std::byte* const> records, bool useFiles,
                                     const std::function<THash(const std::byte*)>& hashOf)
    : hashes_(useFiles) {
  std::vector<std::pair<size_t, size_t>> keyOf;  // a record's number, and that of its hash
  for (size_t i = 0; i < records.size(); ++i) {
    if (const THash hash = hashOf(records[i]))
      keyOf.emplace_back(i, hashes_.Insert(KeyOf(*hash)).number);
  }
  starts_.resize(hashes_.Count() + 1);
  // Counting one place further on makes the partial sums the starts of the groups, not their ends.
  for (const auto& [number, key] : keyOf) ++starts_[key + 1];
  std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
  numbers_.resize(keyOf.size());
  std::vector<size_t> next = starts_;
  // Records are placed in ascending order, so each group is sorted by record number.
  for (const auto& [number, key] : keyOf) numbers_[next[key]++] = number;
}

TKeptRecords::TNumbers TKeptRecords::THashIndex::Find(uint64_t hash) const {
  const auto key = hashes_.Find(KeyOf(hash));
  if (!key) return {};
  return TNumbers(numbers_).subspan(starts_[*key], starts_[*key + 1] - starts_[*key]);
}

TKeptRecords::TKeptRecords(const TKRVAO& rows, TScanCondition& condition, bool useFiles)
    : rows_(rows),
      condition_(condition),
      useFiles_(useFiles),
      arena_(useFiles),
      equalities_(ListEqualities(condition.Own)) {}

// Indexes are built once and not extended here, so a record added after a search is missing from
// those already built.
void TKeptRecords::Add(const std::byte* record) {
  const size_t size = rows_.RecordSizes()[0];
  std::byte* const copy = arena_.Allocate(size);
  std::memcpy(copy, record, size);
  records_.push_back(copy);
}

// Doesn't build the index: until a search has done so, all records count as having one key. With
// 100 records and 20 keys the result is 5.
double TKeptRecords::GetRecordsPerKey() const {
  const size_t keys = byEqualities_ ? byEqualities_->KeyCount() : 1;
  return static_cast<double>(Count()) / static_cast<double>(std::max<size_t>(keys, 1));
}

// Makes the condition show the given record and leaves it there. A NULL operand gives no hash,
// since its equality can't hold, and so keeps the record out of the index.
TKeptRecords::THash TKeptRecords::HashOwnValues(const std::byte* record) {
  condition_.AssignRecordBuffer(record);
  uint64_t hash = 0;
  for (const TEquality& equality : equalities_) {
    const TKRVVariant& value = equality.Own->GetValue();
    if (value.IsNull()) return {};
    if (GetKeyKind(value.DataType()) != GetKeyKind(equality.Type)) {
      throw EKRVException(errors::ExpressionTypeUnknown, "Cannot determine expression type");
    }
    hash = CombineKeyHashes(hash, GetKeyHash(value, equality.Kind));
  }
  return hash;
}

// No value means that the equalities can't narrow the search; an empty list means that no record
// can match. The hashes have to be combined from 0 in the order of equalities_, just as
// HashOwnValues does, or equal values would not meet.
std::optional<TKeptRecords::TNumbers> TKeptRecords::FindByEqualities() {
  if (equalities_.empty()) return {};
  try {
    if (!byEqualities_) {
      byEqualities_.emplace(records_, useFiles_,
                            [this](const std::byte* record) { return HashOwnValues(record); });
    }
    uint64_t hash = 0;
    for (const TEquality& equality : equalities_) {
      const TKRVVariant& value = equality.Value->GetValue();
      if (value.IsNull()) return TNumbers();
      // The index was hashed for another kind of comparison, so a lookup could miss matching
      // records.
      if (GetKeyKind(equality.Type, value.DataType()) != equality.Kind) return {};
      hash = CombineKeyHashes(hash, GetKeyHash(value, equality.Kind));
    }
    return byEqualities_->Find(hash);
  } catch (const EKRVException&) {
    // Another condition may exclude the records for which the operand fails: only the conditions in
    // order can tell.
    if (!byEqualities_) equalities_.clear();
    // If the index was not built, a kept record caused the failure and would do so again, so the
    // equalities are given up for good. If it exists, the failure came from the current values,
    // and later ones may succeed.
    return {};
  }
}

bool TKeptRecords::ReadField(const std::byte* record, size_t field, TKRVVariant& value) const {
  if (IsBitSet(field, record)) return false;
  const TKRVColumn& column = rows_.Fields[field].Column;
  column.Read(record + column.Offset, value);
  return true;
}

TKeyKind TKeptRecords::KindFor(const TKRVFieldComparison& comparison) const {
  const BaseType type = rows_.Fields[comparison.FieldNo].Column.Type;
  TKeyKind kind = GetKeyKind(type, comparison.Value->DataType());
  // The value has the field's type by now, and perhaps zeros that a BYTES column has filled it up with.
  if (kind == TKeyKind::Bytes) kind = TKeyKind::FilledBytes;
  const bool isEquality = comparison.Relation == TKRVKeyRelation::Equal;
  return isEquality && comparison.IgnoreCase ? InAnyCase(kind) : kind;
}

// One index for each pair of field and kind, as the same value may hash differently for another
// kind. It covers all records, not just those in equal_.
const TKeptRecords::THashIndex& TKeptRecords::GetHashIndex(TFieldKey field) {
  TKRVVariant value;
  const auto hashOf = [&](const std::byte* record) {
    return ReadField(record, field.first, value) ? THash(GetKeyHash(value, field.second)) : THash();
  };
  return byField_.try_emplace(field, records_, useFiles_, hashOf).first->second;
}

const TKeptRecords::TPoints& TKeptRecords::GetPoints(TFieldKey field, bool descending) {
  // A record has at most one combined hash, so groups don't overlap and the first number of a
  // group identifies it. The group must not be empty.
  std::optional<size_t> group;
  if (equal_) group = equal_->front();
  const auto [place, isNew] = points_.try_emplace({field, descending, group});
  TPoints& points = place->second;
  if (!isNew) return points;
  std::vector<std::pair<double, size_t>> sorted;
  TKRVVariant value;
  const size_t count = equal_ ? equal_->size() : Count();
  for (size_t i = 0; i < count; ++i) {
    const size_t number = equal_ ? (*equal_)[i] : i;
    if (!ReadField(records_[number], field.first, value)) continue;
    const double position = GetKeyPosition(value, field.second);
    // Negated positions give descending values while equal ones stay in ascending record order:
    // values 5, 9, 5 become positions -9, -5, -5 for records 1, 0, 2.
    sorted.emplace_back(descending ? -position : position, number);
  }
  std::ranges::sort(sorted);
  for (const auto& [position, number] : sorted) {
    points.Positions.push_back(position);
    points.Numbers.push_back(number);
  }
  return points;
}

// Finds the records within the bounds on a field. Unequal values may have one position, so the
// bounds themselves are always included.
TKeptRecords::TNumbers TKeptRecords::FindPoints(TFieldKey field,
                                                std::span<const TKRVFieldComparison> comparisons,
                                                bool descending) {
  using enum TKRVKeyRelation;
  // GetPoints takes the first number of the group, so an empty group has to end here.
  if (equal_ && equal_->empty()) return {};
  double low = -std::numeric_limits<double>::infinity(), high = -low;
  for (const TKRVFieldComparison& bound : comparisons) {
    if (bound.FieldNo != field.first || bound.Value->IsNull() || KindFor(bound) != field.second)
      continue;
    const double position = GetKeyPosition(*bound.Value, field.second);
    // An equality passes both tests and sets both ends.
    if (bound.Relation != Less && bound.Relation != LessOrEqual) low = std::max(low, position);
    if (bound.Relation != Greater && bound.Relation != GreaterOrEqual)
      high = std::min(high, position);
  }
  // Negated positions swap the ends: 3 to 7 becomes -7 to -3.
  if (descending) low = -std::exchange(high, -low);
  const TPoints& points = GetPoints(field, descending);
  const auto first = std::ranges::lower_bound(points.Positions, low);
  // Searching from `first` makes the range empty, not negative, when the bounds contradict each
  // other, as in x > 7 AND x < 3.
  const auto end = std::upper_bound(first, points.Positions.end(), high);
  return TNumbers(points.Numbers)
      .subspan(static_cast<size_t>(first - points.Positions.begin()),
               static_cast<size_t>(end - first));
}

// On failure found_ may hold a part of the records, which the caller has to clear.
bool TKeptRecords::CollectByRestriction(size_t fewerThan) {
  const TRestriction* const restriction = condition_.FindFewestValues();
  if (!restriction || restriction->Hashes().size() >= fewerThan) return false;
  const THashIndex& index = GetHashIndex({restriction->Column().FieldNo, restriction->Kind()});
  for (const uint64_t hash : restriction->Hashes()) {
    const TNumbers numbers = index.Find(hash);
    if (found_.size() + numbers.size() >= fewerThan) return false;
    found_.insert(found_.end(), numbers.begin(), numbers.end());
  }
  return true;
}

// Collects records by the first comparison that leaves few enough.
bool TKeptRecords::CollectByComparisons(std::span<const TKRVFieldComparison> comparisons,
                                        size_t fewerThan) {
  for (const TKRVFieldComparison& comparison : comparisons) {
    if (comparison.Value->IsNull()) {
      if (comparison.Relation == TKRVKeyRelation::Less) return true;  // for no record
      continue;
    }
    const TKeyKind kind = KindFor(comparison);
    if (kind == TKeyKind::None) continue;
    if (HasPositions(kind)) {
      // All comparisons are passed on, so that x > 3 also profits from x < 7 on the same field.
      const TNumbers numbers = FindPoints({comparison.FieldNo, kind}, comparisons);
      // The limit holds for the sum over the alternatives of an OR: with 10 records found and a
      // limit of 25, a comparison that finds 15 more is passed over.
      if (found_.size() + numbers.size() >= fewerThan) continue;
      found_.insert(found_.end(), numbers.begin(), numbers.end());
      return true;
    }
    if (comparison.Relation != TKRVKeyRelation::Equal) continue;
    const TNumbers numbers =
        GetHashIndex({comparison.FieldNo, kind}).Find(GetKeyHash(*comparison.Value, kind));
    if (found_.size() + numbers.size() >= fewerThan) continue;
    found_.insert(found_.end(), numbers.begin(), numbers.end());
    return true;
  }
  return false;
}

// Collects records by the condition's ranges, or by those of the operands of an OR.
bool TKeptRecords::CollectByCondition(size_t fewerThan) {
  if (condition_.Own.CountsRows()) return false;
  std::vector<TKRVAlternatives> choices;
  try {
    if (CollectByComparisons(ListComparisons(), fewerThan)) return true;
    condition_.Own.ListAlternatives(choices);
  } catch (const EKRVException&) {
    return false;  // another condition may exclude the failing records
  }
  // One choice is enough, but each of its alternatives has to be collected: for a = 1 OR b = 2,
  // leaving out b would lose records that match only b. Clearing removes what a failed choice has
  // left.
  return std::ranges::any_of(choices, [&](const TKRVAlternatives& alternatives) {
    found_.clear();
    return std::ranges::all_of(
        alternatives, [&](const auto& way) { return CollectByComparisons(way, fewerThan); });
  });
}

// Empty where an operand fails: another condition may exclude the failing records.
std::span<const TKRVFieldComparison> TKeptRecords::ListComparisons() {
  // The result is a view of comparisons_, which the next call overwrites.
  comparisons_.clear();
  if (condition_.Own.CountsRows()) return comparisons_;
  try {
    condition_.ListComparisons(comparisons_);
  } catch (const EKRVException&) {
    comparisons_.clear();
  }
  return comparisons_;
}

std::optional<TKeptRecords::TNumbers> TKeptRecords::FindShortestRange() {
  std::optional<TNumbers> shortest;
  for (const TKRVFieldComparison& comparison : ListComparisons()) {
    if (comparison.Relation == TKRVKeyRelation::Equal || comparison.Value->IsNull()) continue;
    const TKeyKind kind = KindFor(comparison);
    if (!HasPositions(kind)) continue;
    // The numbers come in the order of the field's positions, not of the records, so this serves
    // only callers that accept any order.
    const TNumbers numbers = FindPoints({comparison.FieldNo, kind}, comparisons_);
    if (!shortest || numbers.size() < shortest->size()) shortest = numbers;
  }
  return shortest;
}

// No value means that all records have to be tested. Collected numbers are a view of found_, valid
// until the next search. The limit `fewerThan` applies to collected records only: a range or the
// group of the equalities is returned whatever its size.
std::optional<TKeptRecords::TNumbers> TKeptRecords::Find(size_t fewerThan, bool inAnyOrder) {
  // Collected records have to be sorted: that pays only if they are a small share of those tested
  // otherwise.
  constexpr size_t kCostOfCollected = 4;
  // This has to come first, because GetPoints and FindPoints search within equal_.
  equal_ = FindByEqualities();
  const size_t count = equal_ ? equal_->size() : Count();
  // With 100 records and a limit of 50 this is 25, so at most 24 are collected; with fewer than 8
  // records nothing is.
  const size_t worthwhile = std::min(fewerThan, count / kCostOfCollected);
  for (const auto collect :
       {&TKeptRecords::CollectByRestriction, &TKeptRecords::CollectByCondition}) {
    found_.clear();
    if (worthwhile <= 1 || !(this->*collect)(worthwhile)) continue;
    // Sorting restores record order and brings together the repeats of a record that matches
    // several alternatives, as std::unique removes only neighbours.
    if (!std::ranges::is_sorted(found_)) std::ranges::sort(found_);
    found_.erase(std::unique(found_.begin(), found_.end()), found_.end());
    return found_;
  }
  if (inAnyOrder && worthwhile > 1) {
    if (const auto range = FindShortestRange()) return range;
  }
  return equal_;
}

// Returns the records sorted by a field, or no value if the positions can't give that order
// completely.
std::optional<TKeptRecords::TNumbers> TKeptRecords::FindInOrder(size_t field, bool descending,
                                                                bool wantsNull) {
  constexpr double kMostExact = int64_t{1} << 53;  // beyond, unequal values may have one position
  const BaseType type = rows_.Fields[field].Column.Type;
  const TKeyKind kind = GetKeyKind(type);
  if (!HasPositions(kind) || type == BaseType::Extended) return {};
  equal_ = FindByEqualities();
  if (equal_ && equal_->empty()) return TNumbers();
  const auto& [positions, numbers] = GetPoints({field, kind}, descending);
  const auto isExact = [&](double position) { return std::abs(position) <= kMostExact; };
  // Positions are sorted, so the largest magnitude is at one of the two ends.
  if (!positions.empty() && !(isExact(positions.front()) && isExact(positions.back()))) return {};
  const auto refusesNull = [field](const TKRVFieldComparison& comparison) {
    return comparison.FieldNo == field && !comparison.Value->IsNull();
  };
  // GetPoints leaves out NULL fields, so a shorter list shows that there are some.
  const bool hasNull = numbers.size() < (equal_ ? equal_->size() : Count());
  // A comparison of this field with a value excludes its NULLs, so their absence does no harm
  // then. ListComparisons has to stay the first operand: it fills comparisons_, which FindPoints
  // reads next.
  if (std::ranges::none_of(ListComparisons(), refusesNull) && wantsNull && hasNull) return {};
  return FindPoints({field, kind}, comparisons_, descending);
}

}  // namespace krv
