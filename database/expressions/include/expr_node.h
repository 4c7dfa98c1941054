// The nodes of an expression: a tree whose leaves are constants and columns.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "expr_operator.h"
#include "row_source.h"
#include "typed_value.h"

namespace krv {

// The truth value of a condition.
enum class TTruth : uint8_t { False, True, Unknown };

constexpr TTruth ToTruth(bool value) { return value ? TTruth::True : TTruth::False; }
constexpr TTruth Opposite(TTruth truth) {
  if (truth == TTruth::Unknown) return truth;
  return ToTruth(truth == TTruth::False);
}

class TKRVExprNodeAggregated;
class TKRVExprNodeConst;
class TKRVExprNodeField;

// Before the first evaluation a node is bound to the rows it reads. Then one evaluation follows the
// other, and each reads the rows where they stand: nothing is allocated for a row, but for text
// that had to be made.
class TKRVExprNode {
 public:
  using Ptr = std::unique_ptr<TKRVExprNode>;

  template <class... Nodes>
  explicit TKRVExprNode(TKRVExprOperator op, Nodes... children) : Operator(op) {
    Children.reserve(sizeof...(children));
    (Children.push_back(std::move(children)), ...);
  }
  virtual ~TKRVExprNode() = default;

  const TKRVExprOperator Operator;
  std::vector<Ptr> Children;

  // The value for the current rows. It holds until the rows move or this node is evaluated again.
  virtual const TKRVVariant& GetValue() = 0;
  // The same, read as a condition.
  virtual TTruth GetTruth();
  // Whether it is null: a column says so without reading a large object.
  virtual bool IsNull() { return GetValue().IsNull(); }

  // Called before the first of the rows for which this node will be evaluated, whatever its children do.
  virtual void StartRun() {}

  // Resolves each column in the innermost scope that has it; throws (FieldUnknown) when none has.
  // Can be repeated with other rows.
  virtual void Bind(const TKRVScope& scope);
  // These are known after Bind.
  virtual size_t GetOuterDepth() const;  // how many scopes further out than its own it reads
  virtual bool IsFixed() const;          // the value stays while the rows of its own scope go by
  // Whether `rows`, which are a part of its own scope's, have every column that it reads there.
  virtual bool AppliesTo(TKRVRowSource& rows) const;

  // The type and the declared length (0 unless it is text) of a column that holds the values;
  // throws (ExpressionTypeUnknown) when no type fits. Asking for the size makes all branches of a
  // CASE yield one type.
  virtual AdvancedType GetDataType() const;
  virtual size_t GetDataSize();

  virtual bool IsAggregated() const;

  // The node with all below it, bound to the same rows. Null when a part of it can't be copied, such
  // as ROWNUM or a subquery that reads these rows.
  Ptr Copy() const;

  virtual TKRVExprNodeField* AsField() { return nullptr; }
  virtual TKRVExprNodeConst* AsConst() { return nullptr; }
  virtual TKRVExprNodeAggregated* AsAggregate() { return nullptr; }
  virtual bool IsSubquery() const { return false; }

  // Whether it matters for which rows this node is evaluated, whatever its children do.
  virtual bool CountsRows() const {
    return Operator == TKRVExprOperator::Random || Operator == TKRVExprOperator::RowNumber;
  }
  // Known after Bind, as the type is.
  virtual TValueFacts GetFacts() const { return {}; }
  // Whether this node, whatever its children do, has no value for some rows, but an error.
  virtual bool MayFail() const;
  // Whether this node, whatever its children do, gives a value that only the rows decide, cheaply
  // and as often as it is asked.
  bool IsRepeatable() const { return !IsSubquery() && !CountsRows(); }

 protected:
  // The common type of two values, or of all children; throws (ExpressionTypeUnknown) without one.
  static AdvancedType GetCommonType(AdvancedType type, AdvancedType other);
  AdvancedType GetChildrenType() const;

  virtual Ptr CopyWith(std::vector<Ptr> /*children*/) const { return nullptr; }
  template <class Node>
  Ptr MakeCopy(std::vector<Ptr> children) const {
    auto copy = std::make_unique<Node>(Operator);
    copy->Children = std::move(children);
    return copy;
  }
};

// The type of the values, or None when no type fits.
BaseType TypeOf(const TKRVExprNode& node);

class TKRVExprNodeConst final : public TKRVExprNode {
 public:
  explicit TKRVExprNodeConst(TKRVVariant value)
      : TKRVExprNode(TKRVExprOperator::None), Value(std::move(value)) {}

  TKRVVariant Value;
  bool IsTaken =
      false;  // a negative number that was written as subtraction: x - 1 is the sum of x and -1
  bool IsWrittenNumber = false;  // a whole one in the statement, and no parameter
  bool IsWrittenNull = false;    // NULL or an empty text in the statement, and no parameter
  bool HasDoubleQuotes = false;  // a text that may be meant as a column
  bool IsPseudonym = false;      // such a text, and the select list gives that name

  const TKRVVariant& GetValue() override { return Value; }
  AdvancedType GetDataType() const override { return BaseTypeToAdvancedType(Value.DataType()); }
  size_t GetDataSize() override;
  TValueFacts GetFacts() const override { return TValueFacts::Of(Value.DataType()); }
  bool IsFixed() const override { return true; }
  TKRVExprNodeConst* AsConst() override { return this; }

 protected:
  Ptr CopyWith(std::vector<Ptr>) const override {
    auto copy = std::make_unique<TKRVExprNodeConst>(Value);
    copy->IsTaken = IsTaken;
    copy->HasDoubleQuotes = HasDoubleQuotes;
    return copy;
  }
};

// A column as messages name it; the table may be empty.
inline std::string QualifiedName(const std::string& table, const std::string& field) {
  return table.empty() ? field : table + "." + field;
}

class TKRVExprNodeField final : public TKRVExprNode {
 public:
  TKRVExprNodeField(std::string_view table, std::string_view name)
      : TKRVExprNode(TKRVExprOperator::None), TableName(table), FieldName(name) {}

  std::string TableName;  // as written; may be empty
  std::string FieldName;

  std::string FullName() const { return QualifiedName(TableName, FieldName); }

  // Null while unbound.
  const TKRVColumn* GetColumn() const { return column_.Record ? &column_ : nullptr; }

  const TKRVVariant& GetValue() override;
  bool IsNull() override { return !FindField(); }
  void Bind(const TKRVScope& scope) override;
  size_t GetOuterDepth() const override { return outerDepth_; }
  bool IsFixed() const override { return outerDepth_ > 0; }
  bool AppliesTo(TKRVRowSource& rows) const override;
  AdvancedType GetDataType() const override;
  size_t GetDataSize() override;
  TValueFacts GetFacts() const override { return column_.GetFacts(); }
  TKRVExprNodeField* AsField() override { return this; }

 protected:
  Ptr CopyWith(std::vector<Ptr>) const override;

 private:
  const std::byte* FindField() const;  // its bytes in the current record; null for NULL

  TKRVColumn column_;
  size_t outerDepth_ = 0;
  // False once the qualifier was found among visible names: it then means no table with an alias.
  bool mayUseHiddenName_ = true;
  TKRVVariant value_;
};

}  // namespace krv
