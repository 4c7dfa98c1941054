// SQL text to expression trees: conditions (WHERE a = 1 AND …) and values (a + 1).
#pragma once

#include "expression_host.h"
#include "token_reader.h"

namespace krv {

struct TFunction;

// Each operation reads from the lexer's current token and leaves the lexer on the first token that
// it didn't use. Each token is read once, whatever the expression; nesting is limited
// (NestingTooDeep).
class TKRVExpressionParser : private TKRVTokenReader {
 public:
  // Without a host, as in a filter, a subquery is an error (FilterWithSubquery).
  explicit TKRVExpressionParser(TKRVLexer& lexer, TKRVExpressionHost* host = nullptr,
                                TComparisonOptions options = {})
      : TKRVTokenReader(lexer), host_(host), options_(options) {}

  // Throws at the end of the statement (ConditionEndsEarly) and when no condition starts here
  // (ConditionExpected).
  TKRVExprNode::Ptr ParseCondition();
  // Throws at the end of the statement (ValueEndsEarly); null when no value starts here.
  TKRVExprNode::Ptr ParseExpression();

 private:
  using Ptr = TKRVExprNode::Ptr;

  // Conditions, from loose to tight (expression_parser.cpp). With `mayBeValue`, as behind an
  // opening parenthesis, a value may stand instead of the condition, if it is all that the
  // parentheses hold.
  Ptr ParseOr(bool mayBeValue = false);
  Ptr ParseAnd(bool mayBeValue);
  Ptr ParseNot(bool mayBeValue);
  Ptr ParseTest(bool mayBeValue);
  Ptr ParseConditionPrimary(bool mayBeValue);
  bool IsAtPredicate() const;
  Ptr ParsePredicate(Ptr value, bool mayBeValue);
  Ptr ParseOperand();  // a value that must be there
  [[noreturn]] void FailAtOperand() const;
  Ptr ParseComparison(Ptr left, TKRVExprOperator op);
  Ptr ParseInList(Ptr value, bool isNegated);
  Ptr ParseExists();

  // Values (value_parser.cpp).
  struct TFactor {
    Ptr node;
    bool isNumeric = false;  // fits into sums and products
    bool isText = false;     // fits into concatenations
  };
  struct TItem;
  Ptr ParseValue(Ptr first = nullptr);  // with `first`, continues behind this first factor
  Ptr ParseNumber();
  Ptr ParseText();
  enum class TItemsEnd : uint8_t { Sum, Concatenation, Nothing };
  TItemsEnd ReadItems(std::vector<TItem>& items, Ptr first = nullptr);
  Ptr MakeSum(std::vector<TItem>& items) const;
  Ptr MakeConcatenation(std::vector<TItem>& items, TItemsEnd end);
  [[noreturn]] void FailAtMixture(const TItem& item);
  [[noreturn]] void FailAtText(const TToken& found) const;
  static TFactor MakeFactor(Ptr primary);
  TFactor ParseFactor();
  Ptr ParsePrimary();
  Ptr ParseLiteral(bool isNegative = false);  // a minus before a whole number becomes part of it
  Ptr ParseBooleanLiteral();
  Ptr ParseNull();
  Ptr ParseField();
  std::unique_ptr<TKRVExprNodeSubquery> ParseSubquery(bool singleRow);

  // Function calls (function_parser.cpp).
  Ptr ParseAggregate();
  Ptr ParseNumericFunction();
  Ptr ParseMathFunction(const TFunction& function);
  Ptr ParseStringFunction();
  Ptr ParseSubstring();
  Ptr ParseToString();
  Ptr ParseDateFunction();
  Ptr ParseCast();
  Ptr ParseCase();
  Ptr ParseMimeToBin();

  void RequireArgument(const Ptr& argument, int code, std::string_view function) const;
  bool isInAggregate_ = false;

  TKRVExpressionHost* const host_;
  const TComparisonOptions options_;
};

}  // namespace krv
