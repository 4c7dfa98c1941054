#include "sql_processor.h"

#include "data_parser.h"
#include "ddl_parser.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "sql_query.h"
#include "sql_subquery.h"
#include "syntax_hints.h"
#include "transaction_statements.h"

namespace krv {

// A script that runs: its text and its statements.
//
// All statements are parsed before the first one runs. The parsed statements of a long script, such
// as a dump of tables, aren't kept: each is parsed again when its turn comes, which takes less time
// than filling the memory with all of them.
class TKRVSQLProcessor::TScript : private TKRVExpressionHost {
 public:
  TScript(TKRVSQLTables& tables, const std::string& text, const TKRVSQLParams& params)
      : lexer_(text, &params), tables_(tables) {
    constexpr size_t kMostKept = 64;
    for (; lexer_.NextCommand(); ++count_) {
      commands_.push_back(ParseCommand());
      if (count_ >= kMostKept) commands_.clear();
    }
    if (count_ == 0) throw EKRVException(errors::ScriptBlank, "Blank SQL command");
    if (commands_.empty()) lexer_.Restart();
  }

  // Executes the statements. The last one stays, since it owns its result.
  void Run(bool requestLive, int64_t& rows, int32_t& line, std::vector<std::string>& notes) {
    for (size_t i = 0; i < count_; ++i) {
      last_.reset();
      last_ = TakeCommand(i);
      for (int tries = 1;; ++tries) {
        line = last_->LineNum;
        last_->RequestLive = requestLive;
        last_->IsResultWanted = i + 1 == count_;
        if (IsExecuted(tries == kMostTries)) break;
        last_ = ParseAgain(i);
      }
      notes.insert(notes.end(), last_->Notes.begin(), last_->Notes.end());
      rows += last_->RowsAffected;
    }
  }

  TKRVSQLCommand& LastCommand() { return *last_; }

 private:
  static constexpr int kMostTries = 100;

  // False when the plan is outdated: another user has replaced a table before the statement had
  // locked it, or dropped an index that the plan uses. The statement then has to begin anew.
  bool IsExecuted(bool isLastTry) {
    const TStoppedClock clock;
    tables_.KeepDatabase(last_->KeepsDatabaseFor());
    try {
      last_->Execute(tables_);
      return true;
    } catch (const EKRVException& error) {
      const bool isOutdated =
          error.NativeError == errors::TableReplaced || error.NativeError == errors::IndexMissing;
      if (!isOutdated || isLastTry) throw;
    }
    last_.reset();
    tables_.CloseIdle();
    return false;
  }

  std::unique_ptr<TKRVSQLCommand> TakeCommand(size_t number) {
    if (!commands_.empty()) return std::move(commands_[number]);
    lexer_.NextCommand();
    return ParseCommand();
  }
  std::unique_ptr<TKRVSQLCommand> ParseAgain(size_t number) {
    lexer_.Restart();
    for (size_t i = 0; i <= number; ++i) lexer_.NextCommand();
    return ParseCommand();
  }
  std::unique_ptr<TKRVSQLCommand> ParseCommand() {
    TToken token;
    lexer_.GetCurrentToken(token);
    const int32_t line = token.LineNum;
    auto command = ParseCommand(token);
    command->LineNum = line;
    return command;
  }
  std::unique_ptr<TKRVSQLCommand> ParseCommand(TToken& token);
  std::unique_ptr<TKRVSQLCommand> ParseQuery() {
    return std::make_unique<TKRVSQLQuery>(TKRVSelectParser(lexer_, *this).ParseStatement());
  }

  std::unique_ptr<TKRVExprNodeSubquery> ParseSubquery(TKRVLexer& lexer, bool singleField,
                                                      bool singleRow) override {
    return std::make_unique<TKRVSQLSubquery>(TKRVSelectParser(lexer, *this).ParseQuery(), tables_,
                                             singleField, singleRow);
  }
  TKRVExprNode::Ptr MakeLastAutoinc(std::string_view table, bool inMemory,
                                    std::string_view field) override {
    return std::make_unique<TKRVExprNodeLastAutoinc>(tables_, table, inMemory, field);
  }

