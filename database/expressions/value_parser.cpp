// Values. Whether "a + b" adds or joins text shows only later, at "a + b + 'x'" or
// "a + b || c". So the factors are read into a flat list first, and become nodes when the list is
// complete: nothing is read twice.

#include <charconv>
#include <utility>

#include "expr_conditions.h"
#include "expr_values.h"
#include "expression_parser.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

namespace {

// False for a node that is not a constant: a field or a subquery passes as a possible number, and
// only a known value can rule that out.
bool IsNonNumericConstant(const TKRVExprNode& node) {
  const auto* constant = dynamic_cast<const TKRVExprNodeConst*>(&node);
  return constant && !constant->Value.IsNumeric();
}

std::unique_ptr<TKRVExprNodeConst> MakeConstant(TKRVVariant value) {
  return std::make_unique<TKRVExprNodeConst>(std::move(value));
}

}  // namespace

// A factor with the operator and the sign before it.
struct TKRVExpressionParser::TItem {
  char op;         // '+' before a sum's term, '*' or '/' before another factor of it
  bool isNegated;  // by a minus
  // An item where this is false is the last one that ReadItems stores, because text ends the
  // arithmetic.
  bool isNumeric;
  bool joinsText;     // can be a part of a concatenation
  size_t opPosition;  // where the operator stands
  Ptr node;
};

// Tokens behind the value are not checked here; they stay for the caller.
TKRVExprNode::Ptr TKRVExpressionParser::ParseExpression() {
  LoadToken();
  if (Is(tktNone))
    FailAt(errors::ValueEndsEarly, "Unexpected end of SQL command found at line %d, column %d");
  return ParseValue();
}

// Tries a sum first, then a concatenation made from the same items. The code behind GoTo is
// reached only when no factor starts here, since a concatenation that has begun either succeeds or
// throws. `first` is a primary that was already parsed and stands in for the first factor.
TKRVExprNode::Ptr TKRVExpressionParser::ParseValue(Ptr first) {
  // Fast path for the usual value of an INSERT: a literal alone.
  if (!first && (Is(tktInt) || Is(tktFloat) || Is(tktQuotedString))) {
    TToken next;
    Lexer.PeekNextToken(next);
    // The token behind the literal decides: in (1 + 2) it is an operator, so the 1 has to take the
    // full path. Parameters are not on the fast path, as ParseLiteral refuses some of them.
    if (next.TokenType == tktComma || next.TokenType == tktRightParenthesis) return ParseLiteral();
  }
  const TNesting nesting(*this);
  const size_t start = Lexer.GetPosition();
  std::vector<TItem> items;
  const TItemsEnd end = ReadItems(items, std::move(first));
  if (end == TItemsEnd::Sum) return MakeSum(items);
  if (Ptr text = MakeConcatenation(items, end)) return text;
  GoTo(start);
  if (Ptr literal = ParseBooleanLiteral()) return literal;
  return ParseMimeToBin();
}

// Gives null, with the position restored, when the text is a concatenation such as a || b or when
// no factor starts here. The caller can then try another reading. An operator without an operand
// still throws.
TKRVExprNode::Ptr TKRVExpressionParser::ParseNumber() {
  const TNesting nesting(*this);
  const size_t start = Lexer.GetPosition();
  std::vector<TItem> items;
  if (ReadItems(items) == TItemsEnd::Sum) return MakeSum(items);
  GoTo(start);
  return nullptr;
}

// With an empty item list MakeConcatenation reads the parts itself, and '+' joins from the start:
// a + b becomes a concatenation here, but a sum in ParseNumber. The position is restored when the
// first factor is not text.
TKRVExprNode::Ptr TKRVExpressionParser::ParseText() {
  const TNesting nesting(*this);
  const size_t start = Lexer.GetPosition();
  std::vector<TItem> items;
  if (Ptr text = MakeConcatenation(items, TItemsEnd::Concatenation)) return text;
  GoTo(start);
  return nullptr;
}

