#include "transaction_statements.h"

#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

namespace {

bool BeginsStatement(Keyword word) {
  switch (word) {
    case Keyword::Select:
    case Keyword::Insert:
    case Keyword::Update:
    case Keyword::Delete:
    case Keyword::Create:
    case Keyword::Drop:
    case Keyword::Alter:
    case Keyword::Rename:
    case Keyword::Truncate:
    case Keyword::Start:
    case Keyword::Commit:
    case Keyword::Rollback:
      return true;
    default:
      return false;
  }
}

}  // namespace

std::unique_ptr<TKRVSQLCommand> TKRVTransactionParser::ParseStart() {
  NextToken();
  if (Is(tktNone))
    FailAt(errors::TransactionEndsEarly,
           "Unexpected end of SQL command found at line %d, column %d");
  Expect(Keyword::Transaction, errors::TransactionExpected);
  SkipOptions();
  return std::make_unique<TKRVSQLStartTransaction>();
}

std::unique_ptr<TKRVSQLCommand> TKRVTransactionParser::ParseCommit() {
  auto commit = std::make_unique<TKRVSQLCommit>();
  NextToken();
  commit->Flush = SkipOptions();
  return commit;
}

std::unique_ptr<TKRVSQLCommand> TKRVTransactionParser::ParseRollback() {
  NextToken();
  SkipOptions();
  return std::make_unique<TKRVSQLRollback>();
}

bool TKRVTransactionParser::SkipOptions() {
  bool hasFlush = false;
  for (; !Is(tktNone); NextToken()) {
    if (BeginsStatement(Token.ReservedWord)) FailExpecting(errors::CommandEndExpected, ";");
    hasFlush |= Is(Keyword::Flush);
  }
  return hasFlush;
}

}  // namespace krv
