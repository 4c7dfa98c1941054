#include "query.h"

#include "database.h"
#include "database_session.h"
#include "sql_processor.h"

namespace krv {

// What the statements of one run ask for, and the processor that runs them.
class TKRVQuery::Context : public TKRVSQLContext {
 public:
  Context(TKRVQuery& query, bool isSilent)
      : query_(query), isSilent_(isSilent || query.Database().SilentMode) {
    InMemory = query.InMemory();
    DisableTempFiles = query.Database().DisableTempFiles;
  }
  ~Context() override {
    processor_.reset();  // the rows may be those of another database
    for (TKRVDatabase* database : others_) database->Session().CloseDatabase(*database);
  }

  TKRVLocalSession& GetSession() override { return query_.Handle(); }
  TKRVLocalSession& GetSessionOf(std::string_view databaseName) override {
    TKRVSession& session = query_.Database().Session();
    others_.push_back(&session.OpenDatabase(databaseName, query_.Owner()));
    return *others_.back()->Handle();
  }

  void StartTransaction() override { query_.Database().StartTransaction(); }
  void Commit(bool flushBuffers) override { query_.Database().Commit(flushBuffers); }
  void Rollback() override { query_.Database().Rollback(); }

  void RunLongWork(std::string_view what,
                   const std::function<void(const TProgress&)>& work) override {
    static const TKRVNotifyEvent kNoEvent;
    static const TKRVProgressEvent kNoProgressEvent;
    TKRVProgressReport report(query_, kNoEvent, kNoProgressEvent, kNoEvent, what, isSilent_);
    work([&report](int percent) { return report.Show(percent); });
  }

  TKRVSQLProcessor& Processor() { return *processor_; }

 private:
  std::unique_ptr<TKRVSQLProcessor> processor_ = std::make_unique<TKRVSQLProcessor>(*this);
  TKRVQuery& query_;
  const bool isSilent_;
  std::vector<TKRVDatabase*> others_;
};

TKRVQuery::TKRVQuery(TComponent* owner) : TKRVDataSet(owner) {}

TKRVQuery::~TKRVQuery() { Disconnect(); }

void TKRVQuery::SetSQL(std::string_view text) {
  if (text == sql_) return;
  Disconnect();
  sql_ = text;
  if (!ParamCheck) return;
  TParams params = TParams::ParseSQL(text);
  params.AssignValues(Params);
  Params = std::move(params);
}

void TKRVQuery::SetDataSource(TDataSource* source) {
  if (IsLinkedTo(source)) DatabaseError("Circular datalinks are not allowed", this);
  masterLink_.SetDataSource(source);
}

void TKRVQuery::Disconnect() {
  Close();
  context_.reset();
}

TKRVLocalCursor* TKRVQuery::Execute(bool isSilent) {
  if (sql_.empty()) throw EKRVException(20034, "No SQL statement available");
  if (sql_.size() < 2) throw EKRVException(30142, "No SQL statement available");
  if (const TDataSet* master = masterLink_.DataSet(); master && master->Active()) {
    for (TParam& param : Params) {
      if (!param.Bound) param.Value = master->FieldByName(param.Name).GetValue();
    }
  }
  rowsAffected_ = -1;
  context_ = std::make_unique<Context>(*this, isSilent);
  TKRVSQLProcessor& processor = context_->Processor();
  processor.SQLText = sql_;
  processor.RequestLive = RequestLive;
  for (const TParam& param : Params) {
    TKRVSQLParam& given = processor.Params.Add();
    given.Name = param.Name;
    static_cast<TKRVVariant&>(given) = param.Value;
  }
  TKRVLocalCursor* rows = processor.ExecQuery();
  rowsAffected_ = processor.RowsAffected();
  return rows;
}

void TKRVQuery::ExecSQL() {
  CheckInactive();
  const DatabaseUse use(*this);
  Execute(false);
  context_.reset();
}

bool TKRVQuery::Run() {
  CheckInactive();
  const DatabaseUse use(*this);
  rows_ = Execute(false);
  if (rows_) {
    Open();
  } else {
    context_.reset();
  }
  return Active();
}

int32_t TKRVQuery::FailedLine() const { return context_ ? context_->Processor().LastLine() : 0; }

TKRVLocalCursor* TKRVQuery::CreateHandle() {
  return rows_ ? std::exchange(rows_, nullptr) : Execute(true);
}

void TKRVQuery::DestroyHandle() { context_.reset(); }

bool TKRVQuery::GetCanModify() const {
  return TKRVDataSet::GetCanModify() && context_ && !context_->Processor().ResultReadOnly();
}

void TKRVQuery::InternalRefresh() {
  if (GetCanModify()) return;
  // The rows are a copy: the text has to run again.
  Close();
  Open();
}

void TKRVQuery::RefreshParams() {
  if (!Active() || !masterLink_.Active() || masterLink_.DataSet()->State() == dsSetKey) return;
  DisableControls();
  try {
    Close();
    Open();
  } catch (...) {
    EnableControls();
    throw;
  }
  EnableControls();
}

}  // namespace krv
