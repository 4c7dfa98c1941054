#include "join_operator.h"

#include <algorithm>

#include "krv_exception.h"
#include "made_records.h"

namespace krv {

namespace {

constexpr size_t kNone = SIZE_MAX;

// A column of one operator's rows at its place in another's, which begin with record `first`.
TKRVColumn Moved(const TKRVColumn& column, const TKRVAO& from, const TKRVAO& to, size_t first) {
  TKRVColumn moved = column;
  moved.Record = to.Row().data() + first + (column.Record - from.Row().data());
  return moved;
}

// Rows with one more record, in which some columns stand in other types.
class TKRVAOConverted final : public TKRVAO {
 public:
  TKRVAOConverted(Ptr input, const std::vector<TKRVColumn>& columns,
                  const std::vector<BaseType>& types)
      : input_(std::move(input)), columns_(columns) {
    for (size_t i = 0; i < columns.size(); ++i) {
      constexpr size_t kTextLength = 4096;
      const bool isSame = columns[i].Type == types[i];
      const size_t length = isSame                       ? columns[i].Length
                            : IsBaseStringType(types[i]) ? kTextLength
                                                         : 0;
      layout_.AddColumn(BaseTypeToAdvancedType(types[i]), length);
    }
    std::vector<size_t> sizes = input_->RecordSizes();
    const size_t last = sizes.size();
    sizes.push_back(0);
    SetRecords(sizes);
    layout_.Finish(&row_[last], this);
    recordSizes_[last] = layout_.RecordSize();
    record_.resize(layout_.RecordSize());
    for (const TKRVFieldLink& field : input_->Fields) {
      Fields.push_back(field);
      Fields.back().Column = Moved(field.Column, *input_, *this, 0);
    }
  }

  const TKRVColumn& Column(size_t number) const { return layout_.Column(number); }

  void TakeConditions(TKRVExpression& conditions) override { input_->TakeConditions(conditions); }
  void Bind(const TKRVScope& outer) override { input_->Bind(outer); }
  void First() override { input_->First(); }
  bool IsFiltered() const override { return input_->IsFiltered(); }

 protected:
  bool MakeRow() override {
    if (!input_->Next()) return false;
    std::ranges::copy(input_->Row(), row_.begin());
    for (size_t i = 0; i < columns_.size(); ++i) layout_.Copy(record_.data(), i, columns_[i]);
    row_.back() = record_.data();
    return true;
  }

