// An expression with its tree: what statements, operators, filters and scans share.
#pragma once

#include <forward_list>
#include <functional>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "base_expression.h"
#include "expr_node.h"
#include "expression_host.h"

namespace krv {

// Storage for the keys that an expression lists. Adding more leaves the earlier ones at their
// addresses, and clearing keeps the memory for the next ones.
class TListedKeys {
 public:
  TKRVVariant& Add(TKRVVariant value) {
    if (spare_.empty()) spare_.emplace_front();
    used_.splice_after(used_.before_begin(), spare_, spare_.before_begin());
    return used_.front() = std::move(value);
  }
  void Clear() { spare_.splice_after(spare_.before_begin(), used_); }

 private:
  std::forward_list<TKRVVariant> used_, spare_;
};

// A condition or a value. Bind it to the rows that it reads, then evaluate it for each of them.
class TKRVExpression final : public TKRVBaseExpression {
 public:
  TKRVExpression();
  explicit TKRVExpression(TKRVExprNode::Ptr root);
  TKRVExpression(TKRVExpression&&) noexcept;
  TKRVExpression& operator=(TKRVExpression&&) noexcept;
  ~TKRVExpression() override;

  // Parses a whole text as one condition, as for a data set's filter. Throws for empty text
  // (ExpressionBlank) and for text after the condition (CommandEndExpected).
  static TKRVExpression ParseFilter(std::string_view text, TComparisonOptions options = {},
                                    TKRVExpressionHost* host = nullptr);

  // "left = right" over two columns of the same rows.
  static TKRVExpression CompareFields(std::string_view left, std::string_view right);

  // Binding. `scope` begins with the expression's own rows.
  void Bind(const TKRVScope& scope);
  // Makes the expression a scan's condition: its own rows are the records that the scan assigns,
  // `outer` are the enclosing queries'.
  void BindToScan(std::unique_ptr<TKRVScanRows> rows, const TKRVScope& outer = {});

  // Called before the first of the rows for which the expression will be evaluated: its ROWNUM counts
  // them from 1.
  void StartRun();

  // The interface of scans (base_expression.h).
  void AssignRecordBuffer(const std::byte* record) override;
  bool IsTrue() override;  // ExpressionIsNull without a root
  bool IsEmpty() const override { return !root_; }
  void ListComparisons(std::vector<TKRVFieldComparison>& found) const override;
  bool IsAllListed() const override { return isAllListed_; }
  void ListAlternatives(std::vector<TKRVAlternatives>& found) const override;

  const TKRVVariant& GetValue() { return root_->GetValue(); }

  TKRVExprNode* Root() const { return root_.get(); }
  TKRVExprNodeField* AsField() const { return root_ ? root_->AsField() : nullptr; }
  bool IsAggregated() const { return root_ && root_->IsAggregated(); }
  bool HasSubquery() const { return root_ && HasSubqueryIn(*root_); }
  static bool HasSubqueryIn(const TKRVExprNode& node);
  bool CountsRows() const;  // has a ROWNUM or RAND: it matters for which rows it is evaluated
  static bool CountsRowsIn(const TKRVExprNode& node);
  static bool IsRepeatable(const TKRVExprNode& node);  // also all below it
  // Whether it may end in an error for some of the rows that it reads, as CAST does for a text that is no number.
  static bool MayFailIn(TKRVExprNode& node);

  // Lists the columns of its own rows that a bound node and all below it read. A column may be
  // listed twice.
  static std::vector<TKRVColumn> ListOwnColumns(TKRVExprNode& node);

  // Makes both conditions necessary, joined by AND. Leaves `other` empty.
  void AndWith(TKRVExpression other);

  // Takes out those operands of the outermost ANDs, or the whole, for which `wanted` says so.
  TKRVExpression TakeConditions(const std::function<bool(TKRVExprNode&)>& wanted);

  // Derives what the conditions imply for a part of the rows: "a = 1 AND b = 2 OR a = 3" can only
  // be true where "a = 1 OR a = 3" is. `isOwn` accepts the conditions that read only that part. A
  // condition that may fail is copied so that it admits the failing rows instead of throwing.
  TKRVExpression DeriveConditions(const std::function<bool(TKRVExprNode&)>& isOwn) const;

  // Puts an equality of two columns that all branches of an OR have in front of the OR.
  void TakeEqualitiesOutOfBranches();

  // The operands of the outermost ANDs, or the whole.
  std::vector<TKRVExprNode*> GetConditions() const;

  // Visits the nodes from the root on. Those below a node are passed over when `visit` says false.
  void ForEachNode(const std::function<bool(TKRVExprNode&)>& visit) const;

 private:
  TKRVExprNode::Ptr root_;
  std::unique_ptr<TKRVScanRows> rows_;  // of a scan's condition
  bool countsRows_ = false;             // since it was bound

  // Storage for the keys that ListComparisons and ListAlternatives returned by pointer.
  mutable TListedKeys keys_, otherKeys_;
  mutable bool isAllListed_ = false;
};

}  // namespace krv
