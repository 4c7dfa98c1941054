// A SELECT inside an expression.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "expr_subquery.h"
#include "known_results.h"
#include "query_operator.h"
#include "query_parts.h"
#include "sql_tables.h"
#include "unnested_subquery.h"
#include "value_set.h"
#include "watched_rows.h"

namespace krv {

// The operators are built once. A correlated subquery runs anew for each of the rows around it; for
// any other, one run serves for all.
class TKRVSQLSubquery final : public TKRVExprNodeSubquery {
 public:
  TKRVSQLSubquery(std::unique_ptr<TKRVQueryExpression> query, TKRVSQLTables& tables,
                  bool singleField, bool singleRow)
      : query_(std::move(query)),
        tables_(tables),
        singleField_(singleField),
        singleRow_(singleRow),
        countsRows_(krv::CountsRows(*query_)),
        mayFail_(singleRow && !HasOneRow(*query_)) {}

  bool IsOneValue() const override { return singleRow_; }
  std::span<const TKRVColumn> GetOwnColumns() const override {
    if (around_.Watches.empty()) return {};
    return around_.Watches[0]->Columns;
  }
  std::span<const TKRVColumnName> GetOwnNames() const override {
    if (around_.Watches.empty()) return {};
    return around_.Watches[0]->Names;
  }
  bool CountsRows() const override { return countsRows_ && (!rows_ || IsCorrelated()); }
  const TKRVVariant& GetValue() override;
  bool HasRows() override;
  const std::vector<TKRVVariant>& GetValues() override {
    ReadValues();
    return values_.Values();
  }
  bool Contains(const TKRVVariant& probe) override;
  bool Compares(const TKRVVariant& probe, TKRVExprOperator op, TKRVQuantifier quantifier) override;

  void Bind(const TKRVScope& scope) override;
  size_t GetOuterDepth() const override;
  bool IsFixed() const override;
  bool AppliesTo(TKRVRowSource& rows) const override;
  AdvancedType GetDataType() const override;
  size_t GetDataSize() override;
  TValueFacts GetFacts() const override;

 protected:
  // The copy has the results of this subquery, which must outlive it.
  Ptr CopyWith(std::vector<Ptr> children) const override;

 private:
  bool IsCorrelated() const { return around_.IsRead(); }
  void Start();  // a run
  // Returns a result that is known without a run, or null. AddKnown then stores what the run has
  // found.
  const TKRVVariant* FindKnown();
  void AddKnown(const TKRVVariant& result);
  std::optional<bool> LookUp(const TKRVVariant& probe);
  void ReadValues();
  void FindEnds();

  const std::unique_ptr<TKRVQueryExpression> query_;
  TKRVSQLTables& tables_;
  const bool singleField_, singleRow_;
  const bool countsRows_;  // with ROWNUM or RAND
  const bool mayFail_;     // if it has no row, or several, for a row around it
  TWatchedScope around_;
  TKRVAO::Ptr rows_;

  TKnownResults known_;
  std::unique_ptr<TUnnestedSubquery> unnested_;
  bool isUnnested_ = false;  // `unnested_` has the results
  double lookUps_ = 0;

  // The results of the last run.
  std::optional<bool> hasRows_;
  bool hasValue_ = false;
  TKRVVariant value_;
  bool hasValues_ = false;
  TValueSet values_;                     // of the only column
  const TKRVVariant* lowest_ = nullptr;  // of `values_`; null: not looked for yet
  const TKRVVariant* highest_ = nullptr;
};

// Stands for a subquery in copies of the condition that contains it, and shares its results. So the subquery must not
// depend on the rows around it.
class TSameSubquery final : public TKRVExprNodeSubquery {
 public:
  explicit TSameSubquery(TKRVSQLSubquery& original) : original_(original) {}

  bool IsOneValue() const override { return original_.IsOneValue(); }
  const TKRVVariant& GetValue() override { return original_.GetValue(); }
  bool HasRows() override { return original_.HasRows(); }
  const std::vector<TKRVVariant>& GetValues() override { return original_.GetValues(); }
  bool Contains(const TKRVVariant& probe) override { return original_.Contains(probe); }
  bool Compares(const TKRVVariant& probe, TKRVExprOperator op, TKRVQuantifier all) override {
    return original_.Compares(probe, op, all);
  }
  AdvancedType GetDataType() const override { return original_.GetDataType(); }
  size_t GetDataSize() override { return original_.GetDataSize(); }
  TValueFacts GetFacts() const override { return original_.GetFacts(); }

 protected:
  Ptr CopyWith(std::vector<Ptr>) const override {
    return std::make_unique<TSameSubquery>(original_);
  }

 private:
  TKRVSQLSubquery& original_;
};

// The last value that the session drew for an autoincrement field.
class TKRVExprNodeLastAutoinc final : public TKRVExprNode {
 public:
  TKRVExprNodeLastAutoinc(TKRVSQLTables& tables, std::string_view table, bool inMemory,
                          std::string_view field);
  const TKRVVariant& GetValue() override;
  AdvancedType GetDataType() const override;

 private:
  size_t FindField(TKRVLocalCursor& cursor) const;

  TKRVSQLTables& tables_;
  TKRVTableName table_;
  const std::string field_;
  TKRVVariant value_;
};

}  // namespace krv
