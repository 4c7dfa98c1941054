#include "filter_host.h"

#include "native_errors.h"
#include "sql_subquery.h"

namespace krv {

std::unique_ptr<TKRVExprNodeSubquery> TKRVFilterHost::ParseSubquery(TKRVLexer&, bool, bool) {
  throw EKRVException(errors::FilterWithSubquery, "A filter cannot hold a subquery");
}

TKRVExprNode::Ptr TKRVFilterHost::MakeLastAutoinc(std::string_view table, bool inMemory,
                                                  std::string_view field) {
  return std::make_unique<TKRVExprNodeLastAutoinc>(tables_, table, inMemory, field);
}

}  // namespace krv
