/*
 * Evaluates the text functions and describes the columns that their results need. Bind notes
 * whether the arguments are constants; GetValue then picks the code for the operator, which leaves
 * its result in value_, where it stays for later calls if it is constant. Searching, cutting,
 * trimming and changing case pass the text through AsText first, so that bytes and large objects
 * are handled as text.
 */
#include <algorithm>

#include "code_page.h"
#include "expr_values.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "text_search.h"

namespace krv {

namespace {

// Removes blanks and control characters at the chosen ends.
template <class View>
View Trimmed(View text, bool atStart, bool atEnd) {
  const auto isBlank = [](auto c) {
    // char may be signed, and a letter such as byte 0xE9 would then be negative and pass for a
    // blank.
    return static_cast<std::make_unsigned_t<decltype(c)>>(c) <= ' ';
  };
  while (atStart && !text.empty() && isBlank(text.front())) text.remove_prefix(1);
  while (atEnd && !text.empty() && isBlank(text.back())) text.remove_suffix(1);
  return text;
}

// Throws for a sum like issued + '14', which would be 2026-05-1514. Beside other texts, joining is meant.
void RefuseDateWithJoinedNumber(std::span<const TKRVExprNode::Ptr> parts) {
  bool hasDate = false, hasNumber = false;
  for (const TKRVExprNode::Ptr& part : parts) {
    const BaseType type = TypeOf(*part);
    const TKRVExprNodeConst* const constant = part->AsConst();
    // Only a constant can be recognised as a number here. A text column makes the next line
    // return, since its values aren't known before evaluation.
    const bool isNumber = constant && !NumberFromText(constant->Value).IsNull();
    if (!isNumber && !IsBaseNumericType(type) && !IsBaseDateTimeType(type)) return;
    hasDate |= IsBaseDateTimeType(type);
    hasNumber |= isNumber;
  }
  if (!hasDate || !hasNumber) return;
  throw EKRVException(errors::AdditionImpossible,
                      "A '+' beside a text joins texts, and cannot reckon a date. Write numbers "
                      "without quotes, CAST(text AS INTEGER), or || to join");
}

}  // namespace

// The result refers to `value` or to `room`, so both have to outlive its use. The copy keeps the
// caller's value undecoded.
const TKRVVariant& AsText(const TKRVVariant& value, TKRVVariant& room) {
  if (!HoldsBytes(value.DataType())) return value;
  room = value;
  room.ReadAsText();
  return room;
}

bool IsConstant(TKRVExprNode& node) {
  const auto* const function = dynamic_cast<const TKRVExprNodeStringFunction*>(&node);
  return node.AsConst() || (function && function->IsConstant());
}

void TKRVExprNodeStringFunction::Bind(const TKRVScope& scope) {
  // The children come first, because a nested function has to know whether it is constant before
  // it is asked below: in 'a' || UPPER('b') both operands are.
  TKRVExprNode::Bind(scope);
  isConstant_ =
      std::ranges::all_of(Children, [](const Ptr& child) { return krv::IsConstant(*child); });
  isKnown_ = false;
  if (HasPlus) RefuseDateWithJoinedNumber(Children);
}

const TKRVVariant& TKRVExprNodeStringFunction::GetValue() {
  if (isKnown_) return value_;
  switch (Operator) {
    case TKRVExprOperator::Concatenate:
      Concatenate();
      break;
    case TKRVExprOperator::Length: {
      const TKRVVariant& argument = Children[0]->GetValue();
      // Binary values are measured in bytes. Wide text takes two bytes per unit, so 6 bytes count
      // as 3. Null has the length 0, not null.
      const bool isBinary = HoldsBytes(argument.DataType());
      size_t length = 0;
      if (!argument.IsNull()) {
        length = isBinary                   ? argument.Data().size()
                 : argument.HasNarrowText() ? argument.Text().size()
                 : argument.HasWideText()   ? argument.WideText().size() / 2
                                            : argument.GetAsNarrowText().size();
      }
      value_.Put(BaseType::Integer, static_cast<int32_t>(length));
      break;
    }
    case TKRVExprOperator::Position:
      FindPosition();
      break;
    case TKRVExprOperator::Substring:
      CutSubstring();
      break;
    default:
      ChangeText();
  }
  // Set only after the value was computed, so that an exception above leaves the next call to try
  // again.
  isKnown_ = isConstant_;
  return value_;
}

void TKRVExprNodeStringFunction::Concatenate() {
  value_ = Children[0]->GetValue();
  // The first value becomes text before a term is added, so 1 || 2 gives '12' and not 3.
  value_.ReadAsText();
  if (!value_.IsString()) value_.ConvertToType(BaseType::String);
  for (size_t i = 1; i < Children.size(); ++i) {
    AddTerm(value_, Children[i]->GetValue());
    // A NULL takes over the type of what follows: two numbers would be added up.
    if (!value_.IsString()) value_.ConvertToType(BaseType::String);
  }
}

void TKRVExprNodeStringFunction::FindPosition() {
  TKRVVariant rooms[2];
  const TKRVVariant& wanted = AsText(Children[0]->GetValue(), rooms[0]);
  const TKRVVariant& text = AsText(Children[1]->GetValue(), rooms[1]);
  // Null is an empty text.
  size_t position;
  if (wanted.IsString() && text.IsString() && wanted.GetStringLength() > text.GetStringLength()) {
    position = std::string::npos;
  } else if (wanted.HasWideText() || text.HasWideText()) {
    const auto read = [](const TKRVVariant& value) {
      return value.IsNull() ? std::u16string() : value.GetAsWideString();
    };
    position = FindText(read(text), read(wanted));
  } else {
    std::string converted[2];
    // The returned view may point into `room`, so each text needs a string of its own that lasts
    // until the search is over.
    const auto read = [](const TKRVVariant& value, std::string& room) -> std::string_view {
      if (value.IsNull()) return {};
      if (value.HasNarrowText()) return value.Text();
      return room = value.GetAsNarrowText();
    };
    position = FindText(read(text, converted[0]), read(wanted, converted[1]));
  }
  value_.Put(BaseType::Integer, static_cast<int32_t>(position + 1));  // npos gives 0
}

void TKRVExprNodeStringFunction::CutSubstring() {
  TKRVVariant room;
  const TKRVVariant& text = AsText(Children[0]->GetValue(), room);
  const TKRVVariant& first = Children[1]->GetValue();
  const TKRVVariant* const length = Children.size() > 2 ? &Children[2]->GetValue() : nullptr;
  if (first.IsNull() || (length && length->IsNull())) return value_.Clear(BaseType::String);
  // A start below 1 counts as 1 and doesn't shorten the part: SUBSTRING('abcdef', 0, 2) gives
  // 'ab'.
  const int64_t start = std::max(GetCount(first), 1);
  const int64_t count = length ? GetCount(*length) : INT32_MAX;
  value_.Clear(text.HasWideText() ? BaseType::WideString : BaseType::String);
  if (text.IsNull()) return;
  const auto cut = [&](auto whole) {
    // substr throws for a start beyond the end. With 'abc' and start 5, min(4, 3) gives 3 and the
    // result is empty.
    const size_t from = std::min(static_cast<size_t>(start - 1), whole.size());
    return whole.substr(from, static_cast<size_t>(count));
  };
  if (text.HasWideText()) {
    value_.SetAsWideString(cut(text.GetAsWideString()));
  } else {
    value_.SetAsNarrowText(cut(text.GetAsNarrowText()));
  }
}

void TKRVExprNodeStringFunction::ChangeText() {
  using enum TKRVExprOperator;
  TKRVVariant room;
  const TKRVVariant& argument = AsText(Children[0]->GetValue(), room);
  value_.Clear(argument.HasWideText() ? BaseType::WideString : BaseType::String);
  if (argument.IsNull()) return;
  const auto changed = [this](const auto& text) {
    using Text = std::decay_t<decltype(text)>;
    switch (Operator) {
      case Upper:
        return UpperCase(text);
      case Lower:
        return LowerCase(text);
      case Trim:
      case LTrim:
      case RTrim:
        // TRIM passes both tests, LTRIM only the first and RTRIM only the second. The view is
        // copied into a text of its own.
        return Text(Trimmed(std::basic_string_view<typename Text::value_type>(text),
                            Operator != RTrim, Operator != LTrim));
      default:
        throw EKRVException::CreateFmt(errors::TextOperatorUnknown, "Unknown operator: '%s'",
                                       OperatorToString(Operator));
    }
  };
  if (argument.HasWideText()) {
    value_.SetAsWideString(changed(argument.GetAsWideString()));
  } else {
    value_.SetAsNarrowText(changed(argument.GetAsNarrowText()));
  }
}

AdvancedType TKRVExprNodeStringFunction::GetDataType() const {
  switch (Operator) {
    case TKRVExprOperator::Length:
    case TKRVExprOperator::Position:
      return AdvancedType::Integer;
    case TKRVExprOperator::Substring: {
      const AdvancedType type = GetTextType({&Children[0], 1});
      // A part of a memo is a text when it is known to be short enough for a record.
      constexpr size_t kLongestPart = 2000;
      // SUBSTRING(memo, 1, 100) becomes a string type; with the length 2001, or one that isn't
      // constant, it stays a memo.
      const auto part = Children.size() > 2 ? GetConstantLength(*Children[2]) : std::nullopt;
      if (!part || *part > kLongestPart || !IsAdvancedBlobType(type)) return type;
      return AdvancedTypeToBaseType(type) == BaseType::Memo ? AdvancedType::String
                                                            : AdvancedType::WideString;
    }
    default:
      return GetTextType(Children);
  }
}

size_t TKRVExprNodeStringFunction::GetDataSize() {
  if (!IsAdvancedStringType(GetDataType())) return 0;
  if (Operator != TKRVExprOperator::Substring) return GetTextLength(Children);
  const size_t whole = GetTextLength({&Children[0], 1});
  const auto part = Children.size() > 2 ? GetConstantLength(*Children[2]) : std::nullopt;
  // For a memo this relies on GetDataType, which makes a string type of it only when the length is
  // a constant of at most 2000. Other texts report their whole length, even if the part is
  // shorter.
  return IsAdvancedBlobType(Children[0]->GetDataType()) ? *part : whole;
}

}  // namespace krv
