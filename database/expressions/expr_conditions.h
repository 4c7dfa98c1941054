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

 protected:
  // Whether the first operand is compared with each of the others.
  virtual bool ComparesValues() const;

 private:
  TKRVVariant value_{BaseType::Logical};
};

// "left op right". A null on either side makes the result False, even for "<>"; it is never
// Unknown. With PartialCompare, the right side is a prefix that the left text is tested for. A null
// prefix is the empty text, which every value begins with, even a null.
class TKRVExprNodeComparison final : public TKRVExprNodeCondition {
 public:
  TKRVExprNodeComparison(TKRVExprOperator op, Ptr left, Ptr right, TComparisonOptions options)
      : TKRVExprNodeCondition(op, std::move(left), std::move(right)), Options(options) {}

  const TComparisonOptions Options;

  TTruth GetTruth() override;
  void Bind(const TKRVScope& scope) override;

 protected:
  bool ComparesValues() const override { return !Options.PartialCompare; }
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return std::make_unique<TKRVExprNodeComparison>(Operator, std::move(children[0]),
                                                    std::move(children[1]), Options);
  }

 private:
  // The fast path for a column against a constant that needs no conversion. The constant is taken
  // as the right side, so `quickOp_` is the mirrored operator when it was written on the left.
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

// Gives the copy of a subquery its type back.
inline std::unique_ptr<TKRVExprNodeSubquery> AsSubquery(TKRVExprNode::Ptr copy) {
  return std::unique_ptr<TKRVExprNodeSubquery>(static_cast<TKRVExprNodeSubquery*>(copy.release()));
}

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

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return std::make_unique<TKRVExprNodeQuantified>(Operator, quantifier_, std::move(children[0]),
                                                    AsSubquery(std::move(children[1])));
  }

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

  std::vector<size_t> order_;  // evaluation order of the operands of AND and OR; empty: as written
  size_t early_ = 0;           // the number of quick operands at the start of `order_`
  size_t firstNumbered_ =
      SIZE_MAX;  // the first operand of an AND that uses ROWNUM; all behind it do, too
};

// Admits the rows for which a condition is true or throws. The complete condition, which is tested
// later, may exclude a row before its failing part is reached. After the first failure all rows are
// admitted untested, to save time.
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
  void Bind(const TKRVScope& scope) override;

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return std::make_unique<TKRVExprNodeLike>(Operator, std::move(children[0]),
                                              std::move(children[1]), IgnoresCase);
  }

 private:
  void PreparePattern();

  std::u16string text_, pattern_;  // room for wide ones
  // A constant pattern is read and converted once.
  bool isConstant_ = false, isPrepared_ = false;
  TKRVVariant prepared_;
  int64_t shortest_ = 0;  // the length of the shortest text that matches it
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

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    Ptr value = children.size() > 1 ? std::move(children[0]) : nullptr;
    return std::make_unique<TKRVExprNodeSubqueryTest>(Operator, std::move(value),
                                                      AsSubquery(std::move(children.back())));
  }

 private:
  TKRVExprNodeSubquery* subquery_;
};

}  // namespace krv
