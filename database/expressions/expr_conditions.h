// Condition nodes, in three-valued logic: True, False or Unknown.
#pragma once

#include "expression_parser.h"

namespace krv {

// The base of condition nodes: the value is the truth value.
class TKRVExprNodeCondition : public TKRVExprNode {
 public:
  using TKRVExprNode::TKRVExprNode;
  const TKRVVariant& GetValue() final;
  TTruth GetTruth() override = 0;
  void Bind(const TKRVScope& scope) override;

 private:
  TKRVVariant value_{BaseType::Logical};
};

// "left op right". With a null on either side the answer is False, and so it is for "<>"; never
// Unknown. With PartialCompare the right side is the beginning that a text may have: a null is the
// empty one, which all have, also those that are missing.
class TKRVExprNodeComparison final : public TKRVExprNodeCondition {
 public:
  TKRVExprNodeComparison(TKRVExprOperator op, Ptr left, Ptr right, TComparisonOptions options)
      : TKRVExprNodeCondition(op, std::move(left), std::move(right)), Options(options) {}

  const TComparisonOptions Options;

  TTruth GetTruth() override;
  void Bind(const TKRVScope& scope) override;

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return std::make_unique<TKRVExprNodeComparison>(Operator, std::move(children[0]),
                                                    std::move(children[1]), Options);
  }

 private:
  // A column against a constant of a kind that compares without conversion. The constant stands on
  // the right, so `op_` may be mirrored.
  enum class Quick : uint8_t { None, Integer, Float, Amount, Text, WideText };
  void PrepareQuickWay(const TKRVExprNodeField& field, const TKRVVariant& constant);
  int CompareQuickly(const std::byte* record) const;
  int CompareBeginning();

  Quick quick_ = Quick::None;
  TKRVExprOperator quickOp_ = TKRVExprOperator::None;
  const TKRVColumn* column_ = nullptr;
  int64_t integer_ = 0;
  double float_ = 0;
  std::string_view text_;
  std::u16string wideText_;
};

// "value op ANY (SELECT …)" or "value op ALL (SELECT …)".
class TKRVExprNodeQuantified final : public TKRVExprNodeCondition {
 public:
  TKRVExprNodeQuantified(TKRVExprOperator op, TKRVQuantifier quantifier, Ptr value,
                         std::unique_ptr<TKRVExprNodeSubquery> subquery)
      : TKRVExprNodeCondition(op, std::move(value)),
        quantifier_(quantifier),
        subquery_(subquery.get()) {
    Children.push_back(std::move(subquery));
  }
  TTruth GetTruth() override;

 private:
  TKRVQuantifier quantifier_;
  TKRVExprNodeSubquery* subquery_;
};

// NOT, AND and OR over conditions; IS NULL and its opposite; BETWEEN. In "ROWNUM < 3 AND year = 2026",
// ROWNUM counts only the rows of that year, wherever it stands. "EXISTS (SELECT …) AND year = 2026" looks at the
// year first: the slowest conditions come last.
class TKRVExprNodeBoolean final : public TKRVExprNodeCondition {
 public:
  using TKRVExprNodeCondition::TKRVExprNodeCondition;
  TTruth GetTruth() override;
  void Bind(const TKRVScope& scope) override;

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return MakeCopy<TKRVExprNodeBoolean>(std::move(children));
  }

 private:
  TTruth AskNext(size_t i);
  TTruth IsBetween();

  std::vector<size_t> order_;  // in which the operands of AND and OR are asked; empty: as written
  size_t early_ = 0;           // so many of them come first, as they are quicker than the others
  size_t firstNumbered_ = SIZE_MAX;  // the operands of an AND from here on ask for ROWNUM
};

// Admits the rows for which a condition is true or fails. Another condition may exclude the latter, so whoever knows all
// of them has the last word. To save time, no row is tested behind one that has failed.
class TKRVExprNodeUnlessItFails final : public TKRVExprNodeCondition {
 public:
  explicit TKRVExprNodeUnlessItFails(Ptr condition)
      : TKRVExprNodeCondition(TKRVExprOperator::None, std::move(condition)) {}
  TTruth GetTruth() override;
  void Bind(const TKRVScope& scope) override;

 private:
  bool hasFailed_ = false;
};

// "text LIKE pattern" and its opposite.
class TKRVExprNodeLike final : public TKRVExprNodeCondition {
 public:
  TKRVExprNodeLike(TKRVExprOperator op, Ptr text, Ptr pattern, bool ignoresCase)
      : TKRVExprNodeCondition(op, std::move(text), std::move(pattern)), IgnoresCase(ignoresCase) {}

  const bool IgnoresCase;

  TTruth GetTruth() override;

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return std::make_unique<TKRVExprNodeLike>(Operator, std::move(children[0]),
                                              std::move(children[1]), IgnoresCase);
  }

 private:
  std::u16string text_, pattern_;  // room for wide ones
};

// EXISTS (SELECT …), and IN over a SELECT.
class TKRVExprNodeSubqueryTest final : public TKRVExprNodeCondition {
 public:
  TKRVExprNodeSubqueryTest(TKRVExprOperator op, Ptr value,
                           std::unique_ptr<TKRVExprNodeSubquery> subquery)
      : TKRVExprNodeCondition(op), subquery_(subquery.get()) {
    if (value) Children.push_back(std::move(value));
    Children.push_back(std::move(subquery));
  }
  TTruth GetTruth() override;

 private:
  TKRVExprNodeSubquery* subquery_;
};

}  // namespace krv
