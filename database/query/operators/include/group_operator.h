// GROUP BY: one row for each group of rows, with the values that they have in common.
#pragma once

#include <string>
#include <vector>

#include "expr_aggregate.h"
#include "key_table.h"
#include "made_records.h"
#include "row_order.h"

namespace krv {

// A column or expression of GROUP BY.
struct TKRVGroupKey {
  std::string Name;           // of the column in the operator's rows
  TKRVFieldLink Source;       // of a plain column
  TKRVExpression Expression;  // of a computed one
};

// The columns stand in the order of the input's columns, computed ones last. The rows come in the
// order of the keys. Without keys there is exactly one row, even if the input is empty.
//
// Expressions that read these rows may contain aggregates over the input. This operator accumulates
// them, and selects the current row's group in them.
class TKRVAOGroupBy final : public TKRVAO {
 public:
  TKRVAOGroupBy(Ptr input, std::vector<TKRVGroupKey> keys);

  // Registers the aggregates in an expression that will read this operator's rows, and binds their
  // arguments. The expression stays where it is, or moves with its tree.
  void AddAggregates(const TKRVExpression& expression, const TKRVScope& outer);

  void Bind(const TKRVScope& outer) override;
  void First() override;
  bool KeepsRecords() const override { return true; }
  void AllowAnyOrder(bool /*skipRepeats*/) override { allowsAnyOrder_ = true; }

 protected:
  bool MakeRow() override;

 private:
  void ReadKey();
  size_t FindGroup();
  bool TakeFromTable();

  const Ptr input_;
  std::vector<TKRVGroupKey> keys_;
  std::vector<TKRVExprNodeAggregated*> aggregates_;
  bool argumentsCountRows_ = false;
  bool readsDetails_ = false;  // of the input
  bool allowsAnyOrder_ = false;
  TRecordLayout layout_;

  // The groups, by the key of their record. The aggregates use the same group numbers.
  TKeyTable groups_;
  std::vector<std::byte> record_;
  TRecordKey key_;
  std::vector<TKRVColumn> largeColumns_;
  TRowArena arena_;                        // of records with large objects, which differ from keys
  std::vector<const std::byte*> records_;  // by group
  std::vector<TSortedRow> order_;
  size_t lastGroup_ = 0, next_ = 0;
};

}  // namespace krv
