// What the filter of a data set may ask of its database: LASTAUTOINC, but no subquery
// (FilterWithSubquery).
#pragma once

#include "expression_host.h"
#include "sql_tables.h"

namespace krv {

// It outlives the expressions that were parsed with it, and the context outlives it.
class TKRVFilterHost final : public TKRVExpressionHost {
 public:
  explicit TKRVFilterHost(TKRVSQLContext& context) : tables_(context) {}

  std::unique_ptr<TKRVExprNodeSubquery> ParseSubquery(TKRVLexer& lexer, bool singleField,
                                                      bool singleRow) override;
  TKRVExprNode::Ptr MakeLastAutoinc(std::string_view table, bool inMemory,
                                    std::string_view field) override;

 private:
  TKRVSQLTables tables_;
};

}  // namespace krv
