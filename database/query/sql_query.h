// A query that runs: a SELECT, or several that are combined.
#pragma once

#include <memory>

#include "query_parts.h"
#include "sql_command.h"

namespace krv {

class TKRVSQLQuery final : public TKRVSQLCommand {
 public:
  TKRVSQLQuery(TKRVLexer& lexer, TKRVExpressionHost& host);
  ~TKRVSQLQuery() override;

  void Execute(TKRVSQLTables& tables) override;
  TKRVLocalCursor* GetResultCursor() override;

 private:
  std::unique_ptr<TKRVQueryExpression> query_;
};

}  // namespace krv
