// Each hash index is built when it is first wanted. Hashes only narrow the search: the scan still
// evaluates its condition on what is found.

#include "kept_records.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "bits_array.h"
#include "integer_field.h"
#include "krv_exception.h"
#include "match_keys.h"

namespace krv {

namespace {

TKeyTable::TKey KeyOf(const uint64_t& hash) { return std::as_bytes(std::span(&hash, 1)); }

bool IsRepeatable(const TKRVExprNode& node) {
  return node.IsRepeatable() &&
         std::ranges::all_of(node.Children, [](const auto& child) { return IsRepeatable(*child); });
}

bool AreHashedAlike(BaseType a, BaseType b) {
  return a == b || (KindOfValues(a) != TValueKind::None && KindOfValues(a) == KindOfValues(b));
}

// The hash that every value of `type` has which equals `value`; nothing when there is no such hash.
std::optional<uint64_t> GetHashAs(BaseType type, const TKRVVariant& value) {
  if (AreHashedAlike(type, value.DataType())) return GetMatchHash(value);
  // Several texts may spell one date, and several fractions share a text.
  const bool isAmbiguous =
      IsBaseStringType(type) ? !value.IsNumeric() : IsBaseNumericType(type) && !IsIntegerType(type);
  if (isAmbiguous) return {};
  TKRVVariant converted = value;
  converted.SetDataType(type);
  if (converted.IsNull() || converted.Compare(value) != 0) return {};
  return GetMatchHash(converted);
}

}  // namespace

std::vector<TEquality> ListEqualities(const TKRVExpression& condition) {
  std::vector<TEquality> equalities;
  if (condition.CountsRows()) return equalities;
  const auto add = [&](TKRVExprNode& own, TKRVExprNode& value) {
    // A subquery may stand for ANY or ALL of its rows.
    if (!value.IsFixed() || value.IsSubquery()) return;
    if (own.IsFixed() || own.GetOuterDepth() > 0 || !IsRepeatable(own)) return;
    try {
      const BaseType type = AdvancedTypeToBaseType(own.GetDataType());
      if (KindOfValues(type) == TValueKind::None && type != BaseType::Logical) return;
      equalities.push_back({&own, &value, type});
    } catch (const EKRVException&) {
      // An operand without a type can't be hashed. Evaluating it tells whether it is an error.
    }
  };
  for (TKRVExprNode* node : condition.GetConditions()) {
    if (node->Operator != TKRVExprOperator::Equal) continue;
    add(*node->Children[0], *node->Children[1]);
    add(*node->Children[1], *node->Children[0]);
  }
  return equalities;
}

TKeptRecords::THashIndex::THashIndex(std::span<const std::byte* const> records, bool useFiles,
                                     const std::function<THash(const std::byte*)>& hashOf)
    : hashes_(useFiles) {
  std::vector<std::pair<size_t, size_t>> keyOf;  // a record's number, and that of its hash
  for (size_t i = 0; i < records.size(); ++i) {
    if (const THash hash = hashOf(records[i]))
      keyOf.emplace_back(i, hashes_.Insert(KeyOf(*hash)).number);
  }
  starts_.resize(hashes_.Count() + 1);
  for (const auto& [number, key] : keyOf) ++starts_[key + 1];
  std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
  numbers_.resize(keyOf.size());
  std::vector<size_t> next = starts_;
  for (const auto& [number, key] : keyOf) numbers_[next[key]++] = number;
}

TKeptRecords::TNumbers TKeptRecords::THashIndex::Find(uint64_t hash) const {
  const auto key = hashes_.Find(KeyOf(hash));
  if (!key) return {};
  return TNumbers(numbers_).subspan(starts_[*key], starts_[*key + 1] - starts_[*key]);
}

TKeptRecords::TKeptRecords(TScanCondition& condition, size_t recordSize, bool useFiles)
    : condition_(condition),
      recordSize_(recordSize),
      useFiles_(useFiles),
      arena_(useFiles),
      equalities_(ListEqualities(condition.Own)) {}

void TKeptRecords::Add(const std::byte* record) {
  std::byte* const copy = arena_.Allocate(recordSize_);
  std::memcpy(copy, record, recordSize_);
  records_.push_back(copy);
}

double TKeptRecords::GetRecordsPerKey() const {
  const size_t keys = byEqualities_ ? byEqualities_->KeyCount() : 1;
  return static_cast<double>(Count()) / static_cast<double>(std::max<size_t>(keys, 1));
}

TKeptRecords::THash TKeptRecords::HashOwnValues(const std::byte* record) {
  condition_.AssignRecordBuffer(record);
  uint64_t hash = 0;
  for (const TEquality& equality : equalities_) {
    const TKRVVariant& value = equality.Own->GetValue();
    if (value.IsNull()) return {};
    if (!AreHashedAlike(equality.Type, value.DataType())) {
      throw EKRVException(30283, "Cannot determine expression type");
    }
    hash = CombineMatchHashes(hash, GetMatchHash(value));
  }
  return hash;
}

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
      const auto itsHash = GetHashAs(equality.Type, value);
      if (!itsHash) return {};
      hash = CombineMatchHashes(hash, *itsHash);
    }
    return byEqualities_->Find(hash);
  } catch (const EKRVException&) {
    // Another condition may guard the operand that failed: only the conditions in order tell.
    if (!byEqualities_) equalities_.clear();
    return {};
  }
}

std::optional<TKeptRecords::TNumbers> TKeptRecords::FindByRestriction(size_t fewerThan) {
  const TRestriction* const restriction = condition_.FindFewestValues();
  if (!restriction || restriction->Hashes().size() >= fewerThan) return {};
  const TKRVColumn& column = restriction->Column();
  const auto hashOf = [&column](const std::byte* record) -> THash {
    if (IsBitSet(column.FieldNo, record)) return {};
    TKRVVariant value;
    value.SetReference({record + column.Offset, column.Size}, column.Type);
    return GetMatchHash(value);
  };
  const THashIndex& index =
      byField_.try_emplace(column.FieldNo, records_, useFiles_, hashOf).first->second;
  found_.clear();
  for (const uint64_t hash : restriction->Hashes()) {
    const TNumbers numbers = index.Find(hash);
    if (found_.size() + numbers.size() >= fewerThan) return {};
    found_.insert(found_.end(), numbers.begin(), numbers.end());
  }
  if (restriction->Hashes().size() == 1) return found_;
  std::ranges::sort(found_);
  found_.erase(std::ranges::unique(found_).begin(), found_.end());
  return found_;
}

std::optional<TKeptRecords::TNumbers> TKeptRecords::Find() {
  const std::optional<TNumbers> equal = FindByEqualities();
  const std::optional<TNumbers> restricted = FindByRestriction(equal ? equal->size() : Count());
  return restricted ? restricted : equal;
}

}  // namespace krv
