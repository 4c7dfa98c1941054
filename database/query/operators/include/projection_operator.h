// The select list: one new record for each row of the input.
//
//   null bitmap  columns in their order  whether the details are made  what they are made of
//
// The last two are only there when details may be postponed.
#pragma once

#include <string>
#include <vector>

#include "carried_columns.h"
#include "made_records.h"
#include "query_operator.h"

namespace krv {

struct TKRVOutputColumn {
  std::string Name;           // unique
  TKRVFieldLink Source;       // of a plain column
  TKRVExpression Expression;  // of a computed one; bound

  TColumnType Type = {};  // set by DescribeOutput
};

void DescribeOutput(TKRVOutputColumn& column);

class TKRVAOTableExpr final : public TKRVAO {
 public:
  // The expressions are bound to the input's rows. Without `hasDetails`, all columns are computed
  // at once, as a reader that compares whole records needs them.
  TKRVAOTableExpr(Ptr input, std::vector<TKRVOutputColumn> columns, bool hasDetails = true);

  // Takes over conditions that also name columns of the select list.
  void TakeLateConditions(TKRVExpression conditions) { late_ = std::move(conditions); }

  void Bind(const TKRVScope& outer) override;
  void First() override;
  bool IsFiltered() const override { return false; }
  int64_t CountRows() override;
  TRowEstimate Estimate() override;
  TTableColumn FindOrigin(const TKRVColumn& column) override;
  void ListOrigins(const TKRVColumn& column, std::vector<TTableColumn>& origins) override;
  void AllowAnyOrder(bool skipRepeats) override;
  void KeepNoObjects() override { keepsObjects_ = false; }
  size_t TakeOrder(const TColumnOrder& order, int64_t wanted) override;
  size_t StartInOrder() override;
  bool GoToEnd(size_t column, bool highest) override;
  void PostponeDetails() override;
  void MakeDetails() override;
  void MakeDetailsOf(TRow row) override;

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
  void PrepareRun();
  void MakeRecord();  // of the input's current row
  bool IsCopy(const TKRVColumn& column) const;
  void ReserveDetails();
  void MakeColumn(std::byte* record, size_t number);
  void MakeDetailsIn(std::byte* record);
  std::byte& AreMade(std::byte* record) const { return record[madeOf_.Offset]; }

  const Ptr input_;
  std::vector<TKRVOutputColumn> columns_;
  TRecordLayout layout_;
  std::vector<std::byte> record_;
  TKRVExpression late_;
  TBoth both_{*this};

  const std::unique_ptr<bool[]> isNeeded_;  // by column
  std::vector<size_t> plain_, details_;     // the numbers of the columns
  std::vector<size_t> made_;                // the plain ones that are needed
  TCarriedColumns carried_;                 // the columns that the details read
  TRecordPart madeOf_;                      // of the record
  // Whether columns read details of the input: plain columns at once, details late.
  bool readsDetailsAtOnce_ = false, readsDetailsLate_ = false;
  bool testsDetails_ = false;  // `late_` reads details, of the input or own ones
  bool keepsObjects_ = true;   // large objects of all rows stay until First is called again
};

}  // namespace krv
