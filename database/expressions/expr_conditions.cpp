#include "expr_conditions.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <ranges>
#include <vector>

#include "amount.h"
#include "bits_array.h"
#include "collation.h"
#include "compared_operands.h"
#include "expr_values.h"
#include "expression.h"
#include "field_order.h"
#include "integer_field.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "syntax_hints.h"

namespace krv {

namespace {

bool Holds(TKRVExprOperator op, int order) {
  switch (op) {
    case TKRVExprOperator::Equal:
      return order == 0;
    case TKRVExprOperator::NotEqual:
      return order != 0;
    case TKRVExprOperator::Greater:
      return order > 0;
    case TKRVExprOperator::Less:
      return order < 0;
    case TKRVExprOperator::GreaterOrEqual:
      return order >= 0;
    case TKRVExprOperator::LessOrEqual:
      return order <= 0;
    default:
      throw EKRVException::CreateFmt(errors::ComparisonOperatorUnknown, "Unknown operator: '%s'",
                                     OperatorToString(op));
  }
}

bool HasRowNumber(const TKRVExprNode& node) {
  return node.Operator == TKRVExprOperator::RowNumber ||
         std::ranges::any_of(node.Children, [](const auto& child) { return HasRowNumber(*child); });
}

// How long a condition takes. Large objects are read, and subqueries run, for each row; but a subquery that doesn't
// read the row runs only once.
enum class Pace : uint8_t { Quick, SlowOnce, Slow };

Pace PaceOf(TKRVExprNode& node) {
  if (node.IsSubquery()) return node.IsFixed() ? Pace::SlowOnce : Pace::Slow;
  if (const TKRVExprNodeField* const field = node.AsField()) {
    const bool isLarge = field->GetColumn() && IsBaseBlobType(field->GetColumn()->Type);
    return isLarge ? Pace::Slow : Pace::Quick;
  }
  const bool asksForNull =
      node.Operator == TKRVExprOperator::IsNull || node.Operator == TKRVExprOperator::IsNotNull;
  if (asksForNull && node.Children[0]->AsField()) return Pace::Quick;
  Pace slowest = Pace::Quick;
  for (const auto& child : node.Children) slowest = std::max(slowest, PaceOf(*child));
  return slowest;
}

bool IsColumn(const TKRVExprNodeConst& text, const TKRVScope& scope) {
  TKRVColumn column;
  return text.IsPseudonym || std::ranges::any_of(scope, [&](TKRVRowSource* rows) {
           return rows->FindColumn("", text.Value.GetAsString(), column);
         });
}

// Throws for a condition like "status" <> 'open', which compares two texts and so holds for every row. Who writes texts
// in double quotes means them, as in a search that a form has put together: "name" IS NULL OR city = "name", or
// "name" = "city" AND city = 'Oslo' for a column that was chosen. Nobody does in "seen" >= "2025-07-01", and a DELETE
// or UPDATE with "status" <> "open" would change every row.
void RefuseTextForColumn(TKRVExprNode& condition, const TKRVScope& scope) {
  using enum TKRVExprOperator;
  const bool mayBeTyped = !IsBetween(Greater, condition.Operator, LessOrEqual) &&
                          std::ranges::none_of(scope, &TKRVRowSource::AreChanged);
  const auto isMeant = [&](const TKRVExprNode::Ptr& operand) {
    const TKRVExprNodeConst* const text = operand->AsConst();
    return mayBeTyped && text && text->HasDoubleQuotes && !text->Value.IsNull() &&
           (condition.Operator == Equal || !IsColumn(*text, scope));
  };
  const TKRVExprNodeConst* const text = FindQuotedText(condition);
  if (text && IsColumn(*text, scope) && condition.Operator != IsNull &&
      std::ranges::none_of(condition.Children | std::views::drop(1), isMeant))
    throw TextForColumn(*text);
}

// Throws for total < "paid", which holds for every row, as a word comes behind all digits.
void RefuseWordBesideNumber(const TKRVExprNode& condition, const TKRVScope& scope) {
  const auto isNumber = [](const auto& child) { return IsBaseNumericType(TypeOf(*child)); };
  if (std::ranges::none_of(condition.Children, isNumber)) return;
  for (const auto& child : condition.Children) {
    const TKRVExprNodeConst* const word = FindQuotedText(*child);
    if (word && NumberFromText(word->Value).IsNull() && IsColumn(*word, scope))
      throw TextForColumn(*word);
  }
}

// Makes -1 TRUE beside a truth value, as where it is stored.
void TakeMinusOneAsTrue(const TKRVExprNode& condition) {
  for (size_t i = 0; i < condition.Children.size(); ++i) {
    TKRVExprNodeConst* const constant = condition.Children[i]->AsConst();
    const TKRVExprNode& beside = *condition.Children[i == 0 ? 1 : 0];
    if (constant && IsIntegerType(constant->Value.DataType()) && !constant->Value.IsNull() &&
        constant->Value.GetAsLargeInt() == -1 && TypeOf(beside) == BaseType::Logical)
      constant->Value.SetAsBoolean(true);
  }
}

}  // namespace

const TKRVVariant& TKRVExprNodeCondition::GetValue() {
  const TTruth truth = GetTruth();
  if (truth == TTruth::Unknown) {
    value_.SetNull();
  } else {
    value_.Put(BaseType::Logical, static_cast<int16_t>(truth == TTruth::True ? -1 : 0));
  }
  return value_;
}

void TKRVExprNodeCondition::Bind(const TKRVScope& scope) {
  TKRVExprNode::Bind(scope);
  RefuseTextForColumn(*this, scope);
  if (ComparesValues()) {
    using enum TKRVExprOperator;
    const bool isSearch = Operator == Equal || Operator == In || Operator == NotIn;
    // In total = "paid", the word is one that somebody looks for in all columns, but not in those around a subquery.
    if (!isSearch || GetOuterDepth() > 0) RefuseWordBesideNumber(*this, scope);
    if (isSearch || Operator == NotEqual) TakeMinusOneAsTrue(*this);
    const auto date = std::ranges::find_if(Children, [](const Ptr& child) {
      const BaseType type = TypeOf(*child);
      return type == BaseType::Date || type == BaseType::DateTime;
    });
    if (date != Children.end()) {
      for (const Ptr& other : Children)
        RefuseDateWithoutQuotes(*other, TypeOf(**date), /*isCompared=*/true);
    }
    RefuseLostHours(Children);
    std::vector<Ptr*> operands;
    for (Ptr& child : Children) operands.push_back(&child);
    MatchOperands(operands);
  }
}

bool TKRVExprNodeCondition::ComparesValues() const {
  using enum TKRVExprOperator;
  return IsBetween(Equal, Operator, LessOrEqual) || Operator == In || Operator == NotIn ||
         Operator == Between || Operator == NotBetween;
}

void TKRVExprNodeComparison::Bind(const TKRVScope& scope) {
  TKRVExprNodeCondition::Bind(scope);
  quick_ = Quick::None;
  if (Options.PartialCompare) return;
  for (const size_t side : {0, 1}) {
    const TKRVExprNodeField* field = Children[side]->AsField();
    const auto* constant = Children[1 - side]->AsConst();
    if (field && constant && !constant->Value.IsNull()) {
      quickOp_ = side == 0 ? Operator : MirrorComparison(Operator);
      PrepareQuickWay(*field, constant->Value);
    }
  }
}

void TKRVExprNodeComparison::PrepareQuickWay(const TKRVExprNodeField& field,
                                             const TKRVVariant& constant) {
  column_ = field.GetColumn();
  const BaseType type = column_->Type;
  const BaseType other = constant.DataType();
  if ((IsIntegerType(type) && IsIntegerType(other)) ||
      (type == other && (type == BaseType::Date || type == BaseType::Time))) {
    quick_ = Quick::Integer;
    integer_ = LoadInteger(other, constant.Data().data());
  } else if (type == BaseType::Float && (other == BaseType::Float || other == BaseType::Integer)) {
    quick_ = Quick::Float;
    float_ = constant.GetAsDouble();
  } else if (type == BaseType::Currency &&
             (other == BaseType::Float || other == BaseType::Integer)) {
    quick_ = Quick::Amount;
    float_ = SettleAmount(constant.GetAsDouble());
  } else if (IsBaseStringType(type) && !IsBaseWideStringType(type) && constant.IsString() &&
             !constant.IsWideString()) {
    quick_ = Quick::Text;
    text_ = constant.Text();
  } else if (IsBaseWideStringType(type) && constant.IsString() && !Options.CaseInsensitive) {
    quick_ = Quick::WideText;
    wideText_ = constant.GetAsWideString();
  }
}

int TKRVExprNodeComparison::CompareQuickly(const std::byte* record) const {
  const std::byte* bytes = record + column_->Offset;
  switch (quick_) {
    case Quick::Integer: {
      const int64_t value = LoadInteger(column_->Type, bytes);
      return (value > integer_) - (value < integer_);
    }
    case Quick::Float:
      return OrderNumbers(LoadField<double>(bytes), float_);
    case Quick::Amount:
      return OrderNumbers(LoadAmount(bytes), float_);
    case Quick::WideText:
      return CompareWideText(bytes, column_->Size,
                             reinterpret_cast<const std::byte*>(wideText_.data()),
                             2 * wideText_.size(), false);
    default: {
      const auto* text = reinterpret_cast<const char*>(bytes);
      const std::string_view value(text, strnlen(text, column_->Size));
      // Text is equal only when its bytes are, unless case is ignored.
      if (!Options.CaseInsensitive && quickOp_ <= TKRVExprOperator::NotEqual) {
        return value == text_ ? 0 : 1;
      }
      return CompareText(value, text_, Options.CaseInsensitive);
    }
  }
}

// Compares the left text, cut to the length of the right one, with the right one. Numbers and dates
// are compared as text.
int TKRVExprNodeComparison::CompareBeginning() {
  TKRVVariant text = Children[0]->GetValue();
  text.ReadAsText();
  if (!text.IsString()) text.ConvertToType(BaseType::String);
  const TKRVVariant& beginning = Children[1]->GetValue();
  const bool isPartial = text.GetStringLength() >= beginning.GetStringLength();
  return Options.CaseInsensitive ? text.CompareInAnyCase(beginning, isPartial)
                                 : text.Compare(beginning, false, isPartial);
}

TTruth TKRVExprNodeComparison::GetTruth() {
  if (quick_ != Quick::None) {
    const std::byte* record = *column_->Record;
    if (!record || IsBitSet(column_->FieldNo, record)) return TTruth::False;
    return ToTruth(Holds(quickOp_, CompareQuickly(record)));
  }
  if (Options.PartialCompare && Children[1]->IsNull()) return ToTruth(Holds(Operator, 0));
  const TKRVVariant& left = Children[0]->GetValue();
  if (left.IsNull()) return TTruth::False;
  const TKRVVariant& right = Children[1]->GetValue();
  if (right.IsNull()) return TTruth::False;
  if (Options.PartialCompare) return ToTruth(Holds(Operator, CompareBeginning()));
  return ToTruth(Holds(
      Operator, Options.CaseInsensitive ? left.CompareInAnyCase(right) : left.Compare(right)));
}

TTruth TKRVExprNodeQuantified::GetTruth() {
  return ToTruth(subquery_->Compares(Children[0]->GetValue(), Operator, quantifier_));
}

TTruth TKRVExprNodeSubqueryTest::GetTruth() {
  switch (Operator) {
    case TKRVExprOperator::In:
      return ToTruth(subquery_->Contains(Children[0]->GetValue()));
    case TKRVExprOperator::NotIn:
      return ToTruth(!subquery_->Contains(Children[0]->GetValue()));
    default:
      return ToTruth(subquery_->HasRows());
  }
}

void TKRVExprNodeBoolean::Bind(const TKRVScope& scope) {
  TKRVExprNodeCondition::Bind(scope);
  order_.clear();
  early_ = 0;
  if (Operator != TKRVExprOperator::And && Operator != TKRVExprOperator::Or) return;
  if (Operator == TKRVExprOperator::And) {
    const auto numbered =
        std::ranges::stable_partition(Children, [](const Ptr& c) { return !HasRowNumber(*c); });
    firstNumbered_ = numbered.empty() ? SIZE_MAX : Children.size() - numbered.size();
  }
  if (TKRVExpression::CountsRowsIn(*this)) return;
  std::vector<Pace> paces;
  for (const Ptr& child : Children) paces.push_back(PaceOf(*child));
  early_ = paces.size() - std::ranges::count(paces, std::ranges::max(paces));
  if (early_ == 0) return;
  order_.resize(paces.size());
  std::iota(order_.begin(), order_.end(), size_t{0});
  std::ranges::stable_sort(order_, {}, [&](size_t child) { return paces[child]; });
}

// Evaluates operand `i` of the order. When a quick operand fails, an operand written before it may
// be there to exclude such rows. So from now on the failed one is evaluated with the slow operands,
// in the order in which they are written.
TTruth TKRVExprNodeBoolean::AskNext(size_t i) {
  while (i < early_) {
    try {
      return Children[order_[i]]->GetTruth();
    } catch (const EKRVException&) {
      const auto failed = order_.begin() + static_cast<ptrdiff_t>(i);
      std::rotate(failed, failed + 1, order_.end());
      --early_;
      std::sort(order_.begin() + static_cast<ptrdiff_t>(early_), order_.end());
    }
  }
  return Children[order_.empty() ? i : order_[i]]->GetTruth();
}

TTruth TKRVExprNodeBoolean::GetTruth() {
  switch (Operator) {
    case TKRVExprOperator::Not:
      return Opposite(Children[0]->GetTruth());
    case TKRVExprOperator::And:
    case TKRVExprOperator::Or: {
      // One child can decide alone; otherwise an Unknown one does.
      const TTruth decisive = Operator == TKRVExprOperator::Or ? TTruth::True : TTruth::False;
      TTruth result = Opposite(decisive);
      for (size_t i = 0; i < Children.size(); ++i) {
        if (i == firstNumbered_ && result == TTruth::Unknown) break;  // the row is out already
        const TTruth truth = AskNext(i);
        if (truth == decisive) return truth;
        if (truth == TTruth::Unknown) result = truth;
      }
      return result;
    }
    case TKRVExprOperator::Between:
      return IsBetween();
    case TKRVExprOperator::NotBetween:
      return Opposite(IsBetween());
    case TKRVExprOperator::IsNull:
      return ToTruth(Children[0]->IsNull());
    case TKRVExprOperator::IsNotNull:
      return ToTruth(!Children[0]->IsNull());
    default:
      throw EKRVException::CreateFmt(errors::ConditionOperatorUnknown, "Unknown operator: '%s'",
                                     OperatorToString(Operator));
  }
}

TTruth TKRVExprNodeBoolean::IsBetween() {
  const TKRVVariant& value = Children[0]->GetValue();
  const TKRVVariant& low = Children[1]->GetValue();
  const TKRVVariant& high = Children[2]->GetValue();
  if (value.IsNull() || low.IsNull() || high.IsNull()) return TTruth::Unknown;
  return ToTruth(value.Compare(low, true) >= 0 && value.Compare(high, true) <= 0);
}

void TKRVExprNodeUnlessItFails::Bind(const TKRVScope& scope) {
  TKRVExprNodeCondition::Bind(scope);
  hasFailed_ = false;
}

TTruth TKRVExprNodeUnlessItFails::GetTruth() {
  if (hasFailed_) return TTruth::True;
  try {
    return Children[0]->GetTruth();
  } catch (const EKRVException&) {
    hasFailed_ = true;
    return TTruth::True;
  }
}

void TKRVExprNodeLike::Bind(const TKRVScope& scope) {
  TKRVExprNodeCondition::Bind(scope);
  isConstant_ = IsConstant(*Children[1]);
  isPrepared_ = false;
}

// Keeps a search for a long pattern short: "%%" is reduced to "%", which means the same, and texts that are shorter
// than the pattern without its "%" are never compared.
void TKRVExprNodeLike::PreparePattern() {
  isPrepared_ = true;
  shortest_ = 0;
  prepared_ = Children[1]->GetValue();
  prepared_.ReadAsText();
  if (prepared_.IsNull() || !prepared_.IsString()) return;
  pattern_ = prepared_.GetAsWideString();
  const auto repeated =
      std::ranges::unique(pattern_, [](char16_t a, char16_t b) { return a == u'%' && b == u'%'; });
  pattern_.erase(repeated.begin(), repeated.end());
  prepared_.SetAsWideString(pattern_);
  shortest_ = std::ssize(pattern_) - std::ranges::count(pattern_, u'%');
}

TTruth TKRVExprNodeLike::GetTruth() {
  const TKRVVariant& given = Children[0]->GetValue();
  if (isConstant_ && !isPrepared_) PreparePattern();
  const TKRVVariant& givenPattern = isPrepared_ ? prepared_ : Children[1]->GetValue();
  if (given.IsNull() || givenPattern.IsNull()) return TTruth::Unknown;
  const auto answer = [this](bool matches) {
    return ToTruth(matches == (Operator == TKRVExprOperator::Like));
  };
  if (given.IsString() && given.GetStringLength() < shortest_) return answer(false);
  if (given.HasNarrowText() && givenPattern.HasNarrowText())
    return answer(MatchLikePattern(given.Text(), givenPattern.Text(), IgnoresCase));

  TKRVVariant rooms[2];
  const TKRVVariant& value = AsText(given, rooms[0]);
  const TKRVVariant& pattern = AsText(givenPattern, rooms[1]);
  const BaseType common = GetCommonBaseDataType(value.DataType(), pattern.DataType());
  if (!IsBaseStringType(common)) {
    throw EKRVException::CreateFmt(errors::TextArgumentExpected,
                                   "Not string argument in function '%s'", "LIKE");
  }
  if (!IsBaseWideStringType(common))
    return answer(
        MatchLikePattern(value.GetAsNarrowText(), pattern.GetAsNarrowText(), IgnoresCase));
  value.GetAsWideString(text_);
  if (!isPrepared_ || !pattern.IsString()) pattern.GetAsWideString(pattern_);
  return answer(MatchLikePatternWide(text_, pattern_, IgnoresCase));
}

}  // namespace krv
