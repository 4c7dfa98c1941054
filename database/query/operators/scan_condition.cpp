#include "scan_condition.h"

#include <bit>

#include "bits_array.h"
#include "match_keys.h"

namespace krv {

TRestriction::TRestriction(TScanCondition& condition, double share)
    : condition_(condition), share_(share) {
  condition.restrictions_.push_back(this);
}

TRestriction::~TRestriction() { std::erase(condition_.restrictions_, this); }

void TRestriction::AddComparison(size_t fieldNo, TKRVKeyRelation relation, const TKRVVariant& value,
                                 bool ignoreCase) {
  alternatives_.back().push_back({fieldNo, relation, &keys_.emplace_back(value), ignoreCase});
}

void TRestriction::StartValues(const TKRVColumn& column, size_t count) {
  constexpr size_t kBitsPerValue = 32;
  column_ = column;
  hashes_.assign(std::bit_ceil(kBitsPerValue * count + 1), false);
}

void TRestriction::AddValue(const TKRVVariant& value) {
  hashes_[GetMatchHash(value) & (hashes_.size() - 1)] = true;
}

bool TRestriction::Admits(const std::byte* record) {
  if (hashes_.empty()) return true;
  if (IsBitSet(column_.FieldNo, record)) return false;
  value_.SetReference({record + column_.Offset, column_.Size}, column_.Type);
  return hashes_[GetMatchHash(value_) & (hashes_.size() - 1)];
}

double TScanCondition::GetRestrictedShare() const {
  double share = 1;
  for (const TRestriction* restriction : restrictions_) share *= restriction->share_;
  return share;
}

void TScanCondition::AssignRecordBuffer(const std::byte* record) {
  record_ = record;
  if (!Own.IsEmpty()) Own.AssignRecordBuffer(record);
}

bool TScanCondition::IsTrue() {
  if (RequiredField && IsBitSet(*RequiredField, record_)) return false;
  for (TRestriction* restriction : restrictions_) {
    if (!restriction->Admits(record_)) return false;
  }
  return Own.IsEmpty() || Own.IsTrue();
}

void TScanCondition::ListComparisons(std::vector<TKRVFieldComparison>& found) const {
  Own.ListComparisons(found);
  if (RequiredField) found.push_back({*RequiredField, TKRVKeyRelation::Greater, &null_, false});
}

void TScanCondition::ListAlternatives(std::vector<TKRVAlternatives>& found) const {
  Own.ListAlternatives(found);
  for (const TRestriction* restriction : restrictions_) {
    if (!restriction->alternatives_.empty()) found.push_back(restriction->alternatives_);
  }
}

}  // namespace krv
