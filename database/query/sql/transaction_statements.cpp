#include "transaction_statements.h"

namespace krv {

std::unique_ptr<TKRVSQLCommand> TKRVTransactionParser::ParseStart() {
  NextToken();
  if (Is(tktNone))
    FailAt(errors::TransactionEndsEarly,
           "Unexpected end of SQL command found at line %d, column %d");
  Expect(Keyword::Transaction, errors::TransactionExpected);
  return std::make_unique<TKRVSQLStartTransaction>();
}

std::unique_ptr<TKRVSQLCommand> TKRVTransactionParser::ParseCommit() {
  auto commit = std::make_unique<TKRVSQLCommit>();
  for (; !Is(tktNone); NextToken()) commit->Flush |= Is(Keyword::Flush);
  return commit;
}

}  // namespace krv
