// The select list: one new record for each row of the input.
#pragma once

#include <string>
#include <vector>

#include "made_records.h"
#include "query_operator.h"

namespace krv {

struct TKRVOutputColumn {
  std::string Name;           // unique
  TKRVFieldLink Source;       // of a plain column
  TKRVExpression Expression;  // of a computed one; bound

  // What the column holds. DescribeOutput finds it out.
  AdvancedType Type = AdvancedType::None;
  size_t Length = 0;
};

void DescribeOutput(TKRVOutputColumn& column);

class TKRVAOTableExpr final : public TKRVAO {
 public:
  // The expressions read the columns of `names` if that is given, and else those of the input.
  TKRVAOTableExpr(Ptr input, std::vector<TKRVOutputColumn> columns,
                  std::unique_ptr<TKRVRowSource> names = nullptr);

  // Conditions that also name columns of the select list.
  void TakeLateConditions(TKRVExpression conditions) { late_ = std::move(conditions); }

  void Bind(const TKRVScope& outer) override;
  void First() override;
  bool IsFiltered() const override { return false; }
  int64_t CountRows() override;
  TRowEstimate Estimate() override;
  TTableColumn FindOrigin(const TKRVColumn& column) override;
  void AllowAnyOrder(bool skipRepeats) override;
  size_t TakeOrder(const TColumnOrder& order, int64_t wanted) override;
  bool IsDetail(const TKRVColumn& column) const override;
  void PostponeDetails() override { postponesDetails_ = true; }
  void MakeDetails() override;

 protected:
  bool MakeRow() override;

 private:
  // The columns of the input and of the select list together.
  struct TBoth : TKRVRowSource {
    explicit TBoth(TKRVAOTableExpr& owner) : own(owner) {}
    bool FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                    TKRVColumn& column) override;
    void ReadLargeObject(const TKRVColumn&, const std::byte*, TKRVVariant&) override {}
    TKRVAOTableExpr& own;
  };

  bool CountsRows() const;
  void FindDetails();
  void MakeColumn(size_t number);

  const Ptr input_;
  const std::unique_ptr<TKRVRowSource> names_;
  std::vector<TKRVOutputColumn> columns_;
  TRecordLayout layout_;
  std::vector<std::byte> record_;
  TKRVExpression late_;
  TBoth both_{*this};

  std::vector<size_t> plain_, details_;  // the numbers of the columns
  bool postponesDetails_ = false;
  bool readsDetails_ = false;  // of the input
};

}  // namespace krv
