#include "scan_condition.h"

#include <algorithm>
#include <array>
#include <bit>
#include <iterator>

#include "bits_array.h"
#include "integer_field.h"

namespace krv {

namespace {

// The two bits of a value's hash in a Bloom filter, whose size is a power of two.
std::array<size_t, 2> BitsOf(uint64_t hash, size_t size) {
  return {hash & (size - 1), hash >> 32 & (size - 1)};
}

}  // namespace

TRestriction::TRestriction(TScanCondition& condition, double share)
    : condition_(condition), share_(share) {
  condition.restrictions_.push_back(this);
}

TRestriction::~TRestriction() { std::erase(condition_.restrictions_, this); }

// Compared as text, whole numbers equal only their own text, but are in another order.
bool TRestriction::CanCompare(const TKRVColumn& column, TKRVKeyRelation relation, BaseType value) {
  const TKeyKind kind = GetKeyKind(column.Type, value), own = GetKeyKind(column.Type);
  if (IsBaseBlobType(column.Type) || kind == TKeyKind::None) return false;
  if (kind == TKeyKind::Text && IsIntegerType(column.Type))
    return relation == TKRVKeyRelation::Equal;
  return kind == own || (own == TKeyKind::Date && kind == TKeyKind::Moment) ||
         (column.Type == BaseType::Currency && kind == TKeyKind::Amount);
}

// A text that isn't a number of the column's type becomes NULL: then only records with a NULL are
// looked at.
void TRestriction::AddComparison(const TKRVColumn& column, TKRVKeyRelation relation,
                                 const TKRVVariant& value, bool ignoreCase) {
  TKRVVariant& key = keys_.emplace_back(value);
  key.ReadLargeObjectAsText();
  if (column.Type == BaseType::Date && key.IsString()) key.ConvertToType(BaseType::DateTime);
  if (IsIntegerType(column.Type) && key.IsString()) {
    key.SetDataType(column.Type);
    if (key.Compare(value) != 0) key.SetNull();
  }
  alternatives_.back().push_back({column.FieldNo, relation, &key, ignoreCase});
}

void TRestriction::StartValues(const TKRVColumn& column, TKeyKind kind, size_t count) {
  constexpr size_t kBitsPerValue = 32, kFewestBits = 4096;
  column_ = column;
  kind_ = kind;
  filter_.assign(std::bit_ceil(std::max(kBitsPerValue * count, kFewestBits)), false);
}

void TRestriction::AddValue(const TKRVVariant& value) {
  const uint64_t hash = hashes_.emplace_back(GetKeyHash(value, kind_));
  for (const size_t bit : BitsOf(hash, filter_.size())) filter_[bit] = true;
}

bool TRestriction::Admits(const std::byte* record) {
  if (filter_.empty()) return true;
  if (IsBitSet(column_.FieldNo, record)) return false;
  const std::byte* const field = record + column_.Offset;
  uint64_t hash;
  if (kind_ == TKeyKind::Number && IsIntegerType(column_.Type)) {
    hash = GetNumberHash(LoadInteger(column_.Type, field));
  } else {
    column_.Read(field, value_);
    hash = GetKeyHash(value_, kind_);
  }
  return std::ranges::all_of(BitsOf(hash, filter_.size()),
                             [this](size_t bit) { return filter_[bit]; });
}

double TScanCondition::GetRestrictedShare() const {
  double share = 1;
  for (const TRestriction* restriction : restrictions_) share *= restriction->share_;
  return share;
}

const TRestriction* TScanCondition::FindFewestValues() const {
  const TRestriction* fewest = nullptr;
  for (const TRestriction* restriction : restrictions_) {
    if (restriction->filter_.empty()) continue;
    if (!fewest || restriction->hashes_.size() < fewest->hashes_.size()) fewest = restriction;
  }
  return fewest;
}

void TScanCondition::AssignRecordBuffer(const std::byte* record) {
  record_ = record;
  if (!Own.IsEmpty()) Own.AssignRecordBuffer(record);
}

bool TScanCondition::IsTrue() {
  ++tested_;
  if (RequiredField && IsBitSet(*RequiredField, record_)) return false;
  for (TRestriction* restriction : restrictions_) {
    if (!restriction->Admits(record_)) return false;
  }
  return Own.IsEmpty() || Own.IsTrue();
}

void TScanCondition::ListComparisons(std::vector<TKRVFieldComparison>& found) const {
  Own.ListComparisons(found);
  if (RequiredField) found.push_back({*RequiredField, TKRVKeyRelation::Greater, &null_, false});
  for (const TRestriction* restriction : restrictions_) {
    if (restriction->alternatives_.size() != 1) continue;
    std::ranges::copy(restriction->alternatives_[0], std::back_inserter(found));
  }
}

bool TScanCondition::IsAllListed() const {
  return Own.IsAllListed() &&
         std::ranges::all_of(restrictions_, [](const TRestriction* restriction) {
           return restriction->alternatives_.size() == 1;
         });
}

void TScanCondition::ListAlternatives(std::vector<TKRVAlternatives>& found) const {
  Own.ListAlternatives(found);
  for (const TRestriction* restriction : restrictions_) {
    if (restriction->alternatives_.size() > 1) found.push_back(restriction->alternatives_);
  }
}

}  // namespace krv
