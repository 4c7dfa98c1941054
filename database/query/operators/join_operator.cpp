#include "join_operator.h"

#include <algorithm>
#include <ranges>

#include "converted_operator.h"
#include "krv_exception.h"
#include "table_operator.h"

namespace krv {

namespace {

constexpr size_t kNone = SIZE_MAX;

double ShareOf(const TRowEstimate& estimate) {
  return std::min(1.0, estimate.Rows / std::max(1.0, estimate.Unfiltered));
}

// The type as which two columns are compared; None when they can't be.
BaseType GetKeyType(BaseType a, BaseType b) {
  if (IsBaseBlobType(a) || IsBaseBlobType(b)) return BaseType::None;
  // The table of common types depends on the order; the two sides must agree.
  if (a == b) return a;
  const BaseType common =
      std::max(GetCommonBaseDataType(a, b, true), GetCommonBaseDataType(b, a, true));
  return common == BaseType::Blob ? BaseType::None : common;  // has no order that sorting knows
}

}  // namespace

void MakeUniqueFieldNames(std::span<TKRVFieldLink> fields, size_t knownUnique) {
  for (size_t i = knownUnique; i < fields.size(); ++i) {
    std::string& name = fields[i].FieldName;
    if (fields[i].IsReplaced()) continue;
    const auto isTaken = [&] {
      return std::ranges::any_of(fields.first(i), [&](const TKRVFieldLink& earlier) {
        return earlier.FieldName.size() == name.size() &&
               EqualIgnoringCase(earlier.FieldName, name);
      });
    };
    for (int count = 1; isTaken(); ++count) {
      name.append(count == 1 ? "_" : "").append(std::to_string(count));
    }
  }
}

// Building

TKRVAOJoin::TKRVAOJoin(Ptr left, Ptr right, TKRVJoinType type,
                       const std::vector<TKRVJoinPair>& pairs, bool useFiles)
    : left_(std::move(left), type == TKRVJoinType::Left || type == TKRVJoinType::Full, useFiles),
      right_(std::move(right), type == TKRVJoinType::Right || type == TKRVJoinType::Full, useFiles),
      type_(type) {
  std::vector<TKRVColumn> leftColumns, rightColumns;
  for (const TKRVJoinPair& pair : pairs) {
    if (GetKeyType(pair.left.Type, pair.right.Type) == BaseType::None) {
      throw CannotCompareFields(errors::JoinColumnsNotComparable,
                                left_.Input->Fields[left_.Input->NumberOf(pair.left)],
                                right_.Input->Fields[right_.Input->NumberOf(pair.right)]);
    }
    pair.left.MarkNeeded();
    pair.right.MarkNeeded();
    leftColumns.push_back(pair.left);
    rightColumns.push_back(pair.right);
  }
  SetKeys(left_, leftColumns, rightColumns);
  SetKeys(right_, rightColumns, leftColumns);

  std::vector<size_t> sizes = left_.Input->RecordSizes();
  const std::vector<size_t>& rightSizes = right_.Input->RecordSizes();
  sizes.insert(sizes.end(), rightSizes.begin(), rightSizes.end());
  SetRecords(sizes);
  Fields.reserve(left_.Input->Fields.size() + right_.Input->Fields.size());
  size_t first = 0;
  for (TJoinSide* side : {&left_, &right_}) {
    side->Records = std::span(row_).subspan(first, side->Input->Row().size());
    for (const TKRVFieldLink& field : side->Input->Fields) {
      Fields.emplace_back(field).Column = side->Input->ColumnIn(*this, first, field.Column);
    }
    first += side->Records.size();
  }
  MakeUniqueFieldNames(Fields, left_.Input->Fields.size());
}

// `others` are the partners of the columns.
void TKRVAOJoin::SetKeys(TJoinSide& side, const std::vector<TKRVColumn>& columns,
                         const std::vector<TKRVColumn>& others) {
  constexpr size_t kTextLength = 4096;
  std::vector<TColumnType> types;
  bool isConverted = false;
  for (size_t i = 0; i < columns.size(); ++i) {
    const BaseType type = columns[i].Type;
    const BaseType common = GetKeyType(type, others[i].Type);
    const bool keepsLength = type == common || (IsBaseStringType(type) && IsBaseStringType(common));
    const size_t length = keepsLength                ? columns[i].Length
                          : IsBaseStringType(common) ? kTextLength
                                                     : 0;
    types.push_back({BaseTypeToAdvancedType(common), length});
    isConverted |= common != type;
  }
  if (!isConverted) {
    for (const TKRVColumn& column : columns) side.Keys.emplace_back(*side.Input, column);
    side.KeyColumns = columns;
    return;
  }
  auto converted = std::make_unique<TKRVAOConverted>(std::move(side.Input), columns, types);
  for (size_t i = 0; i < columns.size(); ++i) {
    side.Keys.emplace_back(*converted, converted->Converted(i));
    side.KeyColumns.push_back(converted->Original(i));
  }
  side.Input = std::move(converted);
}

void TKRVAOJoin::SetPartnerCondition(TKRVExpression on) {
  // A row of the side that may be missing is no partner for anybody when it fails a condition of
  // its own.
  if (type_ == TKRVJoinType::Left) GiveConditions(right_, on);
  if (type_ == TKRVJoinType::Right) GiveConditions(left_, on);
  on_ = std::move(on);
}

// A row of `side` without a partner fails a comparison with a column of the other side.
void TKRVAOJoin::DropRowsWithoutPartner(TJoinSide& side, const TKRVExpression& conditions) {
  const auto isOfOther = [&](const TKRVExprNode::Ptr& operand) {
    const TKRVExprNodeField* const field = operand->AsField();
    return field && !field->IsFixed() && !field->AppliesTo(*side.Input) &&
           field->AppliesTo(*OtherThan(side).Input);
  };
  for (TKRVExprNode* condition : conditions.GetConditions()) {
    const bool compares = RelationOf(condition->Operator) != TKRVKeyRelation::Any ||
                          condition->Operator == TKRVExprOperator::Between;
    // With ANY and ALL a NULL is a value like others.
    if (!compares || condition->Children[1]->IsSubquery()) continue;
    if (std::ranges::any_of(condition->Children, isOfOther)) side.KeepsAll = false;
  }
}

// A bare name that both sides have means the column that the join's rows show by it.
bool TKRVAOJoin::ReadsOnly(TKRVExprNode& node, const TJoinSide& side) const {
  const TKRVExprNodeField* const field = node.AsField();
  if (field && !field->IsFixed()) {
    const TKRVFieldLink* const link = FindField(field->TableName, field->FieldName);
    return link && side.Has(link->Column);
  }
  return std::ranges::all_of(node.Children,
                             [&](const auto& child) { return ReadsOnly(*child, side); });
}

// An OR over both sides stays, but each of them can already drop rows that no branch admits. The
// input is asked once: each join below hands the conditions on, and would double the work.
void TKRVAOJoin::GiveConditions(TJoinSide& side, TKRVExpression& conditions) const {
  const auto isOwn = [&](TKRVExprNode& condition) {
    return condition.AppliesTo(*side.Input) && ReadsOnly(condition, side);
  };
  TKRVExpression own = conditions.TakeConditions(isOwn);
  own.AndWith(conditions.DeriveConditions(isOwn));
  if (!own.IsEmpty()) side.Input->TakeConditions(own);
  conditions.AndWith(std::move(own));
}

void TKRVAOJoin::TakeConditions(TKRVExpression& conditions) {
  // ROWNUM and RAND are evaluated for each joined row, so their conditions can't go to an input.
  TKRVExpression counting = conditions.TakeConditions([this](TKRVExprNode& node) {
    return TKRVExpression::CountsRowsIn(node) && node.AppliesTo(*this);
  });
  if (type_ == TKRVJoinType::Left) DropRowsWithoutPartner(left_, conditions);
  if (!right_.KeepsAll) GiveConditions(left_, conditions);
  if (!left_.KeepsAll) GiveConditions(right_, conditions);
  TKRVAO::TakeConditions(conditions);
  condition_.AndWith(std::move(counting));
}

void TKRVAOJoin::Bind(const TKRVScope& outer) {
  // A product of several tables is never stored: the next one is joined to its rows as they come.
  const bool isProduct = type_ == TKRVJoinType::Cross && condition_.IsEmpty();
  if (isProduct && !batched_ && left_.Records.size() > 1) batched_ = &left_;
  left_.Input->Bind(outer);
  right_.Input->Bind(outer);
  on_.Bind(ScopeWith(outer));
  TKRVAO::Bind(outer);
  std::vector<TKRVExprNode*> conditions = on_.GetConditions();
  if (!left_.KeepsAll && !right_.KeepsAll) {
    std::ranges::copy(condition_.GetConditions(), std::back_inserter(conditions));
  }
  links_.Find(conditions);
  if (type_ == TKRVJoinType::Left && on_.IsEmpty()) FindAntiJoin();
}

// "a LEFT JOIN b ON … WHERE b.id IS NULL" wants the rows without a partner: of the table b, only
// which keys it has matters.
void TKRVAOJoin::FindAntiJoin() {
  auto* const table = dynamic_cast<TKRVAOTable*>(right_.Input.get());
  if (!table) return;
  std::vector<size_t> keys;
  for (const TKRVColumn& column : right_.KeyColumns) keys.push_back(column.FieldNo);
  isAntiJoin_ = std::ranges::any_of(condition_.GetConditions(), [&](TKRVExprNode* condition) {
    if (condition->Operator != TKRVExprOperator::IsNull) return false;
    const TKRVExprNodeField* const field = condition->Children[0]->AsField();
    if (!field || field->IsFixed() || !right_.Has(*field->GetColumn())) return false;
    const size_t fieldNo = field->GetColumn()->FieldNo;
    return std::ranges::find(keys, fieldNo) != keys.end() || table->RefusesNull(fieldNo);
  });
  if (isAntiJoin_) table->NeedOnly(std::move(keys));
}

// Taken for a join along a foreign key: each row of the larger input has one partner.
TRowEstimate TKRVAOJoin::Estimate() {
  const TRowEstimate left = left_.Input->Estimate(), right = right_.Input->Estimate();
  const bool isProduct = left_.Keys.empty() && links_.IsEmpty();
  const double all =
      isProduct ? left.Unfiltered * right.Unfiltered : std::max(left.Unfiltered, right.Unfiltered);
  return {std::max({all * ShareOf(left) * ShareOf(right), left_.KeepsAll ? left.Rows : 0,
                    right_.KeepsAll ? right.Rows : 0}),
          all};
}

// Also of a side that may be missing: the rows that lose their partner have NULL in the column, and
// so no partner further up.
TTableColumn TKRVAOJoin::FindOrigin(const TKRVColumn& column) {
  if (condition_.CountsRows() || on_.CountsRows()) return {};
  const TJoinSide& side = left_.Has(column) ? left_ : right_;
  return side.Input->FindOrigin(side.InInput(column));
}

void TKRVAOJoin::AllowAnyOrder(bool skipRepeats) {
  if (condition_.CountsRows() || on_.CountsRows()) return;
  allowsAnyOrder_ = true;
  left_.Input->AllowAnyOrder(skipRepeats);
  right_.Input->AllowAnyOrder(skipRepeats);
}

// The order of the rows shows which input was the smaller one.
bool TKRVAOJoin::ChoosesOuterByCount() const {
  return (type_ == TKRVJoinType::Inner || type_ == TKRVJoinType::Full) &&
         !left_.Input->IsFiltered() && !right_.Input->IsFiltered();
}

size_t TKRVAOJoin::TakeOrder(const TColumnOrder& order, int64_t wanted) {
  if (type_ == TKRVJoinType::Full || condition_.CountsRows() || on_.CountsRows()) return 0;
  wanted_ = wanted;
  if (order.empty() && allowsAnyOrder_) {
    batchesLarger_ = !left_.KeepsAll && !right_.KeepsAll;
    return 0;
  }
  if (order.empty()) {
    TakeFirstRows(wanted);
    return 0;
  }
  TJoinSide& side = left_.Has(Fields[order[0].first].Column) ? left_ : right_;
  if (OtherThan(side).KeepsAll) return 0;
  TColumnOrder ofSide;
  for (const auto& [number, isDescending] : order) {
    const TKRVColumn& column = Fields[number].Column;
    if (!side.Has(column)) break;
    ofSide.emplace_back(side.Input->NumberOf(side.InInput(column)), isDescending);
  }
  const size_t ordered = side.Input->TakeOrder(ofSide, wanted);
  if (ordered > 0) batched_ = &side;
  return ordered;
}

// In the join's own order, which an index may have for the outer input.
void TKRVAOJoin::TakeFirstRows(int64_t wanted) {
  TJoinSide* outer = type_ == TKRVJoinType::Right ? &right_ : &left_;
  if (ChoosesOuterByCount()) {
    const int64_t left = left_.Input->CountRows(), right = right_.Input->CountRows();
    if (left < 0 || right < 0) return;
    if (right < left) outer = &right_;
  }
  TColumnOrder byKeys;
  for (size_t i = 0; i < outer->Keys.size(); ++i) {
    if (outer->Keys[i].type != outer->KeyColumns[i].Type) return;
    byKeys.emplace_back(outer->Input->NumberOf(outer->KeyColumns[i]), false);
  }
  // Another join would change the order of its rows with equal keys.
  if (!byKeys.empty() && outer->Records.size() > 1) return;
  if (outer->Input->TakeOrder(byKeys, wanted) == byKeys.size()) batched_ = outer;
}

// Reading the inputs

void TKRVAOJoin::First() {
  restrictions_.clear();
  if (batchesLarger_) {
    batched_ = left_.Input->Estimate().Rows > right_.Input->Estimate().Rows ? &left_ : &right_;
  }
  batched_ ? StartBatches() : ReadBoth();
  StartWalk();
}

void TKRVAOJoin::Read(TJoinSide& side) {
  links_.ForgetValues(side);
  side.Store.Read(*side.Input);
  side.Store.Sort(side.Keys);
}

// At least those rows that are partners of the other side's stored ones.
void TKRVAOJoin::ReadPartners(TJoinSide& side, double othersUnfiltered) {
  const auto others = static_cast<double>(OtherThan(side).Store.Count());
  if (side.KeepsAll) return Read(side);
  if (others == 0) return side.Store.Clear();
  const auto restrictions = links_.Restrict(side, ShareOf({others, othersUnfiltered}));
  Read(side);
}

void TKRVAOJoin::ReadBoth() {
  const TRowEstimate left = left_.Input->Estimate(), right = right_.Input->Estimate();
  const bool isLeftFirst = left_.KeepsAll || (!right_.KeepsAll && left.Rows <= right.Rows);
  Read(isLeftFirst ? left_ : right_);
  ReadPartners(isLeftFirst ? right_ : left_, (isLeftFirst ? left : right).Unfiltered);

  bool isRightOuter = type_ == TKRVJoinType::Right;
  if (ChoosesOuterByCount()) {
    const auto count = [](const TJoinSide& side, const TRowEstimate& estimate) {
      return estimate.IsExact ? estimate.Unfiltered : static_cast<double>(side.Store.Count());
    };
    isRightOuter = count(right_, right) < count(left_, left);
  }
  // Rows are read quickest in the order in which they were stored: that is for the larger side.
  if (allowsAnyOrder_ && left_.Keys.empty() && !left_.KeepsAll && !right_.KeepsAll) {
    isRightOuter = right_.Store.Count() > left_.Store.Count();
  }
  outer_ = isRightOuter ? &right_ : &left_;
  inner_ = &OtherThan(*outer_);
}

void TKRVAOJoin::StartBatches() {
  constexpr double kMost = 1024, kFewRows = 16;
  outer_ = batched_;
  inner_ = &OtherThan(*outer_);
  outer_->Store.Clear();
  outerUnfiltered_ = outer_->Input->Estimate().Unfiltered;
  const TRowEstimate inner = inner_->Input->Estimate();
  const double partners = std::max(1.0, inner.Unfiltered / std::max(1.0, outerUnfiltered_));
  const double firstBatch = std::clamp(static_cast<double>(wanted_) / partners, 1.0, kMost);
  batchSize_ = static_cast<size_t>(firstBatch);
  // A small inner input is read at once: it may leave few rows of the outer one.
  hasWholeInner_ = batchesLarger_ || inner.Rows <= kFewRows + 4 * firstBatch;
  if (hasWholeInner_) Read(*inner_);
  const bool needsPartners = hasWholeInner_ && !outer_->KeepsAll;
  hasBatches_ = !needsPartners || inner_->Store.Count() > 0;
  if (!hasBatches_) return;
  if (needsPartners) restrictions_ = links_.Restrict(*outer_, ShareOf(inner));
  outer_->Input->First();
}

// Each batch is larger than the one before; at some size it is cheaper to read the inner input
// whole.
bool TKRVAOJoin::ReadBatch() {
  constexpr size_t kLargest = size_t{1} << 16, kCostOfLookUp = 8;
  TRowStore& rows = outer_->Store;
  rows.Clear();
  links_.ForgetValues(*outer_);
  while (hasBatches_ && rows.Count() < batchSize_ && outer_->Input->Next())
    rows.Add(*outer_->Input);
  if (rows.Count() == 0) return false;
  if (!hasWholeInner_) {
    hasWholeInner_ =
        batchSize_ >= kLargest || (inner_->Keys.empty() && links_.IsEmpty()) ||
        static_cast<double>(batchSize_ * kCostOfLookUp) > inner_->Input->Estimate().Rows;
    hasWholeInner_ ? Read(*inner_) : ReadPartners(*inner_, outerUnfiltered_);
  }
  batchSize_ = std::min(batchSize_ * 4, kLargest);
  StartWalk();
  return true;
}

// Walking

void TKRVAOJoin::StartWalk() {
  outerRow_ = pairsEnd_ = lonelyChecked_ = 0;
  found_ = {};
  isConditionMet_ = false;
  run_ = {};
  runOf_ = kNone;
  isOuterShown_ = false;
  innerHasPartner_.assign(type_ == TKRVJoinType::Full ? inner_->Store.Count() : 0, false);
}

void TKRVAOJoin::FindRun() {
  if (runOf_ == outerRow_) return;
  runOf_ = outerRow_;
  if (!batched_ && LeavesPrefixes(outer_->Keys)) return FindRunByPrefix();
  const TRow row = outer_->Store.Visit(outerRow_);
  const TRowStore& inner = inner_->Store;
  const auto compareWith = [&](size_t i) {
    return CompareRows(inner.Visit(i), inner_->Keys, row, outer_->Keys);
  };
  if (outer_->Keys.empty()) {
    run_ = {0, inner.Count()};
  } else if (HasNull(row, outer_->Keys)) {
    run_.First = run_.End;
  } else if (run_.Count() == 0 || compareWith(run_.First) != 0) {
    if (batched_) {
      const auto numbers = std::views::iota(size_t{0}, inner.Count());
      run_.End =
          *std::ranges::partition_point(numbers, [&](size_t i) { return compareWith(i) < 0; });
    }
    while (run_.End < inner.Count() && compareWith(run_.End) < 0) ++run_.End;
    run_.First = run_.End;
    while (run_.End < inner.Count() && compareWith(run_.End) == 0) ++run_.End;
  }
}

// The same for two sorted inputs whose keys are their prefixes.
void TKRVAOJoin::FindRunByPrefix() {
  const uint64_t key = outer_->Store.PrefixOf(outerRow_);
  const TRowStore& inner = inner_->Store;
  if (key == 0) {
    run_.First = run_.End;
  } else if (run_.Count() == 0 || inner.PrefixOf(run_.First) != key) {
    while (run_.End < inner.Count() && inner.PrefixOf(run_.End) < key) ++run_.End;
    run_.First = run_.End;
    while (run_.End < inner.Count() && inner.PrefixOf(run_.End) == key) ++run_.End;
  }
}

// For the outer rows from the current one on that have its key.
void TKRVAOJoin::FindPairs() {
  const TRowStore& rows = outer_->Store;
  const auto hasSameKey = [&](size_t row) {
    return CompareRows(rows[row], outer_->Keys, rows[outerRow_], outer_->Keys) == 0;
  };
  for (pairsEnd_ = outerRow_ + 1; pairsEnd_ < rows.Count() && hasSameKey(pairsEnd_);) ++pairsEnd_;
  found_ = links_.FindPairs(*outer_, {outerRow_, pairsEnd_}, run_, pairs_);
  nextPair_ = 0;
}

std::optional<size_t> TKRVAOJoin::NextInnerRow() {
  if (found_ == TJoinLinks::TFound::Nothing)
    return innerRow_ < run_.End ? std::optional(innerRow_++) : std::nullopt;
  if (nextPair_ == pairs_.size() || pairs_[nextPair_].Outer() != outerRow_) return {};
  return pairs_[nextPair_++].Inner();
}

// Of a FULL join: an inner row before `end` that found no partner.
bool TKRVAOJoin::ShowLonelyInnerRow(size_t end) {
  if (type_ != TKRVJoinType::Full) return false;
  while (lonelyChecked_ < end) {
    const size_t row = lonelyChecked_++;
    if (innerHasPartner_[row]) continue;
    outer_->Show(nullptr);
    inner_->Show(inner_->Store[row]);
    return true;
  }
  return false;
}

bool TKRVAOJoin::MakeRow() {
  while (true) {
    if (!isOuterShown_) {
      if (outerRow_ == outer_->Store.Count() && !(batched_ && ReadBatch())) {
        outerRow_ = outer_->Store.Count();
        return ShowLonelyInnerRow(inner_->Store.Count());
      }
      FindRun();
      if (!outer_->Keys.empty() && ShowLonelyInnerRow(run_.First)) return true;
      if (!links_.IsEmpty() && outerRow_ >= pairsEnd_) FindPairs();
      outer_->Show(outer_->Store[outerRow_]);
      isOuterShown_ = true;
      outerHasPartner_ = false;
      innerRow_ = run_.First;
    }
    const bool arePartners = found_ == TJoinLinks::TFound::AllAndOnly;
    while (const std::optional<size_t> row = NextInnerRow()) {
      inner_->Show(inner_->Store[*row]);
      if (!arePartners && !on_.IsEmpty() && !on_.IsTrue()) continue;
      isConditionMet_ = arePartners && on_.IsEmpty();
      outerHasPartner_ = true;
      if (isAntiJoin_) break;
      if (!innerHasPartner_.empty()) innerHasPartner_[*row] = true;
      return true;
    }
    isOuterShown_ = isConditionMet_ = false;
    ++outerRow_;
    if (outer_->KeepsAll && !outerHasPartner_) {
      inner_->Show(nullptr);
      return true;
    }
  }
}

}  // namespace krv