// Reads factors for as long as they can make a sum of products. The result is Concatenation when a
// factor was text or "||" follows, and Nothing when no factor starts here.
TKRVExpressionParser::TItemsEnd TKRVExpressionParser::ReadItems(std::vector<TItem>& items,
                                                                Ptr first) {
  char op = '+';
  while (true) {
    const size_t opPosition = Lexer.GetPosition();
    if (!items.empty()) {
      if (IsSymbol("||")) return TItemsEnd::Concatenation;
      if (IsSymbol("*") || IsSymbol("/")) {
        op = Token.Text.front();
        NextToken();
      } else if (IsSymbol("+") || IsSymbol("-")) {
        // The operator is not consumed here. The sign loop reads it, so a - b yields a second term
        // with isNegated set, and a later term has at least one sign.
        op = '+';
      } else {
        return TItemsEnd::Sum;
      }
    }
    // The sign of a sum's term is the operator before it; the factor may have one of its own.
    bool isNegated = false;
    size_t signs = 0;
    for (; !first && (IsSymbol("-") || IsSymbol("+")); ++signs, NextToken()) {
      isNegated ^= IsSymbol("-");
    }
    // Kept apart because the literal branch clears isNegated, while a term with a minus must still
    // be refused as a part of a text.
    const bool hasMinus = isNegated;
    TFactor factor;
    if (first) {
      factor = MakeFactor(std::move(first));
    } else if (isNegated && Is(tktInt)) {
      // The literal takes the minus itself, since the digits of -9223372036854775808 are out of
      // range without it. The exchange clears the flag, or MakeSum would negate the number a
      // second time.
      factor = MakeFactor(ParseLiteral(std::exchange(isNegated, false)));
      // True for the constant in a - 5, false for a leading -5 and for a * -5.
      factor.node->AsConst()->IsTaken = op == '+' && !items.empty();
    } else {
      factor = ParseFactor();
    }
    if (!factor.node) {
      // Nothing is reported only while no sign or operator has been consumed. After one of them a
      // missing operand is an error.
      if (signs == 0 && items.empty()) return TItemsEnd::Nothing;
      FailAtOperand();
    }
    const bool isNumeric = factor.isNumeric;
    // Apart from the one '+' that separates it from the part before, a part of a text has no sign.
    // In a + +b the second item counts two signs and is refused, and so is +a at the start.
    const bool joinsText =
        factor.isText && op == '+' && !hasMinus && signs == (items.empty() ? 0 : 1);
    items.push_back({op, isNegated, isNumeric, joinsText, opPosition, std::move(factor.node)});
    // After a + b + 'x' the list holds three items, and MakeConcatenation goes on behind 'x'.
    if (!isNumeric) return TItemsEnd::Concatenation;
  }
}

// Needs at least one item, as ReadItems guarantees with Sum, and takes the nodes out of the items.
// For a - b * c / d the terms become a and ((-b) * c) / d.
TKRVExprNode::Ptr TKRVExpressionParser::MakeSum(std::vector<TItem>& items) const {
  std::vector<Ptr> terms;
  size_t quotients = 0;  // they nest to the left
  for (TItem& item : items) {
    Ptr factor = std::move(item.node);
    if (item.isNegated) {
      factor =
          std::make_unique<TKRVExprNodeArithmetic>(TKRVExprOperator::Negate, std::move(factor));
    }
    if (item.op == '+') {
      terms.push_back(std::move(factor));
      continue;
    }
    // Counted over the whole sum, not for each term. The terms themselves become children of one
    // node, so a long sum does not nest.
    if (++quotients > kMaxNesting) FailAt(errors::NestingTooDeep, kTooDeep);
    const auto op = item.op == '*' ? TKRVExprOperator::Multiply : TKRVExprOperator::Divide;
    // There is a term to extend, because the first item has the operator '+'.
    terms.back() =
        std::make_unique<TKRVExprNodeArithmetic>(op, std::move(terms.back()), std::move(factor));
  }
  if (terms.size() == 1) return std::move(terms[0]);
  auto sum = std::make_unique<TKRVExprNodeArithmetic>(TKRVExprOperator::Sum);
  sum->Children = std::move(terms);
  return sum;
}

// Joins the parts in `items` and, when `end` is Concatenation, those that follow in the text.
TKRVExprNode::Ptr TKRVExpressionParser::MakeConcatenation(std::vector<TItem>& items,
                                                          TItemsEnd end) {
  std::vector<Ptr> parts;
  // Several items can only have been separated by '+': another operator leaves joinsText false,
  // and the loop below throws.
  bool hasPlus = items.size() > 1;
  for (TItem& item : items) {
    if (!item.joinsText) FailAtMixture(item);
    parts.push_back(std::move(item.node));
  }
  // Without any part yet, the first pass reads one with no operator before it.
  while (end == TItemsEnd::Concatenation && (parts.empty() || IsSymbol("||") || IsSymbol("+"))) {
    if (!parts.empty()) {
      hasPlus |= IsSymbol("+");
      NextToken();
    }
    // A copy, because ParseFactor moves Token on and the error has to name the place where the
    // part began.
    const TToken start = Token;
    TFactor factor = ParseFactor();
    if (!factor.isText) {
      // ParseFactor may have consumed tokens by now, so ParseText goes back to its start.
      if (parts.empty()) break;
      if (!factor.node) FailAtOperand();
      FailAtText(start);
    }
    parts.push_back(std::move(factor.node));
  }
  if (parts.empty()) return nullptr;
  if (parts.size() == 1) return std::move(parts[0]);
  auto joined = std::make_unique<TKRVExprNodeStringFunction>(TKRVExprOperator::Concatenate);
  joined->Children = std::move(parts);
  joined->HasPlus = hasPlus;
  return joined;
}

