/*
 * Copies the records of a cursor once and groups them by the values of chosen fields, so that
 * equality comparisons are answered by one key lookup instead of a scan. The constructor and Find
 * both build keys with AddToKey, going through fields_ in the same order; that is what makes
 * stored and looked-up keys comparable. They share the buffer key_ and must clear it before each
 * key. Some values enter the key only as a hash, so the records found are candidates whose values
 * may still differ.
 */
#include "kept_table.h"

#include <algorithm>
#include <array>
#include <bit>

#include "bits_array.h"
#include "match_keys.h"
#include "prefix_sort.h"

namespace krv {

namespace {

// Whether equal values have equal bytes.
bool HasKeys(BaseType type) {
  return IsWholePrefix(type) || type == BaseType::LargeInt || type == BaseType::Char ||
         type == BaseType::String;
}

const TKRVFieldComparison* FindEqual(std::span<const TKRVFieldComparison> comparisons,
                                     size_t field) {
  // A comparison that ignores case or has a null value is passed over, as the key can express
  // neither. Where a field has several usable comparisons, the first one counts.
  const auto found = std::ranges::find_if(comparisons, [&](const TKRVFieldComparison& c) {
    return c.FieldNo == field && c.Relation == TKRVKeyRelation::Equal && !c.IgnoreCase &&
           !c.Value->IsNull();
  });
  return found == comparisons.end() ? nullptr : &*found;
}

}  // namespace

std::vector<size_t> TKeptTable::ChooseFields(const TKRVLocalCursor& cursor,
                                             std::span<const TKRVFieldComparison> comparisons) {
  std::vector<size_t> fields;
  for (size_t i = 0; i < cursor.TableFieldDefs.GetCount(); ++i) {
    const BaseType type = cursor.TableFieldDefs[i].Type;
    const bool isUsable = HasKeys(type) || KindOfValues(type) != TValueKind::None;
    if (isUsable && FindEqual(comparisons, i)) fields.push_back(i);
  }
  return fields;
}

// A value stands for itself where equal values have equal bytes; otherwise its hash does.
void TKeptTable::AddToKey(const TKRVVariant& value) {
  const auto add = [this](std::span<const std::byte> bytes) {
    key_.insert(key_.end(), bytes.begin(), bytes.end());
  };
  if (HasKeys(value.DataType())) return add(value.Data());
  add(std::bit_cast<std::array<std::byte, sizeof(uint64_t)>>(GetMatchHash(value)));
}

TKeptTable::TKeptTable(TKRVLocalCursor& cursor, std::vector<size_t> fields, bool useFiles)
    : defs_(cursor.TableFieldDefs), fields_(std::move(fields)), arena_(useFiles), keys_(useFiles) {
  constexpr size_t kTogether = 64;
  const size_t size = cursor.RecordSize();
  std::vector<const std::byte*> found;
  std::vector<size_t> keyOf;
  TKRVVariant value;
  cursor.SetToBegin();
  // A batch that is not full ends the loop: 130 records come as 64, 64 and 2. Each batch gets its
  // own allocation, because found keeps pointers into the earlier ones.
  for (size_t count = kTogether; count == kTogether;) {
    std::byte* record = arena_.Allocate(kTogether * size);
    count = cursor.GetNextRecords(record, kTogether);
    for (size_t i = 0; i < count; ++i, record += size) {
      const auto isNull = [record](size_t field) { return IsBitSet(field, record); };
      if (std::ranges::any_of(fields_, isNull)) continue;  // it equals nothing
      key_.clear();
      for (const size_t field : fields_) {
        const TKRVFieldDef& def = defs_[field];
        value.SetReference({record + def.MemoryOffset, static_cast<size_t>(def.MemorySize)},
                           def.Type);
        AddToKey(value);
      }
      found.push_back(record);
      keyOf.push_back(keys_.Insert(key_).number);
    }
  }

  // Groups the records with a counting sort. For keyOf 0, 1, 0 the counts give starts_ 0, 2, 1 and
  // the sums 0, 2, 3, so key 0 owns places 0 to 1 and key 1 owns place 2. Within a key the records
  // stay in the order of the cursor.
  starts_.resize(keys_.Count() + 1);
  for (const size_t key : keyOf) ++starts_[key + 1];
  for (size_t i = 1; i < starts_.size(); ++i) starts_[i] += starts_[i - 1];
  records_.resize(found.size());
  // The places are advanced in a copy, since Find needs starts_ unchanged.
  std::vector<size_t> next = starts_;
  for (size_t i = 0; i < found.size(); ++i) records_[next[keyOf[i]]++] = found[i];
}

// False means that a chosen field has no usable comparison, and records is left alone. True with
// empty records means that nothing matches.
bool TKeptTable::Find(std::span<const TKRVFieldComparison> comparisons, TRecords& records) {
  key_.clear();
  for (const size_t field : fields_) {
    const TKRVFieldComparison* const equal = FindEqual(comparisons, field);
    if (!equal) return false;
    AddToKey(*equal->Value);
  }
  records = {};
  if (const auto key = keys_.Find(key_)) {
    records = TRecords(records_).subspan(starts_[*key], starts_[*key + 1] - starts_[*key]);
  }
  return true;
}

}  // namespace krv
