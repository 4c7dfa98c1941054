// The context in which SQL text is parsed: the statement around an expression, and how texts are
// compared.
#pragma once

#include <memory>
#include <string_view>

#include "expr_subquery.h"

namespace krv {

class TKRVLexer;

// Services of the statement around an expression.
class TKRVExpressionHost {
 public:
  virtual ~TKRVExpressionHost() = default;

  // Reads the SELECT at the lexer's current token and leaves the lexer behind it. With
  // `singleField` the result must have one column, with `singleRow` one row.
  virtual std::unique_ptr<TKRVExprNodeSubquery> ParseSubquery(TKRVLexer& lexer, bool singleField,
                                                              bool singleRow) = 0;
  // The last value that the session drew for an autoincrement field.
  virtual TKRVExprNode::Ptr MakeLastAutoinc(std::string_view table, bool inMemory,
                                            std::string_view field) = 0;
};

struct TComparisonOptions {
  bool CaseInsensitive = false;
  // A text equals a constant that ends with an asterisk when it begins with what stands before that.
  bool PartialCompare = false;
};

}  // namespace krv