// Throws for a factor that can't be part of a concatenation: a text that an operator takes for a
// number, as in 2 * 'x', or a number's function or product before "||".
void TKRVExpressionParser::FailAtMixture(const TItem& item) {
  // Makes the operator the current token, so that the message names it: the '*' in 2 * 'x'. For a
  // first item such as ROUND(a) it is the function's name.
  GoTo(item.opPosition);
  if (item.isNumeric) FailAtText(Token);
  throw EKRVException::CreateFmt(errors::MultiplicationImpossible,
                                 "Not numeric argument in numeric operator '%s'%s", Token.Text,
                                 kTextHint);
}

void TKRVExpressionParser::FailAtText(const TToken& found) const {
  throw EKRVException::CreateFmt(errors::FunctionTextArgument,
                                 "String argument expected for function '%s', but '%s' found at "
                                 "line %d, column %d. Put a computed number in parentheses, as in "
                                 "'No. ' || (ROUND(a))",
                                 OperatorToString(TKRVExprOperator::Concatenate), found.Text,
                                 found.LineNum, found.ColumnNum);
}

TKRVExpressionParser::TFactor TKRVExpressionParser::MakeFactor(Ptr primary) {
  // Has to be computed before the return moves the node out of `primary`.
  const bool isNumeric = !IsNonNumericConstant(*primary);
  return {std::move(primary), isNumeric, true};
}

// The flags say where a factor fits. A numeric function is no text, so ROUND(a) || b fails, but in
// parentheses it is a primary, which MakeFactor accepts as text. A result without a node means
// that no factor starts here.
TKRVExpressionParser::TFactor TKRVExpressionParser::ParseFactor() {
  if (Ptr primary = ParsePrimary()) return MakeFactor(std::move(primary));
  if (Ptr function = ParseNumericFunction()) return {std::move(function), true, false};
  if (Ptr function = ParseStringFunction()) return {std::move(function), false, true};
  if (Ptr function = ParseDateFunction()) return {std::move(function), true, true};
  return {};
}

TKRVExprNode::Ptr TKRVExpressionParser::ParsePrimary() {
  switch (Token.TokenType) {
    case tktNone:
    case tktRightParenthesis:
    case tktComma:
    case tktDot:
      return nullptr;
    case tktQuotedString:
    case tktInt:
    case tktFloat:
    case tktParameter:
      return ParseLiteral();
    case tktLeftParenthesis: {
      // Asked before the parenthesis is consumed, because ParseSubquery expects to find it and
      // reads the closing one as well.
      if (IsQueryExpression(Lexer.GetPosition() + 1)) return ParseSubquery(true);
      NextToken();
      Ptr value = ParseOperand();
      Expect(tktRightParenthesis, errors::ConditionClosing);
      return value;
    }
    default:
      break;
  }
  // Comes before the tests for keywords, since a reserved word with a dot behind it names a table.
  // Without the dot ParseField declines, and SELECT or NULL reaches its own parser.
  if (Ptr field = ParseField()) return field;
  if (Is(Keyword::Select)) return ParseSubquery(true);
  if (Ptr null = ParseNull()) return null;
  if (Ptr aggregate = ParseAggregate()) return aggregate;
  if (Ptr choice = ParseCase()) return choice;
  return ParseCast();
}