 private:
  const Ptr input_;
  const std::vector<TKRVColumn> columns_;
  TRecordLayout layout_;
  std::vector<std::byte> record_;
};

// A name that is taken is extended: first by "_1", then by one more digit each time.
void MakeUniqueFieldNames(std::vector<TKRVFieldLink>& fields) {
  for (size_t i = 1; i < fields.size(); ++i) {
    std::string& name = fields[i].FieldName;
    const auto isTaken = [&] {
      return std::any_of(fields.begin(), fields.begin() + i, [&](const TKRVFieldLink& earlier) {
        return EqualIgnoringCase(earlier.FieldName, name);
      });
    };
    for (int count = 1; isTaken(); ++count) name += (count == 1 ? "_" : "") + std::to_string(count);
  }
}

}  // namespace

TKRVAOJoin::TKRVAOJoin(Ptr left, Ptr right, TKRVJoinType type,
                       const std::vector<TKRVJoinPair>& pairs, bool useFiles)
    : left_(std::move(left), type == TKRVJoinType::Left || type == TKRVJoinType::Full, useFiles),
      right_(std::move(right), type == TKRVJoinType::Right || type == TKRVJoinType::Full, useFiles),
      type_(type) {
  std::vector<TKRVColumn> leftColumns, rightColumns;
  for (const TKRVJoinPair& pair : pairs) {
    leftColumns.push_back(pair.left);
    rightColumns.push_back(pair.right);
  }
  SetKeys(left_, leftColumns, rightColumns);
  SetKeys(right_, rightColumns, leftColumns);

  std::vector<size_t> sizes = left_.input->RecordSizes();
  right_.firstRecord = sizes.size();
  const std::vector<size_t>& rightSizes = right_.input->RecordSizes();
  sizes.insert(sizes.end(), rightSizes.begin(), rightSizes.end());
  SetRecords(sizes);
  TakeFields(left_);
  TakeFields(right_);
  MakeUniqueFieldNames(Fields);
}

void TKRVAOJoin::TakeFields(const TSide& side) {
  for (const TKRVFieldLink& field : side.input->Fields) {
    Fields.push_back(field);
    Fields.back().Column = Moved(field.Column, *side.input, *this, side.firstRecord);
  }
}

// `others` are the partners of the columns.
void TKRVAOJoin::SetKeys(TSide& side, const std::vector<TKRVColumn>& columns,
                         const std::vector<TKRVColumn>& others) {
  std::vector<BaseType> types;
  bool isConverted = false;
  for (size_t i = 0; i < columns.size(); ++i) {
    const BaseType type = columns[i].Type;
    BaseType common = type;
    if (type != others[i].Type) {
      common = GetCommonBaseDataType(type, others[i].Type, true);
      // The table of common types depends on the order; the two sides must agree.
      common = std::max(common, GetCommonBaseDataType(others[i].Type, type, true));
    }
    if (common == BaseType::None || IsBaseBlobType(type)) {
      throw EKRVException::CreateFmt(30044, "Cannot compare Incompatible DataTypes: '%s' and '%s'",
                                     BaseTypeToSQLName(type), BaseTypeToSQLName(others[i].Type));
    }
    types.push_back(common);
    isConverted |= common != type;
  }
  if (!isConverted) {
    for (const TKRVColumn& column : columns) side.keys.emplace_back(*side.input, column);
    return;
  }
  auto converted = std::make_unique<TKRVAOConverted>(std::move(side.input), columns, types);
  for (size_t i = 0; i < columns.size(); ++i) {
    side.keys.emplace_back(*converted, converted->Column(i));
  }
  side.input = std::move(converted);
}

void TKRVAOJoin::SetPartnerCondition(TKRVExpression on) {
  // A row of the side that may be missing is no partner for anybody when it fails a condition of
  // its own.
  if (type_ == TKRVJoinType::Left) right_.input->TakeConditions(on);
  if (type_ == TKRVJoinType::Right) left_.input->TakeConditions(on);
  on_ = std::move(on);
}

void TKRVAOJoin::TakeConditions(TKRVExpression& conditions) {
  if (!right_.keepsAll) left_.input->TakeConditions(conditions);
  if (!left_.keepsAll) right_.input->TakeConditions(conditions);
  TKRVAO::TakeConditions(conditions);
}

void TKRVAOJoin::Bind(const TKRVScope& outer) {
  left_.input->Bind(outer);
  right_.input->Bind(outer);
  on_.Bind(ScopeWith(outer));
  TKRVAO::Bind(outer);
}

void TKRVAOJoin::First() {
  for (TSide* side : {&left_, &right_}) {
    side->store.Read(*side->input);
    side->store.Sort(side->keys);
  }
  bool isRightOuter = type_ == TKRVJoinType::Right;
  if (type_ == TKRVJoinType::Inner || type_ == TKRVJoinType::Full) {
    // The order of the rows shows which input was the smaller one.
    isRightOuter = !left_.input->IsFiltered() && !right_.input->IsFiltered() &&
                   right_.store.Count() < left_.store.Count();
  }
  outer_ = isRightOuter ? &right_ : &left_;
  inner_ = isRightOuter ? &left_ : &right_;
  outerRow_ = runStart_ = runEnd_ = lonelyChecked_ = 0;
  runOf_ = kNone;
  isOuterShown_ = false;
  innerHasPartner_.assign(type_ == TKRVJoinType::Full ? inner_->store.Count() : 0, false);
}

void TKRVAOJoin::Show(const TSide& side, TRow row) {
  for (size_t i = 0; i < side.input->Row().size(); ++i) {
    row_[side.firstRecord + i] = row ? row[i] : nullptr;
  }
}

void TKRVAOJoin::FindRun() {
  if (runOf_ == outerRow_) return;
  const TRow row = outer_->store.Visit(outerRow_);
  const TRowStore& inner = inner_->store;
  const auto compareWith = [&](size_t i) {
    return CompareRows(inner.Visit(i), inner_->keys, row, outer_->keys);
  };
  if (outer_->keys.empty()) {
    runStart_ = 0;
    runEnd_ = inner.Count();
  } else if (HasNull(row, outer_->keys)) {
    runStart_ = runEnd_;
  } else if (runStart_ == runEnd_ || compareWith(runStart_) != 0) {
    while (runEnd_ < inner.Count() && compareWith(runEnd_) < 0) ++runEnd_;
    runStart_ = runEnd_;
    while (runEnd_ < inner.Count() && compareWith(runEnd_) == 0) ++runEnd_;
  }
  runOf_ = outerRow_;
}

// Of a FULL join: an inner row before `end` that found no partner.
bool TKRVAOJoin::ShowLonelyInnerRow(size_t end) {
  if (!inner_->keepsAll || !outer_->keepsAll) return false;
  while (lonelyChecked_ < end) {
    const size_t row = lonelyChecked_++;
    if (innerHasPartner_[row]) continue;
    Show(*outer_, nullptr);
    Show(*inner_, inner_->store[row]);
    return true;
  }
  return false;
}

bool TKRVAOJoin::MakeRow() {
  while (true) {
    if (!isOuterShown_) {
      if (outerRow_ == outer_->store.Count()) return ShowLonelyInnerRow(inner_->store.Count());
      FindRun();
      if (!outer_->keys.empty() && ShowLonelyInnerRow(runStart_)) return true;
      Show(*outer_, outer_->store[outerRow_]);
      isOuterShown_ = true;
      outerHasPartner_ = false;
      innerRow_ = runStart_;
    }
    while (innerRow_ < runEnd_) {
      const size_t row = innerRow_++;
      Show(*inner_, inner_->store[row]);
      if (!on_.IsEmpty() && !on_.IsTrue()) continue;
      outerHasPartner_ = true;
      if (!innerHasPartner_.empty()) innerHasPartner_[row] = true;
      return true;
    }
    isOuterShown_ = false;
    ++outerRow_;
    if (outer_->keepsAll && !outerHasPartner_) {
      Show(*inner_, nullptr);
      return true;
    }
  }
}

}  // namespace krv
