// Turns the rows that one side of a join has read into restrictions on the tables of the other
// side.

#include <algorithm>

#include "bits_array.h"
#include "integer_field.h"
#include "join_links.h"
#include "native_errors.h"
#include "scan_operator.h"

namespace krv {

// "Target Relation value", where the value comes from a row of the other side: from the operand of
// a link, or else from a column of the join.
struct TJoinLinks::TBound {
  TTableColumn Target;
  TKRVKeyRelation Relation;
  BaseType Type;  // of the value
  TKeyKind Kind;
  bool IgnoresCase = false;
  TKRVExprNode* Operand = nullptr;
  const TKRVColumn* Column = nullptr;

  const TKRVColumn& TargetColumn() const { return Target.Table->Fields[Target.FieldNo].Column; }

  // Reads the value from the row that `source` shows. Valid until the next call.
  const TKRVVariant& GetValue(const TJoinSide& source, TKRVVariant& room) const {
    if (Operand) return Operand->GetValue();
    const std::byte* const record = source.Records[Column->Record - source.Input->Row().data()];
    if (!record || IsBitSet(Column->FieldNo, record)) {
      room.SetNull();
    } else {
      room.SetReference({record + Column->Offset, Column->Size}, Column->Type);
    }
    return room;
  }
};

std::vector<TJoinLinks::TBound> TJoinLinks::ListBounds(size_t target, const TWay& way) const {
  const TJoinSide &to = *sides_[target], &from = *sides_[1 - target];
  std::vector<TBound> bounds;
  for (size_t i = 0; i < to.KeyColumns.size(); ++i) {
    const BaseType type = from.KeyColumns[i].Type;
    bounds.push_back({.Target = to.Input->FindOrigin(to.KeyColumns[i]),
                      .Relation = TKRVKeyRelation::Equal,
                      .Type = type,
                      .Kind = GetKeyKind(to.KeyColumns[i].Type, type),
                      .Column = &from.KeyColumns[i]});
  }
  for (const TLink& link : way) {
    if (link.Comparison == TKRVExprOperator::In) continue;
    const TKRVExprNodeField* const field = link.Operands[target]->AsField();
    // A scan can't read a record's memo before the record has passed.
    if (!field || IsBaseBlobType(field->GetColumn()->Type)) continue;
    bounds.push_back({to.Input->FindOrigin(to.InInput(*field->GetColumn())),
                      link.RelationFrom(target), link.Types[1 - target], link.Kind,
                      link.IgnoresCase, link.Operands[1 - target]});
  }
  return bounds;
}

// Many whole numbers that lie close together are read quicker as one range of an index than looked
// up one by one. False when the keys or ranges that the rows ask for are not of that sort.
bool TJoinLinks::AddEnclosingRange(TRestriction& restriction, const TJoinSide& source,
                                   const std::vector<TBound>& bounds) {
  using enum TKRVKeyRelation;
  constexpr size_t kFewestRows = 32;
  constexpr double kMostKeysPerRow = 3;
  const TTableColumn& target = bounds[0].Target;
  const TRowStore& rows = source.Store;
  if (rows.Count() < kFewestRows || !target.Table->HasIndexLedBy(target.FieldNo) ||
      !IsIntegerType(bounds[0].TargetColumn().Type)) {
    return false;
  }
  TKRVVariant room;
  int64_t lowest = INT64_MAX, highest = INT64_MIN;
  for (size_t row = 0; row < rows.Count(); ++row) {
    source.Show(rows[row]);
    for (const TBound& bound : bounds) {
      if (bound.Target.FieldNo != target.FieldNo) return false;
      const TKRVVariant& value = bound.GetValue(source, room);
      if (value.IsNull()) continue;
      if (!IsIntegerType(value.DataType())) return false;
      const bool isLow = bound.Relation != Less && bound.Relation != LessOrEqual;
      const bool isHigh = bound.Relation != Greater && bound.Relation != GreaterOrEqual;
      const int64_t number = LoadInteger(value.DataType(), value.Data().data());
      if (isLow) lowest = std::min(lowest, number);
      if (isHigh) highest = std::max(highest, number);
    }
  }
  const double width = static_cast<double>(highest) - static_cast<double>(lowest);
  if (width < 0 || width > kMostKeysPerRow * static_cast<double>(rows.Count())) return false;
  restriction.StartAlternative();
  for (const auto& [relation, number] :
       {std::pair(GreaterOrEqual, lowest), {LessOrEqual, highest}}) {
    room.Put(BaseType::LargeInt, number);
    restriction.AddComparison(bounds[0].TargetColumn(), relation, room, false);
  }
  return true;
}

// `ways` has the bounds on one table, which holds so many `records`.
void TJoinLinks::Fill(TRestriction& restriction, const TJoinSide& source,
                      const std::vector<std::vector<TBound>>& ways, double records) const {
  // Looking up a key takes as long as scanning this many records.
  constexpr double kCostOfKey = 12;
  const TRowStore& rows = source.Store;
  const bool usesIndex = std::ranges::all_of(ways, [](const std::vector<TBound>& way) {
    return std::ranges::any_of(way, [](const TBound& bound) {
      return bound.Target.Table->HasIndexWith(bound.Target.FieldNo) &&
             TRestriction::CanCompare(bound.TargetColumn(), bound.Relation, bound.Type);
    });
  });
  const TBound& first = ways[0][0];
  const bool usesValues = ways.size() == 1 && first.Relation == TKRVKeyRelation::Equal;
  // Sorted by the join's columns, rows that would ask for the same keys follow each other.
  const auto isRepeated = [&](size_t row) {
    return IsEmpty() && row > 0 &&
           CompareRows(rows[row], source.Keys, rows[row - 1], source.Keys) == 0;
  };
  size_t keys = 0;
  for (size_t row = 0; row < rows.Count(); ++row) keys += isRepeated(row) ? 0 : ways.size();
  const bool listsKeys = usesIndex && static_cast<double>(keys) * kCostOfKey < records;
  // Rows that repeat their keys would make a few scattered ones look close together.
  if (listsKeys && ways.size() == 1 && keys == rows.Count() &&
      AddEnclosingRange(restriction, source, ways[0]))
    return;
  if (!listsKeys && !usesValues) return;
  if (usesValues) {
    restriction.StartValues(first.TargetColumn(), first.Kind, rows.Count());
  }

  TKRVVariant room;
  const auto hasValue = [&](const TBound& bound) {
    const TKRVVariant& value = bound.GetValue(source, room);
    if (value.IsNull()) return false;
    const BaseType type = value.DataType();
    if (type == bound.Type || GetKeyKind(type) == GetKeyKind(bound.Type)) return true;
    throw EKRVException(errors::ExpressionTypeUnknown, "Cannot determine expression type");
  };
  for (size_t row = 0; row < rows.Count(); ++row) {
    if (isRepeated(row)) continue;
    source.Show(rows[row]);
    for (const std::vector<TBound>& way : ways) {
      if (!std::ranges::all_of(way, hasValue)) continue;
      if (usesValues) restriction.AddValue(first.GetValue(source, room));
      if (!listsKeys) continue;
      restriction.StartAlternative();
      for (const TBound& bound : way) {
        if (!TRestriction::CanCompare(bound.TargetColumn(), bound.Relation, bound.Type)) continue;
        restriction.AddComparison(bound.TargetColumn(), bound.Relation,
                                  bound.GetValue(source, room), bound.IgnoresCase);
      }
    }
  }
}

std::list<TRestriction> TJoinLinks::Restrict(const TJoinSide& target, double share) const {
  const size_t targetNo = &target == sides_[1];
  const TJoinSide& source = *sides_[1 - targetNo];
  std::vector<std::vector<TBound>> ways;
  for (const TWay& way : ways_) ways.push_back(ListBounds(targetNo, way));
  if (ways.empty()) ways.push_back(ListBounds(targetNo, {}));

  std::list<TRestriction> restrictions;
  std::vector<const TKRVAOScan*> done = {nullptr};
  for (const TBound& candidate : ways[0]) {
    TKRVAOScan* const table = candidate.Target.Table;
    if (std::ranges::find(done, table) != done.end()) continue;
    done.push_back(table);
    std::vector<std::vector<TBound>> onTable = ways;
    for (std::vector<TBound>& way : onTable) {
      std::erase_if(way, [table](const TBound& bound) { return bound.Target.Table != table; });
    }
    const double records = table->Estimate().Unfiltered;
    const auto rows = static_cast<double>(source.Store.Count());
    if (rows >= records || std::ranges::any_of(onTable, &std::vector<TBound>::empty)) continue;
    try {
      Fill(restrictions.emplace_back(table->ScanCondition(), std::max(share, rows / records)),
           source, onTable, records);
    } catch (const EKRVException&) {
      // Another condition may exclude the rows for which the operand fails: only the conditions in
      // order can tell.
      restrictions.pop_back();
    }
  }
  return restrictions;
}

}  // namespace krv