// Gives null and consumes nothing for a parameter that holds a Boolean or a date. Other token
// types must not get here, as the default branch reads ParamValue.
TKRVExprNode::Ptr TKRVExpressionParser::ParseLiteral(bool isNegative) {
  TKRVVariant value;
  const char* const end = Token.Text.data() + Token.Text.size();
  switch (Token.TokenType) {
    case tktQuotedString:
      if (Token.ParamValue) {
        value = *Token.ParamValue;
      } else {
        value.Clear(BaseType::String);
        value.SetAsString(Token.Text);  // empty text stays null
      }
      break;
    case tktInt: {
      // The lowest number has no positive counterpart.
      uint64_t magnitude = 0;
      const auto parsed = std::from_chars(Token.Text.data(), end, magnitude);
      // The minus raises the limit by one, so 9223372036854775808 is accepted only as a negative
      // number.
      if (parsed.ec != std::errc() || magnitude > uint64_t{INT64_MAX} + isNegative) {
        Fail(errors::ConversionFailedForValue,
             "'%s' is out of range for LARGEINT at line %d, column %d");
      }
      // The subtraction is unsigned and wraps, so even the lowest number is negated without signed
      // overflow.
      const auto number = static_cast<int64_t>(isNegative ? 0 - magnitude : magnitude);
      // The size picks the type, with the sign already applied: 5 becomes Integer and 3000000000
      // becomes LargeInt.
      if (IsBetween(int64_t{INT32_MIN}, number, int64_t{INT32_MAX})) {
        value.Put(BaseType::Integer, static_cast<int32_t>(number));
      } else {
        value.Put(BaseType::LargeInt, number);
      }
      break;
    }
    case tktFloat: {
      double number = 0;
      const auto parsed = std::from_chars(Token.Text.data(), end, number);
      // from_chars stops at the first character that does not fit and still reports success, so
      // the end has to be compared too.
      if (parsed.ec != std::errc() || parsed.ptr != end) {
        Fail(errors::LiteralNotANumber, "'%s' is not a number, at line %d, column %d");
      }
      value.Put(BaseType::Float, number);
      break;
    }
    default: {
      const TKRVVariant& given = *Token.ParamValue;
      if (given.DataType() == BaseType::Logical || given.IsDateTime()) return nullptr;
      value = given;
    }
  }
  auto constant = MakeConstant(std::move(value));
  // These marks describe the current token and have to be set before NextToken replaces it.
  constant->IsWrittenNumber = Is(tktInt);
  constant->IsWrittenNull = Is(tktQuotedString) && constant->Value.IsNull();
  constant->HasDoubleQuotes = Token.HasDoubleQuotes;
  NextToken();
  return constant;
}

// Takes the Boolean parameters that ParseLiteral declines. ParseValue asks for it only after no
// factor was found.
TKRVExprNode::Ptr TKRVExpressionParser::ParseBooleanLiteral() {
  TKRVVariant value;
  if (Is(Keyword::True) || Is(Keyword::False)) {
    value.SetAsBoolean(Is(Keyword::True));
  } else if (Is(tktParameter) && Token.ParamValue->DataType() == BaseType::Logical) {
    value = *Token.ParamValue;
  } else {
    return nullptr;
  }
  NextToken();
  return MakeConstant(std::move(value));
}

// The null has the type Integer. IsWrittenNull marks it in the same way as an empty quoted text.
TKRVExprNode::Ptr TKRVExpressionParser::ParseNull() {
  if (!Accept(Keyword::Null)) return nullptr;
  auto constant = MakeConstant(TKRVVariant(BaseType::Integer));
  constant->IsWrittenNull = true;
  return constant;
}

// A reserved word can only name a table here: its column needs brackets.
TKRVExprNode::Ptr TKRVExpressionParser::ParseField() {
  if (!IsName() && !Is(tktReservedWord)) return nullptr;
  TToken next;
  Lexer.PeekNextToken(next);
  // A copy, since Token moves on to the field's name while the table's name is still needed.
  const TToken first = Token;
  if (next.TokenType == tktDot) {
    NextToken();
    NextToken();
    if (!IsName() && !Is(tktReservedWord) && !IsSymbol("*")) {
      Fail(errors::QualifiedFieldExpected,
           "Field name expected, but '%s' found at line %d, column %d");
    }
    auto field = std::make_unique<TKRVExprNodeField>(first.Text, Token.Text);
    NextToken();
    return field;
  }
  // A name before a parenthesis is a call, which is left to the other parsers.
  if (!IsName(first) || next.TokenType == tktLeftParenthesis) return nullptr;
  NextToken();
  return std::make_unique<TKRVExprNodeField>(std::string_view(), first.Text);
}

std::unique_ptr<TKRVExprNodeSubquery> TKRVExpressionParser::ParseSubquery(bool singleRow) {
  const bool hasParenthesis = Is(tktLeftParenthesis) && IsQueryExpression(Lexer.GetPosition() + 1);
  if (!hasParenthesis && !Is(Keyword::Select)) return nullptr;
  const TNesting nesting(*this);
  if (!host_)
    Fail(errors::FilterWithSubquery,
         "A filter cannot hold a subquery: '%s' found at line %d, column %d");
  if (hasParenthesis) NextToken();
  auto subquery = host_->ParseSubquery(Lexer, true, singleRow);
  // The host has read on with the same lexer, so Token must be brought up to date before the
  // closing parenthesis is checked.
  LoadToken();
  if (hasParenthesis) Expect(tktRightParenthesis, errors::ConditionClosing);
  return subquery;
}

}  // namespace krv
