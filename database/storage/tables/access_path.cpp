// An index serves comparisons with its first columns: any number that ask for equality, and after
// them one column with a lower bound, an upper bound or both. For the comparison of a field with a
// value to become a key, the order of the index must be the order in which the two are compared,
// and the value must have an exact counterpart among the field's.

#include "access_path.h"

#include <algorithm>

#include "collation.h"
#include "record_fields.h"
#include "table_data.h"

namespace krv {
namespace {

enum class Family { None, Text, Number, Time, Logical };

Family FamilyOf(BaseType type) {
  if (IsBaseStringType(type)) return Family::Text;
  if (IsBaseNumericType(type)) return Family::Number;
  if (IsBaseDateTimeType(type)) return Family::Time;
  return type == BaseType::Logical ? Family::Logical : Family::None;
}

bool FitsColumn(const TKRVFieldDef& field, const TKRVIndexColumn& column,
                const TKRVFieldComparison& comparison) {
  const TKRVVariant& value = *comparison.Value;
  const Family family = FamilyOf(field.Type);
  if (family == Family::None) return false;
  if (value.IsNull()) return true;
  if (column.HasOlderOrder && comparison.Relation != TKRVKeyRelation::Equal) return false;
  if (value.DataType() == field.Type && family != Family::Text) return true;
  const BaseType common = GetCommonBaseDataType(field.Type, value.DataType(), true);
  // Many fractions may stand for one amount, and many moments have one time of day.
  const bool isOneOfMany =
      (common == BaseType::Currency || common == BaseType::Time) && field.Type != common;
  if (FamilyOf(common) != family || isOneOfMany) return false;
  // Texts that differ only in case lie together only in an index that ignores case.
  if (family == Family::Text && comparison.IgnoreCase && !column.CaseInsensitive) return false;
  TKRVVariant converted = value;
  converted.SetDataType(field.Type);
  // The order that ignores case knows the case of only a few letters.
  if (comparison.IgnoreCase && converted.IsWideString() &&
      !IsTogetherInOrder(converted.GetAsWideString())) {
    return false;
  }
  return !converted.IsNull() && converted.Data().size() <= static_cast<size_t>(field.MemorySize) &&
         converted.Compare(value) == 0;
}

// The comparison may have been decided by accents or case, which the index ignores.
TKRVKeyRelation Widen(TKRVKeyRelation relation) {
  if (relation == TKRVKeyRelation::Less) return TKRVKeyRelation::LessOrEqual;
  if (relation == TKRVKeyRelation::Greater) return TKRVKeyRelation::GreaterOrEqual;
  return relation;
}

TKRVKeyRelation Reverse(TKRVKeyRelation relation) {
  using enum TKRVKeyRelation;
  switch (relation) {
    case Less:
      return Greater;
    case Greater:
      return Less;
    case LessOrEqual:
      return GreaterOrEqual;
    case GreaterOrEqual:
      return LessOrEqual;
    default:
      return relation;
  }
}

bool IsLowerBound(TKRVKeyRelation relation) {
  return relation == TKRVKeyRelation::Greater || relation == TKRVKeyRelation::GreaterOrEqual;
}

// Whether `bound` is tighter than `other`. Both are lower bounds, or both are upper ones.
bool IsTighter(const TKRVFieldComparison& bound, const TKRVFieldComparison& other) {
  const int order = bound.Value->Compare(*other.Value);
  if (order != 0) return (order > 0) == IsLowerBound(bound.Relation);
  return Widen(bound.Relation) != bound.Relation;
}

}  // namespace

AccessPath FindIndexRange(TKRVTableData& table, TKRVSessionID session, const TKRVIndexDef& def,
                          std::span<const TKRVFieldComparison> comparisons) {
  const TKRVFieldDefs& fields = table.Fields.Defs;
  TKRVBTreeRecordIndex& index = table.Indexes->GetIndex(def.ObjectID);
  const size_t size = index.Keys().RecordSize();
  AccessPath path;
  // To save time, as most indexes have nothing to do with a look-up.
  if (std::ranges::find(comparisons, index.Keys().FieldOf(0), &TKRVFieldComparison::FieldNo) ==
      comparisons.end())
    return path;
  const auto keyOf = [&](int i) {
    if (!path.Keys[i]) path.Keys[i] = AllocBytes(size);
    return path.Keys[i].get();
  };

  for (size_t columns = 0; columns < def.Columns.size(); ++columns) {
    const TKRVIndexColumn& column = def.Columns[columns];
    const size_t fieldNo = index.Keys().FieldOf(columns);
    const TKRVFieldDef& field = fields[fieldNo];
    const auto serves = [&](const TKRVFieldComparison& comparison) {
      return comparison.FieldNo == fieldNo && FitsColumn(field, column, comparison);
    };

    const TKRVFieldComparison *equal = nullptr, *low = nullptr, *high = nullptr;
    // Whether the bounds are equivalent to the comparison: not if the index or the comparison
    // ignores case.
    const auto isExact = [&](const TKRVFieldComparison& comparison) {
      return !IsBaseStringType(field.Type) || !(column.CaseInsensitive || comparison.IgnoreCase);
    };
    size_t exactBounds = 0;
    for (const TKRVFieldComparison& comparison : comparisons) {
      if (!serves(comparison)) continue;
      if (comparison.Relation == TKRVKeyRelation::Equal) {
        equal = &comparison;
        continue;
      }
      const auto*& bound = IsLowerBound(comparison.Relation) != column.Descending ? low : high;
      if (!bound || IsTighter(comparison, *bound)) bound = &comparison;
      exactBounds += isExact(comparison);
    }
    path.Fulfilled += equal ? isExact(*equal) : exactBounds;
    if (equal) {
      StoreField(keyOf(0), fieldNo, field, *equal->Value);
      path.Low = path.High = {TKRVKeyRelation::Equal, keyOf(0), columns + 1};
      if (columns + 1 < def.Columns.size() && index.HasTraces(session, path.Low)) break;
      continue;
    }
    const auto bound = [&](const TKRVFieldComparison* comparison, int key) -> TKRVIndexBound {
      StoreField(keyOf(key), fieldNo, field, *comparison->Value);
      TKRVKeyRelation relation = comparison->Relation;
      if (column.CaseInsensitive) relation = Widen(relation);
      return {column.Descending ? Reverse(relation) : relation, keyOf(key), columns + 1};
    };
    if (high) {
      if (columns > 0) std::copy_n(keyOf(0), size, keyOf(1));
      path.High = bound(high, 1);
    }
    if (low) path.Low = bound(low, 0);
    break;
  }
  if (path.Low.Record || path.High.Record) path.Index = &index;
  return path;
}

int64_t EstimateRecords(TKRVSessionID session, const TKRVTableData& table, const AccessPath& path) {
  const int64_t count = table.Records->RecordCount;
  if (!path.Index) return count;
  if (path.IsSingle()) return std::min<int64_t>(count, 1);
  return path.Index->EstimateKeyCount(session, path.Low, path.High, count);
}

}  // namespace krv