  TKRVLexer lexer_;
  TKRVSQLTables& tables_;
  size_t count_ = 0;  // of statements
  std::vector<std::unique_ptr<TKRVSQLCommand>> commands_;
  std::unique_ptr<TKRVSQLCommand> last_;
};

std::unique_ptr<TKRVSQLCommand> TKRVSQLProcessor::TScript::ParseCommand(TToken& token) {
  // These statements are parsed from behind their first word.
  const auto ddl = [this, &token](auto parse) {
    lexer_.GetNextToken(token);
    return (TKRVDDLParser(lexer_, *this).*parse)();
  };
  switch (token.ReservedWord) {
    case Keyword::Select:
      return ParseQuery();
    case Keyword::Insert:
      return TKRVDataParser(lexer_, *this).ParseInsert();
    case Keyword::Update:
      return TKRVDataParser(lexer_, *this).ParseUpdate();
    case Keyword::Delete:
      return TKRVDataParser(lexer_, *this).ParseDelete();
    case Keyword::Create:
      return ddl(&TKRVDDLParser::ParseCreate);
    case Keyword::Drop:
      return ddl(&TKRVDDLParser::ParseDrop);
    case Keyword::Alter:
      return ddl(&TKRVDDLParser::ParseAlter);
    case Keyword::Rename:
      return ddl(&TKRVDDLParser::ParseRename);
    case Keyword::Truncate:
      return ddl(&TKRVDDLParser::ParseTruncate);
    case Keyword::Start:
      return TKRVTransactionParser(lexer_).ParseStart();
    case Keyword::Commit:
      return TKRVTransactionParser(lexer_).ParseCommit();
    case Keyword::Rollback:
      return TKRVTransactionParser(lexer_).ParseRollback();
    default:
      if (token.TokenType == tktLeftParenthesis) return ParseQuery();
      throw EKRVException::CreateFmt(
          token.TokenType == tktReservedWord ? errors::StatementExpected : errors::StatementUnknown,
          "SQL token expected, but '%s' found at line %d, column %d" + GetSyntaxHint(lexer_),
          token.Text, token.LineNum, token.ColumnNum);
  }
}

TKRVSQLProcessor::TKRVSQLProcessor(TKRVSQLContext& context) : context_(context) {}
TKRVSQLProcessor::~TKRVSQLProcessor() = default;

TKRVLocalCursor* TKRVSQLProcessor::ExecQuery() {
  rowsAffected_ = 0;
  lastLine_ = 0;
  notes_.clear();
  resultReadOnly_ = true;
  isResultStored_ = false;
  script_.reset();
  if (!tables_ || !KeepsTables) tables_ = std::make_unique<TKRVSQLTables>(context_);
  tables_->MayChange = false;
  try {
    auto script = std::make_unique<TScript>(*tables_, SQLText, Params);
    script->Run(RequestLive, rowsAffected_, lastLine_, notes_);
    script_ = std::move(script);
  } catch (...) {
    tables_.reset();
    throw;
  }
  if (!KeepsTables) tables_->CloseIdle();
  tables_->KeepDatabase({});
  TKRVSQLCommand& last = script_->LastCommand();
  resultReadOnly_ = last.ResultReadOnly;
  isResultStored_ = last.IsResultStored;
  TKRVLocalCursor* const rows = last.GetResultCursor();
  if (rows)
    rows->SetToBegin();
  else
    CloseRows();  // with the tables that the last statement read
  return rows;
}

void TKRVSQLProcessor::RefreshRows() { script_->LastCommand().RefreshRows(); }

void TKRVSQLProcessor::CloseRows() {
  script_.reset();
  if (!KeepsTables) tables_.reset();
}

}  // namespace krv
