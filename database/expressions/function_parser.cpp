// Function calls. A rule answers null when its name doesn't stand there, and raises once it does
// and the rest doesn't follow.

#include <span>

#include "expr_aggregate.h"
#include "expr_values.h"
#include "expression_parser.h"
#include "krv_exception.h"
#include "string_formats.h"

namespace krv {

namespace {

TKRVExprOperator MathFunctionOf(Keyword word) {
  using enum TKRVExprOperator;
  switch (word) {
    case Keyword::Abs:
      return Abs;
    case Keyword::Acos:
      return Acos;
    case Keyword::Asin:
      return Asin;
    case Keyword::Atan:
      return Atan;
    case Keyword::Ceil:
      return Ceil;
    case Keyword::Cos:
      return Cos;
    case Keyword::Exp:
      return Exp;
    case Keyword::Floor:
      return Floor;
    case Keyword::Log:
      return Log;
    case Keyword::Power:
      return Power;
    case Keyword::Rand:
      return Random;
    case Keyword::Round:
      return Round;
    case Keyword::Sign:
      return Sign;
    case Keyword::Sin:
      return Sin;
    case Keyword::Sqr:
      return Square;
    case Keyword::Sqrt:
      return SquareRoot;
    default:
      return None;
  }
}

}  // namespace

TKRVExprNode::Ptr TKRVExpressionParser::ParseAggregate() {
  using enum TKRVExprOperator;
  TKRVExprOperator op;
  switch (Token.ReservedWord) {
    case Keyword::Count:
      op = Count;
      break;
    case Keyword::Sum:
      op = SumOf;
      break;
    case Keyword::Avg:
      op = Average;
      break;
    case Keyword::Min:
      op = Minimum;
      break;
    case Keyword::Max:
      op = Maximum;
      break;
    default:
      return nullptr;
  }
  NextToken();
  Expect(tktLeftParenthesis, 30074);
  if (op == Count && IsSymbol("*")) {
    NextToken();
    Expect(tktRightParenthesis, 30073);
    return std::make_unique<TKRVExprNodeAggregated>(CountAll, nullptr, false);
  }
  const bool distinct = Accept(Keyword::Distinct);
  Ptr argument = ParseValue();
  RequireArgument(argument, 30102, OperatorToString(op));
  if (argument->IsAggregated()) {
    throw EKRVException::CreateFmt(30609, "Function '%s' cannot be used here",
                                   OperatorToString(op));
  }
  Expect(tktRightParenthesis, 30075);
  return std::make_unique<TKRVExprNodeAggregated>(op, std::move(argument), distinct);
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseNumericFunction() {
  switch (Token.ReservedWord) {
    case Keyword::Pos:
    case Keyword::Position: {
      NextToken();
      Expect(tktLeftParenthesis, 30078);
      Ptr wanted = ParseText();
      RequireArgument(wanted, 30079, "POS");
      if (!Accept(tktComma) && !Accept(Keyword::In)) FailExpecting(30080, ",' or 'IN");
      Ptr text = ParseText();
      RequireArgument(text, 30081, "POS");
      Expect(tktRightParenthesis, 30082);
      return std::make_unique<TKRVExprNodeStringFunction>(TKRVExprOperator::Position,
                                                          std::move(wanted), std::move(text));
    }
    case Keyword::Length: {
      NextToken();
      Expect(tktLeftParenthesis, 30083);
      Ptr text = ParseText();
      RequireArgument(text, 30085, "LENGTH");
      Expect(tktRightParenthesis, 30084);
      return std::make_unique<TKRVExprNodeStringFunction>(TKRVExprOperator::Length,
                                                          std::move(text));
    }
    case Keyword::LastAutoInc: {
      NextToken();
      Expect(tktLeftParenthesis, 30086);
      const std::string_view table = Token.Text;
      NextToken();
      const bool inMemory = Accept(Keyword::Memory);
      Expect(tktComma, 30334);
      const std::string_view field = Token.Text;
      NextToken();
      Expect(tktRightParenthesis, 30089);
      if (!host_) throw EKRVException(30603, "A filter cannot use LASTAUTOINC");
      return host_->MakeLastAutoinc(table, inMemory, field);
    }
    case Keyword::RowNum:
      NextToken();
      return std::make_unique<TKRVExprNodeRowNumber>();
    default: {
      const TKRVExprOperator op = MathFunctionOf(Token.ReservedWord);
      return op == TKRVExprOperator::None ? nullptr : ParseMathFunction(op);
    }
  }
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseMathFunction(TKRVExprOperator op) {
  const std::string_view name = KeywordText(Token.ReservedWord);
  const bool isPower = op == TKRVExprOperator::Power;
  NextToken();
  Expect(tktLeftParenthesis, isPower ? 20264 : 20261);
  Ptr argument = ParseNumber();
  RequireArgument(argument, isPower ? 20265 : 20262, name);
  if (!isPower) {
    Expect(tktRightParenthesis, 20263);
    return std::make_unique<TKRVExprNodeArithmetic>(op, std::move(argument));
  }
  if (!Accept(tktComma)) {
    FailAt(20267, "comma (\",\") expected but not found at line %d, column %d");
  }
  Ptr exponent = ParseNumber();
  RequireArgument(exponent, 20268, name);
  Expect(tktRightParenthesis, 20266);
  return std::make_unique<TKRVExprNodeArithmetic>(op, std::move(argument), std::move(exponent));
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseStringFunction() {
  using enum TKRVExprOperator;
  TKRVExprOperator op;
  switch (Token.ReservedWord) {
    case Keyword::Upper:
      op = Upper;
      break;
    case Keyword::Lower:
      op = Lower;
      break;
    case Keyword::Trim:
      op = Trim;
      break;
    case Keyword::LTrim:
      op = LTrim;
      break;
    case Keyword::RTrim:
      op = RTrim;
      break;
    case Keyword::Substring:
      return ParseSubstring();
    case Keyword::ToString:
      return ParseToString();
    default:
      return nullptr;
  }
  NextToken();
  Expect(tktLeftParenthesis, 30090);
  Ptr text = ParseText();
  if (!Is(tktRightParenthesis)) FailExpecting(30091, ")");
  if (!text) {
    throw EKRVException::CreateFmt(
        30092, "String argument expected for function '%s', but '%s' found at line %d, column %d",
        OperatorToString(op), Token.Text, Token.LineNum, Token.ColumnNum);
  }
  NextToken();
  return std::make_unique<TKRVExprNodeStringFunction>(op, std::move(text));
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseSubstring() {
  NextToken();
  Expect(tktLeftParenthesis, 30098);
  Ptr text = ParseText();
  RequireArgument(text, 30099, "SUBSTRING");
  if (!Accept(tktComma) && !Accept(Keyword::From)) FailExpecting(30100, ",' or 'from");
  Ptr start = ParseNumber();
  RequireArgument(start, 30101, "SUBSTRING");
  auto node = std::make_unique<TKRVExprNodeStringFunction>(TKRVExprOperator::Substring,
                                                           std::move(text), std::move(start));
  if (Accept(tktComma) || Accept(Keyword::For)) {
    Ptr length = ParseNumber();
    if (!length) FailExpecting(30103, ")' or ',' or 'FOR");
    node->Children.push_back(std::move(length));
  } else if (!Is(tktRightParenthesis)) {
    FailExpecting(30103, ")' or ',' or 'FOR");
  }
  Expect(tktRightParenthesis, 30104);
  return node;
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseToString() {
  NextToken();
  Expect(tktLeftParenthesis, 30093);
  Ptr value = ParseValue();
  RequireArgument(value, 30094, "TOSTRING");
  if (!Accept(tktComma) && !Accept(Keyword::From)) FailExpecting(30095, ",");
  if (!Is(tktQuotedString)) {
    Fail(30096, "Const DateFormat string expected, but '%s' found at line %d, column %d");
  }
  const std::string_view picture = Token.Text;
  NextToken();
  Expect(tktRightParenthesis, 30097);
  return std::make_unique<TKRVExprNodeDateFunction>(TKRVExprOperator::ToString, picture,
                                                    std::move(value));
}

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
      Expect(tktLeftParenthesis, 30105);
      Ptr text = ParseText();
      RequireArgument(text, 30107, "ToDate");
      Expect(tktComma, 30108);
      if (!Is(tktQuotedString)) {
        Fail(30109, "Const DateFormat string expected, but '%s' found at line %d, column %d");
      }
      const std::string_view picture = Token.Text;
      NextToken();
      Expect(tktRightParenthesis, 30106);
      return std::make_unique<TKRVExprNodeDateFunction>(ToDate, picture, std::move(text));
    }
    default:
      if (!Is(tktParameter) || !Token.ParamValue->IsDateTime()) return nullptr;
      auto constant = std::make_unique<TKRVExprNodeConst>(*Token.ParamValue);
      NextToken();
      return constant;
  }
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseCast() {
  if (!Accept(Keyword::Cast)) return nullptr;
  Expect(tktLeftParenthesis, 30076);
  Ptr operand = ParseValue();
  RequireArgument(operand, 30076, "CAST");
  if (!Accept(tktComma)) Expect(Keyword::As, 30076);
  const AdvancedType type = SQLNameToAdvancedType(Token.Text);
  if (!IsCastableAdvancedType(type)) {
    throw EKRVException::CreateFmt(
        30077, "Cannot convert an expression to specified type: '%s' at line %d, column %d",
        AdvancedTypeToSQLName(type), Token.LineNum, Token.ColumnNum);
  }
  NextToken();
  Ptr length;
  if (Accept(tktLeftParenthesis)) {
    length = ParseNumber();
    RequireArgument(length, 30465, "CAST");
    Expect(tktRightParenthesis, 30465);
    Expect(tktRightParenthesis, 30465);
  } else {
    Expect(tktRightParenthesis, 30076);
  }
  return std::make_unique<TKRVExprNodeCast>(type, std::move(operand), std::move(length));
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseCase() {
  if (!Accept(Keyword::Case)) return nullptr;
  const bool isSearched = Is(Keyword::When);
  std::vector<Ptr> parts;
  const auto add = [this, &parts](Ptr part, int code, std::string_view message) {
    if (!part) Fail(code, message);
    parts.push_back(std::move(part));
  };

  if (!isSearched) {
    add(ParseValue(), 30467,
        "Input expression for CASE function expected, but '%s' found at line %d, column %d");
  }
  do {
    Expect(Keyword::When, isSearched ? 30473 : 30468);
    if (isSearched) {
      if (Is(tktNone)) {
        Fail(30474,
             "Search Condition for CASE function expected, but '%s' found at line %d, column %d");
      }
      parts.push_back(ParseOr());
    } else {
      add(ParseValue(), 30469,
          "When Expression for CASE function expected, but '%s' found at line %d, column %d");
    }
    Expect(Keyword::Then, isSearched ? 30475 : 30470);
    add(ParseValue(), isSearched ? 30476 : 30469,
        "When Expression for CASE function expected, but '%s' found at line %d, column %d");
  } while (Is(Keyword::When));
  const bool hasElse = Accept(Keyword::Else);
  if (hasElse) {
    add(ParseValue(), isSearched ? 30477 : 30471,
        "'Else Result Expression' for CASE function expected, but '%s' found at line %d, "
        "column %d");
  }
  Expect(Keyword::End, isSearched ? 30478 : 30472);
  return std::make_unique<TKRVExprNodeCase>(std::move(parts), isSearched, hasElse);
}

TKRVExprNode::Ptr TKRVExpressionParser::ParseMimeToBin() {
  if (!Accept(Keyword::MimeToBin)) return nullptr;
  Expect(tktLeftParenthesis, 30479);
  if (!Is(tktQuotedString)) {
    throw EKRVException::CreateFmt(
        30480, "String argument expected for function '%s', but '%s' found at line %d, column %d",
        "MimeToBin()", Token.Text, Token.LineNum, Token.ColumnNum);
  }
  const std::string_view text = Token.Text;
  NextToken();
  Expect(tktRightParenthesis, 30481);
  std::string bytes;
  try {
    bytes = DecodeFromFormat(text, kFormatMime64);
  } catch (const EStringFormat& error) {
    throw EKRVException(30606, error.what());
  }
  // Text ends at a zero byte: only a large object can hold one.
  const bool isText = bytes.find('\0') == std::string::npos;
  TKRVVariant value;
  value.SetData(std::as_bytes(std::span(bytes)), isText ? BaseType::String : BaseType::Blob);
  return std::make_unique<TKRVExprNodeConst>(std::move(value));
}

}  // namespace krv
