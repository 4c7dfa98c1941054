// The context of a data set's filter: it offers LASTAUTOINC, but no subquery (FilterWithSubquery).
#pragma once

#include "expression_host.h"
#include "sql_tables.h"

namespace krv {

// The host must outlive the expressions that were parsed with it, and `context` must outlive the
// host.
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
