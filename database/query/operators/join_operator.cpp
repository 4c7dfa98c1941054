#include "join_operator.h"

#include <algorithm>

#include "compared_operands.h"
#include "converted_operator.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "table_operator.h"

namespace krv {

namespace {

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

// The length of a column for such values as text, to be compared with a text column. Text that is
// cut there is longer than any in the other column, so it equals none.
size_t LengthAsText(BaseType type, const TKRVColumn& other) {
  constexpr size_t kLongestNumber = 26, kLongestAmount = 320;
  const size_t longest = type == BaseType::Currency ? kLongestAmount : kLongestNumber;
  return IsBaseStringType(other.Type) ? std::min(longest, other.Length + 1) : longest;
}

// Whether a comparison finds the partners among the rows of several tables: without it, all pairs of them would be made.
bool LinksTables(TKRVExprNode& condition) {
  if (RelationOf(condition.Operator) == TKRVKeyRelation::Any) return false;
  const auto left = TKRVExpression::ListOwnColumns(*condition.Children[0]);
  const auto right = TKRVExpression::ListOwnColumns(*condition.Children[1]);
  const auto isOfLeft = [&](const TKRVColumn& column) {
    return std::ranges::find(left, column.Record, &TKRVColumn::Record) != left.end();
  };
  return !left.empty() && !right.empty() && std::ranges::none_of(right, isOfLeft);
}

// The other conditions may exclude a row for which these fail.
void TestLastWhatMayFail(TKRVExpression& conditions) {
  conditions.AndWith(conditions.TakeConditions(TKRVExpression::MayFailIn));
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
  makesDetails_ = HasDetails();
}

// `others` are the partners of the columns.
void TKRVAOJoin::SetKeys(TJoinSide& side, const std::vector<TKRVColumn>& columns,
                         const std::vector<TKRVColumn>& others) {
  std::vector<TColumnType> types;
  bool isConverted = false;
  for (size_t i = 0; i < columns.size(); ++i) {
    const BaseType type = columns[i].Type;
    const BaseType common = GetKeyType(type, others[i].Type);
    const bool keepsLength = type == common || (IsBaseStringType(type) && IsBaseStringType(common));
    const size_t length = keepsLength                ? columns[i].Length
                          : IsBaseStringType(common) ? LengthAsText(type, others[i])
                                                     : 0;
    types.push_back({BaseTypeToAdvancedType(common), length});
    isConverted |= common != type;
  }
  if (!isConverted) {
    for (const TKRVColumn& column : columns) side.Keys.emplace_back(*side.Input, column);
    side.KeyColumns = columns;
    return;
  }
  auto converted =
      std::make_unique<TKRVAOConverted>(std::move(side.Input), columns, types, TPurpose::Operand);
  for (size_t i = 0; i < columns.size(); ++i) {
    side.Keys.emplace_back(*converted, converted->Converted(i));
    side.KeyColumns.push_back(converted->Original(i));
  }
  side.Input = std::move(converted);
}

void TKRVAOJoin::SetPartnerCondition(TKRVExpression on) {
  // Conditions on the optional side alone filter its rows: a row that fails them is nobody's
  // partner.
  if (type_ == TKRVJoinType::Left) GiveConditions(right_, on);
  if (type_ == TKRVJoinType::Right) GiveConditions(left_, on);
  TestLastWhatMayFail(on);
  on_ = std::move(on);
}

// A comparison with a column of the other side is never true for a row of `side` without a partner:
// with such a condition the join needn't keep these rows.
void TKRVAOJoin::DropRowsWithoutPartner(TJoinSide& side, const TKRVExpression& conditions) {
  const auto isOfOther = [&](const TKRVExprNode::Ptr& operand) {
    const bool isShown = dynamic_cast<const TKRVExprNodeShownNumber*>(operand.get());
    const TKRVExprNodeField* const field = (isShown ? operand->Children[0] : operand)->AsField();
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
  if (node.IsSubquery()) {
    const auto names = static_cast<const TKRVExprNodeSubquery&>(node).GetOwnNames();
    return std::ranges::all_of(names, [&](const TKRVColumnName& name) {
      const TKRVFieldLink* const link = FindField(name.Table, name.Name, name.ByHiddenName);
      return link && side.Has(link->Column);
    });
  }
  return std::ranges::all_of(node.Children,
                             [&](const auto& child) { return ReadsOnly(*child, side); });
}

// Moves the conditions that read only one side into its input. An OR over both sides stays, but the
// input also gets what it implies for this side alone. A condition that may fail stays, too, unless
// it links tables: the other side may exclude the rows for which it fails. TakeConditions is called
// only once, since each join below passes the conditions on, and a second call would double the
// work.
void TKRVAOJoin::GiveConditions(TJoinSide& side, TKRVExpression& conditions) const {
  const auto isOwn = [&](TKRVExprNode& condition) {
    return condition.AppliesTo(*side.Input) && ReadsOnly(condition, side);
  };
  TKRVExpression own = conditions.TakeConditions([&](TKRVExprNode& condition) {
    return isOwn(condition) && (!TKRVExpression::MayFailIn(condition) || LinksTables(condition));
  });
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
  TestLastWhatMayFail(conditions);
  TKRVAO::TakeConditions(conditions);
  condition_.AndWith(std::move(counting));
}

void TKRVAOJoin::Bind(const TKRVScope& outer) {
  // A product of several tables is never stored: the next one is joined to its rows as they come.
  const bool isProduct = type_ == TKRVJoinType::Cross && condition_.IsEmpty();
  if (isProduct && reader_.IsWhole() && left_.Records.size() > 1) reader_.ReadInBatches(left_);
  left_.Input->Bind(outer);
  right_.Input->Bind(outer);
  on_.Bind(ScopeWith(outer));
  TKRVAO::Bind(outer);
  std::vector<TKRVExprNode*> conditions = on_.GetConditions();
  if (!left_.KeepsAll && !right_.KeepsAll) {
    std::ranges::copy(condition_.GetConditions(), std::back_inserter(conditions));
  }
  links_.Find(conditions);
  for (const TJoinSide* side : {&left_, &right_}) {
    if (!ReadsDetailsOf(*side)) side->Input->PostponeDetails();
  }
  if (type_ == TKRVJoinType::Left && on_.IsEmpty()) FindAntiJoin();
}

// Whether the search for partners reads details of that side.
bool TKRVAOJoin::ReadsDetailsOf(const TJoinSide& side) const {
  const auto reads = [&](const TKRVExpression& condition) {
    return !condition.IsEmpty() &&
           std::ranges::any_of(
               TKRVExpression::ListOwnColumns(*condition.Root()),
               [&](const TKRVColumn& column) { return column.IsDetail() && side.Has(column); });
  };
  return std::ranges::any_of(side.KeyColumns, &TKRVColumn::IsDetail) || reads(on_) ||
         reads(condition_);
}

void TKRVAOJoin::MakeDetailsOf(TRow row) {
  left_.Input->MakeDetailsOf(row);
  right_.Input->MakeDetailsOf(row + left_.Records.size());
}

// "a LEFT JOIN b ON … WHERE b.id IS NULL" is an anti-join: it wants the rows without a partner, so
// only the keys of the table b matter.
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

// Assumes a join along a foreign key: each row of the larger input has one partner.
TRowEstimate TKRVAOJoin::Estimate() {
  const TRowEstimate left = left_.Input->Estimate(), right = right_.Input->Estimate();
  const bool isProduct = left_.Keys.empty() && links_.IsEmpty();
  const double all =
      isProduct ? left.Unfiltered * right.Unfiltered : std::max(left.Unfiltered, right.Unfiltered);
  return {std::max({all * ShareOf(left) * ShareOf(right), left_.KeepsAll ? left.Rows : 0,
                    right_.KeepsAll ? right.Rows : 0}),
          all};
}

// This also holds for a side that may be missing: rows that lose their partner get NULL in the
// column, and so find no partner in the join above.
TTableColumn TKRVAOJoin::FindOrigin(const TKRVColumn& column) {
  if (condition_.CountsRows() || on_.CountsRows()) return {};
  const TJoinSide& side = left_.Has(column) ? left_ : right_;
  return side.Input->FindOrigin(side.InInput(column));
}

void TKRVAOJoin::AllowAnyOrder(bool skipRepeats) {
  if (condition_.CountsRows() || on_.CountsRows()) return;
  reader_.AllowAnyOrder();
  left_.Input->AllowAnyOrder(skipRepeats);
  right_.Input->AllowAnyOrder(skipRepeats);
}

size_t TKRVAOJoin::TakeOrder(const TColumnOrder& order, int64_t wanted) {
  if (type_ == TKRVJoinType::Full || condition_.CountsRows() || on_.CountsRows()) return 0;
  reader_.Expect(wanted);
  if (order.empty() && reader_.AllowsAnyOrder()) {
    if (!left_.KeepsAll && !right_.KeepsAll) reader_.ReadLargerInBatches();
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
  if (ordered > 0) reader_.ReadInBatches(side);
  return ordered;
}

// Prepares the join for a reader of the first rows only, in the join's own order: if an index has
// that order for the outer input, this is read in batches.
void TKRVAOJoin::TakeFirstRows(int64_t wanted) {
  TJoinSide* outer = type_ == TKRVJoinType::Right ? &right_ : &left_;
  if (reader_.ChoosesOuterByCount()) {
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
  if (outer->Input->TakeOrder(byKeys, wanted) == byKeys.size()) reader_.ReadInBatches(*outer);
}

// Running

void TKRVAOJoin::First() {
  condition_.StartRun();
  on_.StartRun();
  reader_.Start();
  StartWalk();
}

void TKRVAOJoin::StartWalk() {
  finder_ = TPairFinder::Choose(reader_.Outer(), reader_.Inner(), links_, reader_.IsWhole());
  candidates_.reset();
  outerRow_ = 0;
  isOuterShown_ = isConditionMet_ = false;
  innerHasPartner_.assign(type_ == TKRVJoinType::Full ? reader_.Inner().Store.Count() : 0, false);
  lonelyChecked_ = 0;
}

// Shows an inner row before `end` that found no partner, as a FULL join wants them. False when
// there is none.
bool TKRVAOJoin::ShowLonelyInnerRow(size_t end) {
  if (type_ != TKRVJoinType::Full) return false;
  while (lonelyChecked_ < end) {
    const size_t row = lonelyChecked_++;
    if (innerHasPartner_[row]) continue;
    reader_.Outer().Show(nullptr);
    reader_.Inner().Show(reader_.Inner().Store[row]);
    return true;
  }
  return false;
}

bool TKRVAOJoin::MakeRow() {
  const TJoinSide &outer = reader_.Outer(), &inner = reader_.Inner();
  while (true) {
    if (!isOuterShown_) {
      if (outerRow_ == outer.Store.Count()) {
        if (!reader_.ReadMore()) {
          outerRow_ = outer.Store.Count();
          return ShowLonelyInnerRow(inner.Store.Count());
        }
        StartWalk();
      }
      if (!candidates_) candidates_ = finder_->Find(outerRow_);
      if (ShowLonelyInnerRow(candidates_->Run.First)) return true;
      outer.Show(outer.Store[outerRow_]);
      isOuterShown_ = true;
      outerHasPartner_ = false;
    }
    const bool arePartners = candidates_->ArePartners;
    while (const std::optional<size_t> row = candidates_->Take()) {
      inner.Show(inner.Store[*row]);
      if (!arePartners && !on_.IsEmpty() && !on_.IsTrue()) continue;
      isConditionMet_ = arePartners && on_.IsEmpty();
      outerHasPartner_ = true;
      if (isAntiJoin_) break;
      if (!innerHasPartner_.empty()) innerHasPartner_[*row] = true;
      return true;
    }
    isOuterShown_ = isConditionMet_ = false;
    candidates_.reset();
    ++outerRow_;
    if (outer.KeepsAll && !outerHasPartner_) {
      inner.Show(nullptr);
      return true;
    }
  }
}

}  // namespace krv
