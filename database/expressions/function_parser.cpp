// Function calls. A rule returns null unless the current token is its function's name. Behind that
// name, wrong syntax throws.

#include <algorithm>
#include <span>

#include "expr_aggregate.h"
#include "expr_values.h"
#include "expression_parser.h"
#include "function_table.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "string_formats.h"
#include "syntax_hints.h"
#include "utf8.h"

namespace krv {

// Parses one aggregate call. FindFunction decides whether the current word is an aggregate, so a
// null return has used up no token. ParseValue can lead back here for the argument, which is why
// isInAggregate_ is checked before anything is consumed: with a count inside a count, the outer
// call sets the flag and the inner one throws AggregateMisplaced.
TKRVExprNode::Ptr TKRVExpressionParser::ParseAggregate() {
  const TFunction* const function = FindFunction(Token.ReservedWord, TFunctionKind::Aggregate);
  if (!function) return nullptr;
  const TKRVExprOperator op = function->Operator;
  if (isInAggregate_) {
    throw EKRVException::CreateFmt(errors::AggregateMisplaced, "Function '%s' cannot be used here",
                                   OperatorToString(op));
  }
  NextToken();
  Expect(tktLeftParenthesis, errors::AggregateOpening);
  // The star is tested before DISTINCT and only for Count. It becomes the separate operator
  // CountAll, the one aggregate built here with a null argument; the other path goes through
  // RequireArgument first.
  if (op == TKRVExprOperator::Count && IsSymbol("*")) {
    NextToken();
    Expect(tktRightParenthesis, errors::AggregateClosingAfterStar);
    return std::make_unique<TKRVExprNodeAggregated>(TKRVExprOperator::CountAll, nullptr, false);
  }
  const bool distinct = Accept(Keyword::Distinct);
  // The flag covers just the argument. The check above proved it was false, so setting it back to
  // false restores the earlier state, and a second aggregate beside this one is still accepted.
  isInAggregate_ = true;
  Ptr argument = ParseValue();
  isInAggregate_ = false;
  RequireArgument(argument, errors::AggregateArgument, OperatorToString(op));
  Expect(tktRightParenthesis, errors::AggregateClosing);
  return std::make_unique<TKRVExprNodeAggregated>(op, std::move(argument), distinct);
}

// Functions with a syntax of their own are handled case by case; the other numeric ones come from
// the function table and share ParseMathFunction. When neither applies, the result is null and the
// token stays current for the next rule.
TKRVExprNode::Ptr TKRVExpressionParser::ParseNumericFunction() {
  switch (Token.ReservedWord) {
    case Keyword::Pos:
    case Keyword::Position: {
      NextToken();
      Expect(tktLeftParenthesis, errors::PosOpening);
      // The text to look for comes first and the text to search second, as in POSITION('b' IN
      // 'abc'). Both spellings share this case, so errors for either one say POS.
      Ptr wanted = ParseText();
      RequireArgument(wanted, errors::PosArgument, "POS");
      // Comma and IN work with either spelling. ParseText has to stop in front of IN, or the
      // separator would not be found here.
      if (!Accept(tktComma) && !Accept(Keyword::In))
        FailExpecting(errors::PosSeparator, ",' or 'IN");
      Ptr text = ParseText();
      RequireArgument(text, errors::PosText, "POS");
      Expect(tktRightParenthesis, errors::PosClosing);
      return std::make_unique<TKRVExprNodeStringFunction>(TKRVExprOperator::Position,
                                                          std::move(wanted), std::move(text));
    }
    case Keyword::Length: {
      NextToken();
      Expect(tktLeftParenthesis, errors::LengthOpening);
      Ptr text = ParseText();
      RequireArgument(text, errors::LengthArgument, "LENGTH");
      Expect(tktRightParenthesis, errors::LengthClosing);
      return std::make_unique<TKRVExprNodeStringFunction>(TKRVExprOperator::Length,
                                                          std::move(text));
    }
    case Keyword::LastAutoInc: {
      NextToken();
      Expect(tktLeftParenthesis, errors::LastAutoincOpening);
      // Table and field are taken as raw token text, each saved before NextToken replaces Token.
      // MEMORY may stand between the table name and the comma, as in LASTAUTOINC(t MEMORY, f).
      const std::string_view table = Token.Text;
      NextToken();
      const bool inMemory = Accept(Keyword::Memory);
      Expect(tktComma, errors::LastAutoincComma);
      const std::string_view field = Token.Text;
      NextToken();
      Expect(tktRightParenthesis, errors::LastAutoincClosing);
      // The node can only be made by host_, and a parser without one is reading a filter. The test
      // comes after the closing parenthesis, so syntax errors in the call are reported first.
      if (!host_)
        throw EKRVException(errors::FilterWithSubquery, "A filter cannot use LASTAUTOINC");
      return host_->MakeLastAutoinc(table, inMemory, field);
    }
    // ROWNUM is a bare word: no parentheses are read after it.
    case Keyword::RowNum:
      NextToken();
      return std::make_unique<TKRVExprNodeRowNumber>();
    default: {
      const TFunction* const function = FindFunction(Token.ReservedWord, TFunctionKind::Number);
      return function ? ParseMathFunction(*function) : nullptr;
    }
  }
}

// Reads a call whose operator, argument count and error codes all come from the table entry. The
// caller must have matched the entry to the current token, because the name is skipped unchecked.
TKRVExprNode::Ptr TKRVExpressionParser::ParseMathFunction(const TFunction& function) {
  const std::string_view name = KeywordText(function.Word);
  const TFunctionErrors& codes = function.Errors;
  NextToken();
  Expect(tktLeftParenthesis, codes.Opening);
  Ptr argument = ParseNumber();
  RequireArgument(argument, codes.Argument, name);
  auto node = std::make_unique<TKRVExprNodeArithmetic>(function.Operator, std::move(argument));
  // At most one further argument is read, however large Arguments is, so an entry with three would
  // need a change here. The second argument is appended after the first, and that order tells the
  // operands apart.
  if (function.Arguments > 1) {
    if (!Accept(tktComma))
      FailAt(codes.Comma, "comma (\",\") expected but not found at line %d, column %d");
    Ptr second = ParseNumber();
    RequireArgument(second, codes.Second, name);
    node->Children.push_back(std::move(second));
  }
  // A further comma in ROUND would fail at the Expect below anyway, with the same code; catching
  // it here adds the rounding hint to the message.
  if (function.Operator == TKRVExprOperator::Round && Is(tktComma)) {
    Fail(codes.Closing, std::string("Token ')' expected, but '%s' found at line %d, column %d")
                            .append(kRoundingHint));
  }
  Expect(tktRightParenthesis, codes.Closing);
  return node;
}

// SUBSTRING and TOSTRING have longer argument lists and are sent to their own rules before the
// table lookup. The functions left take exactly one text argument.
TKRVExprNode::Ptr TKRVExpressionParser::ParseStringFunction() {
  if (Is(Keyword::Substring)) return ParseSubstring();
  if (Is(Keyword::ToString)) return ParseToString();
  const TFunction* const function = FindFunction(Token.ReservedWord, TFunctionKind::Text);
  if (!function) return nullptr;
  const TKRVExprOperator op = function->Operator;
  NextToken();
  Expect(tktLeftParenthesis, errors::TextFunctionOpening);
  Ptr text = ParseText();
  // The order of these three checks picks the error. A reserved word where the text should be is
  // reported as a bad argument, another unexpected token as a missing parenthesis, and empty
  // parentheses reach the last check, which reports the missing argument.
  if (!text && Is(tktReservedWord))
    RequireArgument(text, errors::FunctionTextArgument, OperatorToString(op));
  if (!Is(tktRightParenthesis)) FailExpecting(errors::TextFunctionClosing, ")");
  if (!text) {
    throw EKRVException::CreateFmt(
        errors::FunctionTextArgument,
        "String argument expected for function '%s', but '%s' found at line %d, column %d",
        OperatorToString(op), Token.Text, Token.LineNum, Token.ColumnNum);
  }
  // Skips the closing parenthesis, already confirmed above.
  NextToken();
  return std::make_unique<TKRVExprNodeStringFunction>(op, std::move(text));
}

// Accepts commas or the words FROM and FOR, even mixed: SUBSTRING('abcdef', 2 FOR 3) yields the
// text, 2 and 3 in that order.
TKRVExprNode::Ptr TKRVExpressionParser::ParseSubstring() {
  NextToken();
  Expect(tktLeftParenthesis, errors::SubstringOpening);
  Ptr text = ParseText();
  RequireArgument(text, errors::SubstringText, "SUBSTRING");
  if (!Accept(tktComma) && !Accept(Keyword::From))
    FailExpecting(errors::SubstringFrom, ",' or 'from");
  Ptr start = ParseNumber();
  RequireArgument(start, errors::SubstringStart, "SUBSTRING");
  auto node = std::make_unique<TKRVExprNodeStringFunction>(TKRVExprOperator::Substring,
                                                           std::move(text), std::move(start));
  // The length is optional. Without it no child is added, not even a null one, so the number of
  // children shows whether a length was given.
  if (Accept(tktComma) || Accept(Keyword::For)) {
    Ptr length = ParseNumber();
    if (!length) FailExpecting(errors::SubstringFor, ")' or ',' or 'FOR");
    node->Children.push_back(std::move(length));
  } else if (!Is(tktRightParenthesis)) {
    FailExpecting(errors::SubstringFor, ")' or ',' or 'FOR");
  }
  Expect(tktRightParenthesis, errors::SubstringClosing);
  return node;
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseToString() {
  NextToken();
  Expect(tktLeftParenthesis, errors::ToStringOpening);
  Ptr value = ParseValue();
  RequireArgument(value, errors::ToStringArgument, "TOSTRING");
  if (!Accept(tktComma) && !Accept(Keyword::From)) FailExpecting(errors::ToStringSeparator, ",");
  // The format must be a quoted literal, not an expression, because the node receives it as plain
  // text at parse time. Its content is not checked here.
  if (!Is(tktQuotedString)) {
    Fail(errors::ToStringFormat,
         "Const DateFormat string expected, but '%s' found at line %d, column %d");
  }
  const std::string_view picture = Token.Text;
  NextToken();
  Expect(tktRightParenthesis, errors::ToStringClosing);
  // The node takes the format before the value, the reverse of their order in the call.
  return std::make_unique<TKRVExprNodeDateFunction>(TKRVExprOperator::ToString, picture,
                                                    std::move(value));
}

// The words for the current date and time take no parentheses, and three of them give the same Now
// node. Only TODATE has arguments.
TKRVExprNode::Ptr TKRVExpressionParser::ParseDateFunction() {
  using enum TKRVExprOperator;
  switch (Token.ReservedWord) {
    case Keyword::SysDate:
    case Keyword::Now:
    case Keyword::CurrentTimestamp:
      NextToken();
      return std::make_unique<TKRVExprNodeDateFunction>(Now);
    case Keyword::CurrentTime:
      NextToken();
      return std::make_unique<TKRVExprNodeDateFunction>(CurrentTime);
    case Keyword::CurrentDate:
      NextToken();
      return std::make_unique<TKRVExprNodeDateFunction>(CurrentDate);
    case Keyword::ToDate: {
      NextToken();
      Expect(tktLeftParenthesis, errors::ToDateOpening);
      Ptr text = ParseText();
      RequireArgument(text, errors::ToDateText, "ToDate");
      Expect(tktComma, errors::ToDateSeparator);
      if (!Is(tktQuotedString)) {
        Fail(errors::ToDateFormat,
             "Const DateFormat string expected, but '%s' found at line %d, column %d");
      }
      const std::string_view picture = Token.Text;
      NextToken();
      Expect(tktRightParenthesis, errors::ToDateClosing);
      return std::make_unique<TKRVExprNodeDateFunction>(ToDate, picture, std::move(text));
    }
    default:
      // Besides function names, this rule accepts a parameter that holds a date, so the
      // parameter's value must be set before parsing. Parameters of other types return null and
      // stay current for other rules.
      if (!Is(tktParameter) || !Token.ParamValue->IsDateTime()) return nullptr;
      // Built before NextToken, since ParamValue belongs to the current token.
      auto constant = std::make_unique<TKRVExprNodeConst>(*Token.ParamValue);
      NextToken();
      return constant;
  }
}

// Reads CAST(value AS type), with a comma allowed for AS and an optional length after the type.
TKRVExprNode::Ptr TKRVExpressionParser::ParseCast() {
  if (!Accept(Keyword::Cast)) return nullptr;
  Expect(tktLeftParenthesis, errors::CastSyntax);
  Ptr operand = ParseValue();
  RequireArgument(operand, errors::CastSyntax, "CAST");
  if (!Accept(tktComma)) Expect(Keyword::As, errors::CastSyntax);
  const AdvancedType type = SQLNameToAdvancedType(Token.Text);
  // Checked while the type name is still the current token, so the error gives its line and
  // column. An unknown name is quoted as written, a known but unsuitable type by its SQL name.
  if (!IsCastableAdvancedType(type)) {
    throw EKRVException::CreateFmt(
        errors::CastImpossible,
        "Cannot convert an expression to specified type: '%s' at line %d, column %d" +
            GetTypeHint(Lexer, true),
        type == AdvancedType::None ? Token.Text : AdvancedTypeToSQLName(type), Token.LineNum,
        Token.ColumnNum);
  }
  NextToken();
  Ptr length;
  if (Accept(tktLeftParenthesis)) {
    length = ParseNumber();
    RequireArgument(length, errors::CastLength, "CAST");
    // The first parenthesis closes the length and the second closes CAST, as in the ending
    // "(10))". Without a length the pointer stays null.
    Expect(tktRightParenthesis, errors::CastLength);
    Expect(tktRightParenthesis, errors::CastLength);
  } else {
    Expect(tktRightParenthesis, errors::CastSyntax);
  }
  return std::make_unique<TKRVExprNodeCast>(type, std::move(operand), std::move(length));
}

// Collects all parts in one flat list: the input value if there is one, then a condition and
// result per WHEN, then the ELSE value. CASE a WHEN 1 THEN 'x' ELSE 'y' END gives a, 1, 'x', 'y'.
// The node needs isSearched and hasElse to tell which entries are the first and last extras.
TKRVExprNode::Ptr TKRVExpressionParser::ParseCase() {
  if (!Accept(Keyword::Case)) return nullptr;
  // WHEN directly after CASE means there is no input value and each WHEN holds a full condition,
  // parsed by ParseOr instead of ParseValue.
  const bool isSearched = Is(Keyword::When);
  std::vector<Ptr> parts;
  const auto add = [this, &parts](Ptr part, int code, std::string_view message) {
    if (!part) FailAtValue(code, message);
    parts.push_back(std::move(part));
  };

  if (!isSearched) {
    add(ParseValue(), errors::CaseInput,
        "Input expression for CASE function expected, but '%s' found at line %d, column %d");
  }
  // The body runs before the test, so at least one WHEN is required: CASE a END fails at the first
  // Expect.
  do {
    Expect(Keyword::When, isSearched ? errors::SearchedCaseWhenExpected : errors::CaseWhenExpected);
    if (isSearched) {
      if (Is(tktNone)) {
        Fail(errors::SearchedCaseCondition,
             "Search Condition for CASE function expected, but '%s' found at line %d, column %d");
      }
      parts.push_back(ParseOr());
    } else {
      add(ParseValue(), errors::CaseWhenValue,
          "When Expression for CASE function expected, but '%s' found at line %d, column %d");
    }
    Expect(Keyword::Then, isSearched ? errors::SearchedCaseThenExpected : errors::CaseThenExpected);
    add(ParseValue(), isSearched ? errors::SearchedCaseResult : errors::CaseWhenValue,
        "When Expression for CASE function expected, but '%s' found at line %d, column %d");
  } while (Is(Keyword::When));
  const bool hasElse = Accept(Keyword::Else);
  if (hasElse) {
    add(ParseValue(), isSearched ? errors::SearchedCaseElseValue : errors::CaseElseValue,
        "'Else Result Expression' for CASE function expected, but '%s' found at line %d, "
        "column %d");
  }
  Expect(Keyword::End, isSearched ? errors::SearchedCaseEndExpected : errors::CaseEndExpected);
  return std::make_unique<TKRVExprNodeCase>(std::move(parts), isSearched, hasElse);
}

// The text is decoded while parsing and the result is a constant node, which is why only a quoted
// literal is accepted.
TKRVExprNode::Ptr TKRVExpressionParser::ParseMimeToBin() {
  if (!Accept(Keyword::MimeToBin)) return nullptr;
  Expect(tktLeftParenthesis, errors::ConversionFunctionOpening);
  if (!Is(tktQuotedString)) {
    throw EKRVException::CreateFmt(
        errors::ConversionFunctionText,
        "String argument expected for function '%s', but '%s' found at line %d, column %d",
        "MimeToBin()", Token.Text, Token.LineNum, Token.ColumnNum);
  }
  // A copy is needed because the letters are changed in place and NextToken moves Token on.
  std::string text(Token.Text);
  // The URL-safe variant of Base64 writes these letters differently.
  std::ranges::replace(text, '-', '+');
  std::ranges::replace(text, '_', '/');
  NextToken();
  Expect(tktRightParenthesis, errors::ConversionFunctionClosing);
  std::string bytes;
  try {
    bytes = DecodeFromFormat(text, kFormatMime64);
  } catch (const EStringFormat& error) {
    // Decoding errors are rethrown as EKRVException, the type the other failures here use, keeping
    // the decoder's message.
    throw EKRVException(errors::BinaryTextInvalid, error.what());
  }
  // Bytes count as a string only if IsPlain accepts them and no zero byte occurs; otherwise they
  // become a Blob. 'AA==' decodes to a single zero byte and is therefore a Blob.
  const bool isText = IsPlain(bytes) && bytes.find('\0') == std::string::npos;
  TKRVVariant value(BaseType::String);
  if (!bytes.empty())  // like '', which is NULL
    value.SetData(std::as_bytes(std::span(bytes)), isText ? BaseType::String : BaseType::Blob);
  return std::make_unique<TKRVExprNodeConst>(std::move(value));
}

}  // namespace krv
