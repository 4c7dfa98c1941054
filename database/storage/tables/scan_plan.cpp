#include "scan_plan.h"

#include <algorithm>
#include <utility>

#include "table_data.h"

namespace krv {
namespace {

using Comparisons = std::vector<TKRVFieldComparison>;

// A path that costs no more is taken at once: searching for a better one would take longer.
constexpr int64_t kSmallCost = 64;

// Calls `take` with the range that the comparisons have in each index which serves them, until it returns
// false.
void ForEachRange(TKRVTableData& table, TKRVSessionID session, const Comparisons& comparisons,
                  auto take) {
  for (const TKRVIndexDef& def : table.Indexes->Defs) {
    if (!def.IsFor(session)) continue;
    AccessPath range = FindIndexRange(table, session, def, comparisons);
    if (range.Index && !take(std::move(range))) return;
  }
}

class Planner {
 public:
  Planner(TKRVTableData& table, const ScanRequest& request) : table_(table), request_(request) {}
  ScanPlan Make();
  AccessPath FindLikelyRange(int32_t usual) const;

 private:
  int64_t CostOfRecord(const AccessPath& path) const;
  int64_t CostOf(const AccessPath& path) const {
    return EstimateRecords(request_.Session, table_, path) * CostOfRecord(path);
  }
  Comparisons ListComparisons() const;
  void NarrowOrder(const Comparisons& comparisons);
  AccessPath FindRange(const Comparisons& comparisons, int64_t& cost) const;
  std::vector<AccessPath> FindRanges(TKRVAlternatives& alternatives,
                                     const Comparisons& comparisons);
  void ListAlternatives(const Comparisons& comparisons);
  void PreferOrderForFew(int64_t costInOrder);
  bool Covers(const TKRVIndexDef& def) const;
  bool TakeExactKeys(const Comparisons& comparisons);
  bool SortKeys();
  void ChooseKeys(const Comparisons& comparisons);

