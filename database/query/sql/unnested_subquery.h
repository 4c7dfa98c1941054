// A correlated subquery, unnested: one run gives its results for all rows around it.
//
// Such a subquery often reads the rows around it only in equalities, as in
//
//   EXISTS (SELECT * FROM orders o WHERE o.customer = c.id AND o.total > 100)
//
// Without that equality, and grouped by o.customer, the subquery no longer depends on the rows
// around it. Its results are stored in a hash table by o.customer, and c.id finds the one that is
// needed.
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
  // Takes a copy of the query, which has no operators yet. Returns null when the query's text shows
  // that it can't be unnested. The subquery stands for one value, or else tells whether there are
  // rows.
  static std::unique_ptr<TUnnestedSubquery> Make(const TKRVQueryExpression& query,
                                                 TKRVSQLTables& tables, bool isOneValue);

  bool IsNew() const { return state_ == TState::New; }

  // Call this before each run of the subquery itself. A few such runs are cheaper than unnesting,
  // so the results are only there after some of them. `outer` are the rows around the subquery.
  bool HasResults(const TKRVScope& outer) {
    if (state_ == TState::Ready) return true;
    workBefore_ = tables_.Work;
    return state_ != TState::Useless && work_ >= nextStep_ && GoOn(outer);
  }

  // The result for the current rows around the subquery; a null value when it has no row. Returns a
  // null pointer when the subquery itself has to run, which may end in an error.
  const TKRVVariant* FindResult();
  // Stores the result of that run.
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
  // Makes the hash key from the values of all key columns, which `valueOf` gives by their numbers.
  // Nothing when one of them is NULL, which equals nothing.
  std::optional<TKeyTable::TKey> MakeKey(auto valueOf);

  TKRVSQLTables& tables_;
  const bool isOneValue_;
  std::unique_ptr<TKRVSelect> select_;  // until the plan is made
  TState state_ = TState::New;
  // The work of the subquery's own runs, as TKRVSQLTables counts it.
  int64_t work_ = 0, workBefore_ = 0, nextStep_ = 512;

  std::optional<TUnnestedQuery> query_;
  TKeyTable keys_;
  std::vector<TKeyKind> kinds_;  // of the keys' columns
  TValueKey part_;
  std::vector<std::byte> key_;  // the last one, if there are several columns
  // By key, the row with its value. Null when there are several rows, which is an error as soon as
  // that key is looked up.
  std::vector<const std::byte*> rows_;
  TRowArena arena_;
  std::optional<TKRVVariant> ofNone_;  // the value that aggregates give without rows
  bool isOfNone_ = false;              // the last key looked up had no rows
  TKRVVariant value_;
};

}  // namespace krv
