// Nodes that compute numbers, text and dates.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string_view>

#include "date_format.h"
#include "expr_node.h"

namespace krv {

// Sums, products and mathematical functions. TKRVVariant has the rules for nulls and mixed types.
class TKRVExprNodeArithmetic final : public TKRVExprNode {
 public:
  using TKRVExprNode::TKRVExprNode;
  void Bind(const TKRVScope& scope) override;
  const TKRVVariant& GetValue() override;
  AdvancedType GetDataType() const override;
  size_t GetDataSize() override;
  TValueFacts GetFacts() const override { return facts_; }
  bool IsFixed() const override;

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return MakeCopy<TKRVExprNodeArithmetic>(std::move(children));
  }

 private:
  void ComputeFunction();  // of value_
  AdvancedType GetSumType() const;
  TValueFacts FindFacts() const;

  TValueFacts facts_;
  size_t firstFromDate_ = 0;  // of the terms of a sum: a date, or computed from one
  TKRVVariant value_;
};

// Joins text, changes its case, trims it, measures it, searches it and cuts it.
class TKRVExprNodeStringFunction final : public TKRVExprNode {
 public:
  using TKRVExprNode::TKRVExprNode;

  bool HasPlus = false;  // a concatenation written with "+", not only with "||"

  void Bind(const TKRVScope& scope) override;
  bool IsConstant() const { return isConstant_; }

  const TKRVVariant& GetValue() override;
  AdvancedType GetDataType() const override;
  size_t GetDataSize() override;
  TValueFacts GetFacts() const override { return {.IsJoinedByPlus = HasPlus}; }

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return MakeCopy<TKRVExprNodeStringFunction>(std::move(children));
  }

 private:
  void Concatenate();
  void FindPosition();
  void CutSubstring();
  void ChangeText();

  // A function of constants is computed once.
  bool isConstant_ = false, isKnown_ = false;
  TKRVVariant value_;
};

// Whether the node is a constant, or a text that is made of constants alone. Known after Bind.
bool IsConstant(TKRVExprNode& node);

// The clock, and dates from and to text by a picture.
class TKRVExprNodeDateFunction final : public TKRVExprNode {
 public:
  explicit TKRVExprNodeDateFunction(TKRVExprOperator op) : TKRVExprNode(op), formatter_("") {}
  TKRVExprNodeDateFunction(TKRVExprOperator op, std::string_view picture, Ptr argument)
      : TKRVExprNode(op, std::move(argument)), formatter_(picture) {}
  const TKRVVariant& GetValue() override;
  AdvancedType GetDataType() const override;
  size_t GetDataSize() override;
  TValueFacts GetFacts() const override { return {.IsFromDate = true}; }

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    auto copy = std::make_unique<TKRVExprNodeDateFunction>(Operator);
    copy->Children = std::move(children);
    copy->formatter_ = formatter_;
    return copy;
  }

 private:
  TDateFormater formatter_;
  TKRVVariant value_;
};

// The characters that a CAST to text keeps when it has no length.
constexpr size_t kLongestCast = 4096;

// CAST(value AS type [(length)]): the children are the value and, when given, the length.
class TKRVExprNodeCast final : public TKRVExprNode {
 public:
  TKRVExprNodeCast(AdvancedType type, Ptr operand, Ptr length, TPurpose purpose = TPurpose::Value)
      : TKRVExprNode(TKRVExprOperator::Cast, std::move(operand)), type_(type), purpose_(purpose) {
    if (length) Children.push_back(std::move(length));
  }
  const TKRVVariant& GetValue() override;
  AdvancedType GetDataType() const override { return type_; }
  size_t GetDataSize() override;
  TValueFacts GetFacts() const override;
  bool MayFail() const override { return !IsAdvancedStringType(type_); }

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    Ptr length = children.size() > 1 ? std::move(children[1]) : nullptr;
    return std::make_unique<TKRVExprNodeCast>(type_, std::move(children[0]), std::move(length),
                                              purpose_);
  }

 private:
  const AdvancedType type_;
  const TPurpose purpose_;
  TKRVVariant value_;
};

// CASE. The children are the compared value (of a simple CASE only), then a WHEN and a THEN each,
// and last the ELSE value when there is one.
class TKRVExprNodeCase final : public TKRVExprNode {
 public:
  TKRVExprNodeCase(std::vector<Ptr> children, bool isSearched, bool hasElse)
      : TKRVExprNode(TKRVExprOperator::None), isSearched_(isSearched), hasElse_(hasElse) {
    Children = std::move(children);
  }
  void Bind(const TKRVScope& scope) override;
  const TKRVVariant& GetValue() override;
  AdvancedType GetDataType() const override;
  size_t GetDataSize() override;
  TValueFacts GetFacts() const override;
  void ForEachResult(const std::function<void(size_t child)>& visit) const;

 protected:
  Ptr CopyWith(std::vector<Ptr> children) const override {
    return std::make_unique<TKRVExprNodeCase>(std::move(children), isSearched_, hasElse_);
  }

 private:
  size_t FirstWhen() const { return isSearched_ ? 0 : 1; }
  size_t EndOfWhens() const { return Children.size() - (hasElse_ ? 1 : 0); }

  const bool isSearched_;
  const bool hasElse_;
  const TKRVVariant null_;
};

// ROWNUM: 1, 2, 3 … with every evaluation of a run.
class TKRVExprNodeRowNumber final : public TKRVExprNode {
 public:
  TKRVExprNodeRowNumber() : TKRVExprNode(TKRVExprOperator::RowNumber) {}
  const TKRVVariant& GetValue() override;
  AdvancedType GetDataType() const override { return AdvancedType::Integer; }
  bool IsFixed() const override { return false; }
  void StartRun() override { count_ = 0; }

 private:
  TKRVVariant value_;
  int32_t count_ = 0;
};

// Puts a CAST to `type`, which is that of several nodes, around one that yields another type.
void CastTo(AdvancedType type, TKRVExprNode::Ptr& node);

// The type and length of a column for the concatenated values of the nodes (text_column.cpp). The
// type is a memo's when one of the nodes is a memo.
AdvancedType GetTextType(std::span<const TKRVExprNode::Ptr> nodes);
size_t GetTextLength(std::span<const TKRVExprNode::Ptr> nodes);

// Decodes a value of bytes or a large object as text into `room`; returns any other value itself.
const TKRVVariant& AsText(const TKRVVariant& value, TKRVVariant& room);

// Adds a term of a sum or a concatenation. Memos and bytes are text there.
void AddTerm(TKRVVariant& value, const TKRVVariant& term);

// Converts to a number of characters, limited to 0 … INT32_MAX.
int32_t GetCount(const TKRVVariant& value);

// The length that the node yields if it is a constant; else nothing.
std::optional<size_t> GetConstantLength(TKRVExprNode& node);

}  // namespace krv
