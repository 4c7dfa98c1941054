// The query planner: turns a query's syntax tree into a tree of operators.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "group_operator.h"
#include "join_operator.h"
#include "limited_operator.h"
#include "projection_operator.h"
#include "query_parts.h"
#include "sql_tables.h"

namespace krv {

// A correlated SELECT without the equalities that tie it to the rows around it (unnested_subquery.h).
struct TUnnestedQuery {
  TKRVAO::Ptr Rows;                         // their last columns are the keys
  TKRVAOLimited* Source = nullptr;          // the rows of FROM and WHERE
  std::vector<TKRVExpression> OuterValues;  // the values that the keys must equal
  bool IsGrouped = false;                   // there is one row for each combination of keys

  std::span<const TKRVFieldLink> Keys() const {
    return std::span(Rows->Fields).last(OuterValues.size());
  }
};

// The rows of a finished tree are single records. The tree takes the expressions out of the query.
class TKRVTreeBuilder {
 public:
  // `outer`: the rows of the enclosing queries, for a subquery.
  TKRVTreeBuilder(TKRVSQLTables& tables, TKRVScope outer)
      : tables_(tables), outer_(std::move(outer)), useFiles_(!tables.Context().DisableTempFiles) {}

  TKRVAO::Ptr Build(TKRVQueryExpression& query);
  // Returns nothing when the query has no such equality. The select list may be empty.
  std::optional<TUnnestedQuery> BuildUnnested(TKRVSelect& select);

 private:
  using Ptr = TKRVAO::Ptr;
  using SortSpecs = std::vector<TKRVSortSpecification>;

  // The columns that a caller needs aren't marked yet.
  Ptr BuildQuery(TKRVQueryExpression& query);

  // One SELECT (tree_builder.cpp).
  Ptr BuildSelect(TKRVSelect& select, const SortSpecs& orderOfAll);
  void ResolveAliases(TKRVExpression& condition, const TKRVSelect& select, TKRVAO& rows) const;
  TKRVExpression TakeUnknown(TKRVExpression& condition, TKRVAO& rows) const;
  bool Knows(TKRVExprNode& condition, TKRVAO& rows) const;
  void CheckNames(const TKRVExpression& late, TKRVAO& source, const TKRVAO& output) const;
  void CheckQualifiers(const TKRVSelect& select, TKRVAO& rows) const;
  std::vector<TKRVOutputColumn> MakeOutput(TKRVSelect& select, TKRVAO& rows) const;
  static void AddSortColumns(const SortSpecs& order, const TKRVAO& rows, bool isGrouped,
                             std::vector<TKRVOutputColumn>& columns);
  static Ptr KeepFirstColumns(Ptr rows, size_t count);
  Ptr Order(Ptr rows, const SortSpecs& order, bool distinct = false, bool orderByAll = false,
            int64_t limit = -1) const;

  // Groups (group_builder.cpp).
  std::unique_ptr<TKRVAOGroupBy> BuildGroups(TKRVSelect& select, Ptr source) const;
  TKRVGroupKey MakeGroupKey(const TKRVFieldReference& field, TKRVSelect& select,
                            const TKRVAO& source) const;
  void CheckGrouped(const TKRVSelect& select, TKRVAOGroupBy& groups, const TKRVAO& source) const;

  // FROM and set operations (source_builder.cpp).
  Ptr BuildSource(TKRVSelect& select);
  std::vector<Ptr> BuildTablesOfInnerJoins(std::span<TKRVTableReference> references,
                                           TKRVExpression& where) const;
  std::vector<Ptr> BuildReferences(TKRVSelect& select, TKRVExpression& pending);
  const TKRVFieldLink* FindField(const TKRVAO& rows, const TKRVExprNodeField& field) const;
  std::vector<TKRVJoinPair> TakeJoinPairs(TKRVExpression& condition, const TKRVAO& left,
                                          const TKRVAO& right,
                                          std::span<const TKRVJoinPair> common = {}) const;
  Ptr JoinAll(std::vector<Ptr> inputs, TKRVExpression& where) const;
  Ptr BuildReference(TKRVTableReference& reference, TKRVExpression& where, TKRVExpression& pending);
  Ptr BuildJoin(TKRVTableReference& reference, TKRVExpression& where, TKRVExpression& pending);
  using TColumnNumbers = std::pair<size_t, size_t>;  // of a left and a right column
  static Ptr UniteColumns(Ptr join, std::vector<TColumnNumbers> pairs, bool needsRecord);
  // Throws the error of an ON condition that can't be used.
  [[noreturn]] void FailOn(const TKRVExpression& condition, TKRVAO& rows) const;
  Ptr BuildSetOperation(TKRVQueryExpression& query);

  TKRVSQLTables& tables_;
  const TKRVScope outer_;
  const bool useFiles_;
  std::vector<std::string> visibleNames_;  // of the tables in the FROM that is being built
  std::vector<const TKRVAO*> sources_;     // of all SELECTs that were built, for messages
};

}  // namespace krv
