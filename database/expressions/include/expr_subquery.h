// The interface of a nested SELECT to expressions. The statements of the query engine implement it.
#pragma once

#include <span>

#include "expr_node.h"

namespace krv {

enum class TKRVQuantifier : uint8_t { None, All, Any };

// GetValue gives the only field of the only row.
class TKRVExprNodeSubquery : public TKRVExprNode {
 public:
  TKRVExprNodeSubquery() : TKRVExprNode(TKRVExprOperator::None) {}

  bool IsSubquery() const final { return true; }

  // Whether the subquery stands for one value, and not for all of its rows.
  virtual bool IsOneValue() const { return false; }
  // The columns that a correlated subquery reads from the rows directly around it. Known after
  // Bind.
  virtual std::span<const TKRVColumn> GetOwnColumns() const { return {}; }
  // The names by which Bind found these columns.
  virtual std::span<const TKRVColumnName> GetOwnNames() const { return {}; }

  virtual bool HasRows() = 0;
  // The values of the only column; repeated ones may be left out.
  virtual const std::vector<TKRVVariant>& GetValues() = 0;
  // For IN: a null probe matches a null.
  virtual bool Contains(const TKRVVariant& probe) = 0;
  // "probe op ANY" or "probe op ALL". Without rows both are false.
  virtual bool Compares(const TKRVVariant& probe, TKRVExprOperator op,
                        TKRVQuantifier quantifier) = 0;
};

}  // namespace krv
