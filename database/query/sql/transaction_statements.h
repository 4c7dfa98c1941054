// START TRANSACTION, COMMIT and ROLLBACK.
#pragma once

#include "sql_command.h"
#include "token_reader.h"

namespace krv {

class TKRVSQLStartTransaction final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override { tables.Context().StartTransaction(); }
};

class TKRVSQLCommit final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override { tables.Context().Commit(Flush); }

  bool Flush = false;  // wait until the data are on the disk
};

class TKRVSQLRollback final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override { tables.Context().Rollback(); }
};

// Each operation starts at the statement's first word.
class TKRVTransactionParser : private TKRVTokenReader {
 public:
  explicit TKRVTransactionParser(TKRVLexer& lexer) : TKRVTokenReader(lexer) {}

  std::unique_ptr<TKRVSQLCommand> ParseStart();
  std::unique_ptr<TKRVSQLCommand> ParseCommit();
  std::unique_ptr<TKRVSQLCommand> ParseRollback();

 private:
  // Skips words without effect, such as WORK or ISOLATION LEVEL, and says whether FLUSH is among
  // them. Throws (CommandEndExpected) at a word that begins the next statement: without its
  // semicolon, that would be skipped, too.
  bool SkipOptions();
};

}  // namespace krv
