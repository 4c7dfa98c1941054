// Conditions, by recursive descent. The operand of a predicate is read once; what follows it tells
// which predicate it is.

#include "expression_parser.h"

#include "expr_conditions.h"
#include "expr_in_list.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

namespace {

// Gives None for a token of another type and for a text that is no comparison, so a caller may
// probe the current token before deciding what it is.
TKRVExprOperator ComparisonOf(const TToken& token) {
  using enum TKRVExprOperator;
  if (token.TokenType != tktString) return None;
  const std::string_view text = token.Text;
  if (text == "=") return Equal;
  if (text == "<>") return NotEqual;
  if (text == ">") return Greater;
  if (text == "<") return Less;
  if (text == ">=") return GreaterOrEqual;
  if (text == "<=") return LessOrEqual;
  return None;
}

// Null stands both for a missing node and for a node that is no constant. The node keeps ownership
// of what is returned.
TKRVExprNodeConst* AsConstant(const TKRVExprNode::Ptr& node) {
  return node ? node->AsConst() : nullptr;
}

// A constant is judged by its value and other nodes by their class: TRUE is a condition, while 5
// or 'x' is not. ParseConditionPrimary relies on this to tell what a parenthesis held.
bool IsCondition(const TKRVExprNode& node) {
  const auto* const constant = dynamic_cast<const TKRVExprNodeConst*>(&node);
  return constant ? constant->Value.DataType() == BaseType::Logical
                  : dynamic_cast<const TKRVExprNodeCondition*>(&node) != nullptr;
}

// The type is checked before the text is read, so a number or NULL carries no marker. A lone '*'
// does carry one.
bool HasPartialMarker(const TKRVExprNode::Ptr& node) {
  const TKRVExprNodeConst* const constant = AsConstant(node);
  return constant && !constant->Value.IsNull() && constant->Value.IsString() &&
         constant->Value.GetAsString().ends_with('*');
}

// Takes the asterisk from the end of a text constant.
bool StripPartialMarker(const TKRVExprNode::Ptr& node) {
  // The check precedes the change, so a result of false leaves the constant as it was. One
  // asterisk goes: 'SM*' becomes 'SM'.
  if (!HasPartialMarker(node)) return false;
  TKRVVariant& value = node->AsConst()->Value;
  std::string text = value.GetAsString();
  text.pop_back();
  value.SetAsString(text);
  return true;
}

}  // namespace

// Leaves whatever follows the condition to the caller. An empty text is refused here, with a
// message of its own.
TKRVExprNode::Ptr TKRVExpressionParser::ParseCondition() {
  LoadToken();
  if (Is(tktNone))
    FailAt(errors::ConditionEndsEarly, "Unexpected end of SQL command found at line %d, column %d");
  return ParseOr();
}

