// The syntax tree of queries: SELECTs, their table references and set operations. select_parser.h
// makes these, tree_builder.h turns them into operators.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "expression.h"
#include "query_terms.h"

namespace krv {

// An item of a select list: a column of the result, or all columns of a table.
struct TKRVSelectListItem {
  std::string TableName;      // the qualifier of a plain field; may be empty
  std::string FieldName;      // of a plain field; "*" for all
  TKRVExpression Expression;  // of any other item
  std::string Pseudonym;      // its name in the result; empty: none given

  bool AllFields() const { return FieldName == "*"; }
  bool IsExpression() const { return !Expression.IsEmpty(); }
};

// A column that a clause names: GROUP BY, CORRESPONDING, a key of a join.
struct TKRVFieldReference {
  std::string TableName;  // may be empty
  std::string FieldName;
};

struct TKRVSortSpecification {
  std::string TableName;     // may be empty
  std::string FieldName;     // a column's name or its number, counted from 1
  bool MayBeNumber = false;  // but [2024] is a name
  bool Descending = false;

  // The column's number; nothing when the column is named.
  std::optional<int64_t> GetNumber() const;
};

struct TKRVQueryExpression;

// A table, a derived table, or two of these joined.
struct TKRVTableReference {
  TKRVTableName Table;
  std::string Pseudonym;

  std::unique_ptr<TKRVQueryExpression> Subquery;  // of a derived table

  std::unique_ptr<TKRVTableReference> Left, Right;  // of a join
  TKRVJoinType JoinType = TKRVJoinType::Inner;
  bool Natural = false;
  std::vector<std::string> UsingFields;
  TKRVExpression OnCondition;

  bool IsJoin() const { return Left != nullptr; }
};

// The target of SELECT … INTO.
struct TKRVIntoTable {
  std::string DatabaseName;  // of a database component; empty: the query's
  std::string TableName;     // empty: there is no INTO
  bool InMemory = false;
  bool Immediate = false;
};

struct TKRVSelect {
  bool IsOperand = false;  // a subquery whose only column is compared or reckoned with
  bool Distinct = false;
  int64_t TopCount = -1;                       // -1: all rows
  int64_t TopFirstRow = 1;                     // the first of them, counted from 1
  std::vector<TKRVSelectListItem> SelectList;  // empty: all fields
  TKRVIntoTable Into;
  std::vector<TKRVTableReference> TableRefs;
  TKRVExpression WhereCondition;
  std::vector<TKRVFieldReference> GroupByFields;
  TKRVExpression HavingCondition;
  std::vector<TKRVSortSpecification> SortSpecs;
};

// One SELECT, or two query expressions combined.
struct TKRVQueryExpression {
  std::unique_ptr<TKRVSelect> Select;

  TKRVSetOperation Operation = TKRVSetOperation::None;
  std::unique_ptr<TKRVQueryExpression> Left, Right;
  bool All = false;                              // keep duplicates
  bool Corresponding = false;                    // pair columns by name
  std::vector<std::string> CorrespondingFields;  // only these; empty: all
  size_t Depth = 0;                              // set operations on the left in each other

  bool InParentheses = false;

  // The order of the combined rows. The ORDER BY of a plain SELECT is in that SELECT.
  std::vector<TKRVSortSpecification> SortSpecs;
};

// Whether the query has a ROWNUM or RAND anywhere.
bool CountsRows(const TKRVQueryExpression& query);
// Whether the query always gives exactly one row: it has aggregates without groups.
bool HasOneRow(const TKRVQueryExpression& query);

}  // namespace krv