  TKRVTableData& table_;
  const ScanRequest& request_;
  ScanPlan plan_;
  int64_t cost_ = 0;  // of the plan
};

ScanPlan Planner::Make() {
  plan_.InOrder.Index = request_.Order;
  if (request_.Order) {
    plan_.InOrder.Low = request_.Order->CutBehindTraces(request_.Session, request_.Low);
    plan_.InOrder.High = request_.Order->CutBehindTraces(request_.Session, request_.High);
  }
  if (request_.NeedsOrder) {
    plan_.Expected = table_.Records->RecordCount;
    return std::move(plan_);
  }

  const Comparisons comparisons = ListComparisons();
  if (TakeExactKeys(comparisons)) return std::move(plan_);
  cost_ = CostOf(plan_.InOrder);
  if (request_.Order && !comparisons.empty()) NarrowOrder(comparisons);
  const int64_t costInOrder = cost_;
  if (AccessPath range = FindRange(comparisons, cost_); range.Index)
    plan_.Ranges.push_back(std::move(range));
  if (cost_ > kSmallCost) ListAlternatives(comparisons);
  plan_.Expected = cost_ / CostOfRecord(plan_.Ranges.empty() ? plan_.InOrder : plan_.Ranges[0]);

  if (request_.Order) {
    PreferOrderForFew(costInOrder);
  } else if (request_.Needed) {
    ChooseKeys(comparisons);
  }
  return std::move(plan_);
}

Comparisons Planner::ListComparisons() const {
  Comparisons comparisons;
  comparisons.reserve(8);
  for (const TKRVBaseExpression* condition : request_.Conditions())
    condition->ListComparisons(comparisons);
  return comparisons;
}

// A record costs most when it is fetched out of turn. A path that isn't in the cursor's order has
// to be walked to its end, and its records put in order.
int64_t Planner::CostOfRecord(const AccessPath& path) const {
  return !path.Index ? 1 : path.Index == request_.Order ? 3 : request_.Order ? 6 : 4;
}

// The conditions may ask for a shorter range of the cursor's index than the cursor does.
void Planner::NarrowOrder(const Comparisons& comparisons) {
  const TKRVIndexDef& def = *table_.Indexes->Defs.FindByObjectID(request_.Order->ID);
  AccessPath path = FindIndexRange(table_, request_.Session, def, comparisons);
  const int64_t cost = path.Index ? CostOf(path) : cost_;
  if (cost >= cost_) return;
  plan_.InOrder = std::move(path);
  cost_ = cost;
}

// The cheapest range, if it costs less than `cost`, which then becomes its cost. Otherwise a path without an index.
AccessPath Planner::FindRange(const Comparisons& comparisons, int64_t& cost) const {
  AccessPath cheapest;
  if (comparisons.empty()) return cheapest;
  ForEachRange(table_, request_.Session, comparisons, [&](AccessPath range) {
    const int64_t itsCost = CostOf(range);
    if (itsCost >= cost) return true;
    cost = itsCost;
    cheapest = std::move(range);
    return cost > kSmallCost;
  });
  return cheapest;
}

// To save time, nothing is estimated where only one index serves.
AccessPath Planner::FindLikelyRange(int32_t usual) const {
  const Comparisons comparisons = ListComparisons();
  AccessPath only;
  if (comparisons.empty()) return only;
  if (const TKRVIndexDef* const def = table_.Indexes->Defs.FindByObjectID(usual);
      def && def->IsFor(request_.Session))
    if (AccessPath path = FindIndexRange(table_, request_.Session, *def, comparisons); path.Index)
      return path;
  bool isOnly = true;
  ForEachRange(table_, request_.Session, comparisons, [&](AccessPath range) {
    isOnly = !only.Index;
    only = std::move(range);
    return isOnly;
  });
  int64_t any = INT64_MAX;
  return isOnly ? std::move(only) : FindRange(comparisons, any);
}

// Searches ranges for ORs and lists of values. Listing these may run a subquery.
void Planner::ListAlternatives(const Comparisons& comparisons) {
  std::vector<TKRVAlternatives> choices;
  for (const TKRVBaseExpression* condition : request_.Conditions())
    condition->ListAlternatives(choices);
  for (TKRVAlternatives& alternatives : choices) {
    std::vector<AccessPath> ranges = FindRanges(alternatives, comparisons);
    if (!ranges.empty()) plan_.Ranges = std::move(ranges);
  }
}

// One range for each alternative, combined with the comparisons. None when these cost more than the plan; otherwise
// the plan gets their cost.
std::vector<AccessPath> Planner::FindRanges(TKRVAlternatives& alternatives,
                                            const Comparisons& comparisons) {
  constexpr int64_t kCostOfRange = 2;
  // To save time, only a sample of a long list of keys is estimated: the others take the index of the one before.
  constexpr size_t kSampleStep = 16;
  std::vector<AccessPath> ranges;
  ranges.reserve(alternatives.size());
  int64_t rest = cost_, itsCost = 0;
  for (Comparisons& alternative : alternatives) {
    alternative.insert(alternative.end(), comparisons.begin(), comparisons.end());
    rest -= kCostOfRange;
    AccessPath range;
    if (ranges.size() > kSampleStep && ranges.size() % kSampleStep != 0) {
      const AccessPath& before = ranges.back();
      const TKRVIndexDef& def = *table_.Indexes->Defs.FindByObjectID(before.Index->ID);
      range = FindIndexRange(table_, request_.Session, def, alternative);
      if (range.Low.Relation != TKRVKeyRelation::Equal || range.Low.Columns != before.Low.Columns)
        range = {};
    }
    if (!range.Index) {
      itsCost = rest;
      range = FindRange(alternative, itsCost);
    }
    rest -= itsCost;
    if (!range.Index || rest <= 0) return {};
    ranges.push_back(std::move(range));
  }
  cost_ -= rest;
  return ranges;
}

// In the cursor's order, a walk ends when the wanted records have come.
void Planner::PreferOrderForFew(int64_t costInOrder) {
  const int64_t wanted = request_.Wanted, expected = *plan_.Expected;
  if (plan_.Ranges.empty() || wanted == 0 || wanted >= expected ||
      costInOrder / expected * wanted >= cost_)
    return;
  plan_.Ranges.clear();
  plan_.IsForFew = true;
}

// An index that ignores case may hold a text as it was written before a change of its case.
bool Planner::Covers(const TKRVIndexDef& def) const {
  if (!def.IsFor(request_.Session) ||
      std::ranges::any_of(def.Columns, &TKRVIndexColumn::CaseInsensitive))
    return false;
  return std::ranges::all_of(request_.Needed->Fields, [&](size_t field) {
    return std::ranges::any_of(def.Columns, [&](const TKRVIndexColumn& column) {
      return EqualIgnoringCase(column.Name, table_.Fields.Defs[field].Name);
    });
  });
}

// Where the conditions ask for just a range of an index that has all needed fields, no way is shorter.
// To save time, nothing is then estimated: IN with a subquery looks up one value after the other.
bool Planner::TakeExactKeys(const Comparisons& comparisons) {
  if (request_.Order || !request_.Needed || comparisons.empty() ||
      !std::ranges::all_of(request_.Conditions(), &TKRVBaseExpression::IsAllListed))
    return false;
  for (const TKRVIndexDef& def : table_.Indexes->Defs) {
    if (!Covers(def)) continue;
    AccessPath range = FindIndexRange(table_, request_.Session, def, comparisons);
    if (!range.Index || range.Fulfilled < comparisons.size()) continue;
    // Of long texts, keys have only the beginning: many of them may cost more than the whole table.
    if (range.Low.Relation != TKRVKeyRelation::Equal && range.Index->Keys().MayBeCut()) continue;
    plan_.Ranges.push_back(std::move(range));
    return plan_.ReadsKeys = true;
  }
  return false;
}

// Sorts ranges that are keys of one index, and removes duplicates. False when there are several ranges of another
// kind, which may overlap.
bool Planner::SortKeys() {
  std::vector<AccessPath>& ranges = plan_.Ranges;
  if (ranges.size() == 1) return true;
  const TKRVBTreeRecordIndex* const index = ranges[0].Index;
  const size_t columns = ranges[0].Low.Columns;
  const bool areKeys = std::ranges::all_of(ranges, [&](const AccessPath& range) {
    return range.Index == index && range.Low.Relation == TKRVKeyRelation::Equal &&
           range.High.Relation == TKRVKeyRelation::Equal && range.Low.Columns == columns;
  });
  if (!areKeys) return false;
  const auto compare = [&](const AccessPath& a, const AccessPath& b) {
    return index->CompareKeys(a.Low.Record, b.Low.Record, columns);
  };
  const auto isBefore = [&](const auto& a, const auto& b) { return compare(a, b) < 0; };
  if (!std::ranges::is_sorted(ranges, isBefore)) std::ranges::sort(ranges, isBefore);
  const auto isSame = [&](const auto& a, const auto& b) { return compare(a, b) == 0; };
  ranges.erase(std::unique(ranges.begin(), ranges.end(), isSame), ranges.end());
  return true;
}

// Where the ranges aren't those of an index that has all fields, another one may still be read
// quicker than the records, even from end to end.
void Planner::ChooseKeys(const Comparisons& comparisons) {
  constexpr int64_t kKeysPerRecord = 3;  // are read in the time of one record of the storage
  const TKRVIndexDefs& indexes = table_.Indexes->Defs;
  if (!plan_.Ranges.empty() && Covers(*indexes.FindByObjectID(plan_.Ranges[0].Index->ID)) &&
      SortKeys()) {
    plan_.ReadsKeys = true;
    return;
  }
  for (const TKRVIndexDef& def : indexes) {
    if (!Covers(def)) continue;
    AccessPath range = FindIndexRange(table_, request_.Session, def, comparisons);
    const int64_t count = EstimateRecords(request_.Session, table_, range);
    if (count / kKeysPerRecord >= cost_) continue;
    range.Index = &table_.Indexes->GetIndex(def.ObjectID);
    const int64_t cut = count * range.Index->EstimateCutKeys(request_.Session) / 100;
    const int64_t cost = (count - cut) / kKeysPerRecord + cut * CostOfRecord(range);
    if (cost >= cost_) continue;
    cost_ = cost;
    plan_.Ranges.clear();
    plan_.Ranges.push_back(std::move(range));
    plan_.ReadsKeys = true;
  }
}

}  // namespace

ScanPlan PlanScan(TKRVTableData& table, const ScanRequest& request) {
  return Planner(table, request).Make();
}

AccessPath FindLikelyRange(TKRVTableData& table, const ScanRequest& request, int32_t usual) {
  return Planner(table, request).FindLikelyRange(usual);
}

AccessPath FindExactRange(TKRVTableData& table, TKRVSessionID session,
                          TKRVBaseExpression& condition) {
  Comparisons comparisons;
  condition.ListComparisons(comparisons);
  if (!condition.IsAllListed()) return {};
  AccessPath exact;
  ForEachRange(table, session, comparisons, [&](AccessPath range) {
    if (range.Fulfilled != comparisons.size()) return true;
    exact = std::move(range);
    return false;
  });
  return exact;
}

}  // namespace krv