// With mayBeValue, which ParseConditionPrimary sets behind a parenthesis, the result may be a
// plain value instead of a condition. This holds for the first operand alone, since what follows
// OR or AND must be a condition.
TKRVExprNode::Ptr TKRVExpressionParser::ParseOr(bool mayBeValue) {
  // Parentheses come back through ParseOr, so holding the guard during the whole call makes it
  // count their depth.
  const TNesting nesting(*this);
  Ptr first = ParseAnd(mayBeValue);
  if (!Is(Keyword::Or)) return first;
  // One node takes the whole chain: a = 1 OR b = 2 OR b = 3 gives three children, not nested
  // pairs.
  auto node = std::make_unique<TKRVExprNodeBoolean>(TKRVExprOperator::Or, std::move(first));
  while (Accept(Keyword::Or)) node->Children.push_back(ParseAnd(false));
  return node;
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseAnd(bool mayBeValue) {
  Ptr first = ParseNot(mayBeValue);
  if (!Is(Keyword::And)) return first;
  auto node = std::make_unique<TKRVExprNodeBoolean>(TKRVExprOperator::And);
  // Lifts the operands of a parenthesized AND into this node: a = 1 AND (b = 2 AND f = 3) has
  // three children. Code that handles the children one by one, such as TakeConditions, then
  // reaches the inner ones too.
  const auto add = [&node](Ptr condition) {
    if (condition->Operator != TKRVExprOperator::And) {
      node->Children.push_back(std::move(condition));
      return;
    }
    for (Ptr& child : condition->Children) node->Children.push_back(std::move(child));
  };
  add(std::move(first));
  while (Accept(Keyword::And)) add(ParseNot(false));
  return node;
}

// NOT covers one test and binds closer than AND, so NOT a = 1 AND b = 2 negates just the first
// comparison.
TKRVExprNode::Ptr TKRVExpressionParser::ParseNot(bool mayBeValue) {
  const bool isNegated = Accept(Keyword::Not);
  Ptr test = ParseTest(mayBeValue && !isNegated);
  if (!isNegated) return test;
  return std::make_unique<TKRVExprNodeBoolean>(TKRVExprOperator::Not, std::move(test));
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseTest(bool mayBeValue) {
  using enum TKRVExprOperator;
  Ptr condition = ParseConditionPrimary(mayBeValue);
  // Null means that the text is no condition. The lexer is back at its beginning by then, so the
  // message names that place and not the token where reading stopped.
  if (!condition) {
    TToken next;
    // The hint suits a bare column such as flag. A name before a parenthesis, as in UPPER(name),
    // is a function call and gets none.
    const bool isColumn = IsName() && !Is(tktQuotedString) &&
                          !(Lexer.PeekNextToken(next) && next.TokenType == tktLeftParenthesis);
    FailAtValue(errors::ConditionExpected,
                std::string("Boolean expression expected, but '%s' found at line %d, column %d") +
                    (isColumn ? ". A column is compared, as in paid = TRUE or stock <> 0" : ""));
  }
  // IS NULL behind a value has been taken by ParsePredicate, so this IS asks about the truth of a
  // finished condition.
  if (!Accept(Keyword::Is)) return condition;
  bool isNegated = Accept(Keyword::Not);
  if (Accept(Keyword::Unknown)) {
    return std::make_unique<TKRVExprNodeBoolean>(isNegated ? IsNotNull : IsNull,
                                                 std::move(condition));
  }
  // FALSE flips the negation: IS FALSE becomes NOT, and IS NOT FALSE flips twice and returns the
  // condition itself.
  if (Accept(Keyword::False)) {
    isNegated = !isNegated;
  } else if (!Accept(Keyword::True)) {
    FailExpecting(errors::TruthValueExpected, "TRUE, FALSE or UNKNOWN");
  }
  if (!isNegated) return condition;
  return std::make_unique<TKRVExprNodeBoolean>(Not, std::move(condition));
}

// Whether a truth value in front of this token is an operand, as in TRUE = paid or :paid IS NULL, and
// not a condition.
bool TKRVExpressionParser::IsAtPredicate() const {
  if (ComparisonOf(Token) != TKRVExprOperator::None) return true;
  const auto isNamed = [](const TToken& token) {
    return IsReservedWord(token, Keyword::In) || IsReservedWord(token, Keyword::Between) ||
           IsReservedWord(token, Keyword::Like);
  };
  TToken next;
  // Looks ahead by position without moving the lexer, so the caller can go on from the current
  // token whatever the answer is.
  size_t position = Lexer.GetPosition() + 1;
  Lexer.TokenAt(position, next);
  if (Is(Keyword::Not)) return isNamed(next);
  if (!Is(Keyword::Is)) return isNamed(Token);
  // Steps over NOT to tell IS NOT NULL, which takes an operand, from IS NOT TRUE, which is left to
  // ParseTest.
  if (IsReservedWord(next, Keyword::Not)) Lexer.TokenAt(++position, next);
  return IsReservedWord(next, Keyword::Null);
}

// A parenthesis opens a condition, as in (a = 1 OR b = 2), or a value, as in (a + b) * 2 > 3. Its
// content is read only once, and then shows which it is.
TKRVExprNode::Ptr TKRVExpressionParser::ParseConditionPrimary(bool mayBeValue) {
  // A parenthesis around a query is a value, so it goes to ParsePredicate with the other operands.
  if (!Is(tktLeftParenthesis) || IsQueryExpression(Lexer.GetPosition() + 1)) {
    if (Ptr literal = ParseBooleanLiteral())
      return IsAtPredicate() ? ParsePredicate(std::move(literal), mayBeValue) : std::move(literal);
    if (Is(Keyword::Exists)) return ParseExists();
    return ParsePredicate(nullptr, mayBeValue);
  }
  const size_t start = Lexer.GetPosition();
  NextToken();
  Ptr inner = ParseOr(true);
  Expect(tktRightParenthesis, errors::ConditionClosing);
  // A logical constant before a predicate is an operand after all, as in (TRUE) = flag.
  if (IsCondition(*inner) && !(inner->AsConst() && IsAtPredicate())) return inner;
  Ptr condition = ParsePredicate(ParseValue(std::move(inner)), mayBeValue);
  // ParsePredicate has gone back merely to the end of the value it was given. Going on to the
  // parenthesis makes the error for (a + b) name column 1.
  if (!condition) GoTo(start);
  return condition;
}

// Begins with `value`, or reads that first. Null when the text is no predicate.
TKRVExprNode::Ptr TKRVExpressionParser::ParsePredicate(Ptr value, bool mayBeValue) {
  using enum TKRVExprOperator;
  const size_t start = Lexer.GetPosition();
  if (!value) value = ParseValue();
  // In a parenthesis, a value right before the closing one is handed back, so that the caller can
  // continue it, as in (a + b) * 2 > 3.
  if (!value || (mayBeValue && Is(tktRightParenthesis))) return value;
  if (const TKRVExprOperator op = ComparisonOf(Token); op != None) {
    NextToken();
    return ParseComparison(std::move(value), op);
  }
  if (Accept(Keyword::Is)) {
    const bool isNegated = Accept(Keyword::Not);
    Expect(Keyword::Null, errors::ConditionExpected);
    return std::make_unique<TKRVExprNodeBoolean>(isNegated ? IsNotNull : IsNull, std::move(value));
  }
  const bool isNegated = Accept(Keyword::Not);
  if (Accept(Keyword::Like)) {
    return std::make_unique<TKRVExprNodeLike>(isNegated ? NotLike : Like, std::move(value),
                                              ParseOperand(), options_.CaseInsensitive);
  }
  if (Accept(Keyword::Between)) {
    // An operand ends before AND, so the first AND belongs to BETWEEN and a second one is left to
    // ParseAnd. The lower bound has its own statement because C++ does not fix the order in which
    // arguments are evaluated.
    Ptr low = ParseOperand();
    Expect(Keyword::And, errors::ConditionExpected);
    return std::make_unique<TKRVExprNodeBoolean>(isNegated ? NotBetween : Between, std::move(value),
                                                 std::move(low), ParseOperand());
  }
  if (Accept(Keyword::In)) return ParseInList(std::move(value), isNegated);
  if (isNegated) FailExpecting(errors::ConditionExpected, "LIKE, BETWEEN or IN");
  // An unknown operator, such as "!=".
  if (Is(tktString) || Is(tktDot))
    Fail(errors::ConditionExpected, "Unexpected token '%s' found at line %d, column %d");
  // Restores the position, so that ParseTest reports the operand and not what follows it.
  GoTo(start);
  return nullptr;
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseOperand() {
  Ptr value = ParseValue();
  if (!value) FailAtOperand();
  return value;
}

void TKRVExpressionParser::FailAtOperand() const {
  FailAtValue(errors::ConditionExpected,
              "Expression expected, but '%s' found at line %d, column %d");
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseComparison(Ptr left, TKRVExprOperator op) {
  const bool isAll = Accept(Keyword::All);
  if (isAll || Accept(Keyword::Any) || Accept(Keyword::Some)) {
    auto subquery = ParseSubquery(false);
    if (!subquery) FailExpecting(errors::ConditionExpected, "SELECT");
    return std::make_unique<TKRVExprNodeQuantified>(
        op, isAll ? TKRVQuantifier::All : TKRVQuantifier::Any, std::move(left),
        std::move(subquery));
  }

  Ptr right = ParseOperand();
  // A copy, because PartialCompare is decided for this comparison: it stays set if an asterisk was
  // found.
  TComparisonOptions options = options_;
  if (options.PartialCompare) {
    // Brings the asterisk to the right: 'SN*' > name becomes name < 'SN'. The operator must be
    // mirrored with the swap.
    if (HasPartialMarker(left)) {
      std::swap(left, right);
      op = MirrorComparison(op);
    }
    options.PartialCompare = StripPartialMarker(right);
  }
  // "name = NULL" is a common mistake, and taken as "name IS NULL". A parameter without a value says so only beside a
  // column: "TRIM(name) = :name" finds nothing then.
  const bool isEquality = op == TKRVExprOperator::Equal || op == TKRVExprOperator::NotEqual;
  if (isEquality && !options.PartialCompare) {
    // Tries both sides, so NULL <> a becomes a IS NOT NULL as well. The constant is dropped.
    for (auto [tested, other] : {std::pair(&left, &right), std::pair(&right, &left)}) {
      const TKRVExprNodeConst* constant = AsConstant(*other);
      if (constant && constant->Value.IsNull() &&
          ((*tested)->AsField() || constant->IsWrittenNull)) {
        return std::make_unique<TKRVExprNodeBoolean>(
            op == TKRVExprOperator::Equal ? TKRVExprOperator::IsNull : TKRVExprOperator::IsNotNull,
            std::move(*tested));
      }
    }
  }
  return std::make_unique<TKRVExprNodeComparison>(op, std::move(left), std::move(right), options);
}

// The commas of the list may be left out.
TKRVExprNode::Ptr TKRVExpressionParser::ParseInList(Ptr value, bool isNegated) {
  const TKRVExprOperator op = isNegated ? TKRVExprOperator::NotIn : TKRVExprOperator::In;
  if (!Is(tktLeftParenthesis)) FailExpecting(errors::ConditionExpected, "(");
  // Peeks, because ParseSubquery starts at the parenthesis itself.
  TToken next;
  Lexer.PeekNextToken(next);
  if (IsReservedWord(next, Keyword::Select)) {
    return std::make_unique<TKRVExprNodeSubqueryTest>(op, std::move(value), ParseSubquery(false));
  }
  NextToken();
  auto node = std::make_unique<TKRVExprNodeInList>(op, std::move(value));
  // Reads at least one operand, so an empty list fails. Without a comma or closing parenthesis the
  // next operand follows directly, as in (1 2 3); after a comma one is required.
  do node->Children.push_back(ParseOperand());
  while (Accept(tktComma) || !Accept(tktRightParenthesis));
  return node;
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseExists() {
  NextToken();
  const bool isQuery =
      Is(Keyword::Select) || (Is(tktLeftParenthesis) && IsQueryExpression(Lexer.GetPosition() + 1));
  if (!isQuery) FailExpecting(errors::ConditionExpected, "SELECT");
  const bool hasParenthesis = Accept(tktLeftParenthesis);
  if (!host_)
    Fail(errors::FilterWithSubquery,
         "A filter cannot hold a subquery: '%s' found at line %d, column %d");
  auto subquery = host_->ParseSubquery(Lexer, false, false);
  // The host has moved the lexer, so the current token must be loaded anew before the closing
  // parenthesis is checked.
  LoadToken();
  if (hasParenthesis) Expect(tktRightParenthesis, errors::ConditionClosing);
  return std::make_unique<TKRVExprNodeSubqueryTest>(TKRVExprOperator::Exists, nullptr,
                                                    std::move(subquery));
}

void TKRVExpressionParser::RequireArgument(const Ptr& argument, int code,
                                           std::string_view function) const {
  if (argument) return;
  throw EKRVException::CreateFmt(
      code, "Argument expected for function '%s' at line %d, column %d" + GetValueHint(), function,
      Token.LineNum, Token.ColumnNum);
}

}  // namespace krv
