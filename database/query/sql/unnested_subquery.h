// A correlated subquery, unnested: one run gives its results for all rows around it.
//
// Such a subquery often reads the rows around it only in equalities, as in
//
//   EXISTS (SELECT * FROM orders o WHERE o.customer = c.id AND o.total > 100)
//
// Without that equality, grouped by o.customer, it doesn't depend on them any more. Its results are
// kept by these values, and c.id finds the one that it needs.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "key_table.h"
#include "query_parts.h"
#include "row_arena.h"
#include "tree_builder.h"
#include "value_key.h"

namespace krv {

class TUnnestedSubquery {
 public:
  // Takes a copy of the query, which has no operators yet. Null when it isn't of that sort, as far
  // as its text tells. It stands for one value, or else tells whether there are rows.
  static std::unique_ptr<TUnnestedSubquery> Make(const TKRVQueryExpression& query,
                                                 TKRVSQLTables& tables, bool isOneValue);

  bool IsNew() const { return state_ == TState::New; }

  // To be asked before each run of the subquery itself. The first runs are cheaper, so the results
  // are only there after some of them. `outer` are the rows around the subquery.
  bool HasResults(const TKRVScope& outer) {
    if (state_ == TState::Ready) return true;
    workBefore_ = tables_.Work;
    return state_ != TState::Useless && work_ >= nextStep_ && GoOn(outer);
  }

  // For the current rows around the subquery: null when it has no row. Nothing when the subquery
  // itself has to tell, which may be an error.
  const TKRVVariant* FindResult();
  // That which it then told.
  void AddResult(const TKRVVariant& result) {
    work_ += tables_.Work - workBefore_;
    if (isOfNone_) ofNone_ = result;
  }

 private:
  enum class TState : uint8_t { New, Planned, Ready, Useless };

  TUnnestedSubquery(TKRVSQLTables& tables, bool isOneValue);
  bool GoOn(const TKRVScope& outer);
  bool Plan(const TKRVScope& outer);
  void Run();
  // Of all key columns' values, which `valueOf` gives by their numbers. Nothing when one of them is
  // NULL, which equals nothing.
  std::optional<TKeyTable::TKey> MakeKey(auto valueOf);

  TKRVSQLTables& tables_;
  const bool isOneValue_;
  std::unique_ptr<TKRVSelect> select_;  // until the plan is made
  TState state_ = TState::New;
  // Of the subquery's own runs, as TKRVSQLTables counts it.
  int64_t work_ = 0, workBefore_ = 0, nextStep_ = 512;

  std::optional<TUnnestedQuery> query_;
  TKeyTable keys_;
  std::vector<TKeyKind> kinds_;  // of the keys' columns
  TValueKey part_;
  std::vector<std::byte> key_;  // the last one of several columns
  // By key, the row with its value; null for several rows, which are an error if anybody asks.
  std::vector<const std::byte*> rows_;
  TRowArena arena_;
  std::optional<TKRVVariant> ofNone_;  // what aggregates give without rows
  bool isOfNone_ = false;              // that is what was asked for last
  TKRVVariant value_;
};

}  // namespace krv
