#include "data_set_context.h"

#include <mutex>

#include "database.h"
#include "database_session.h"
#include "session.h"

namespace krv {

TKRVDataSetContext::~TKRVDataSetContext() {
  for (TKRVDatabase* database : others_) {
    const std::lock_guard lock(SessionListLock());
    std::erase(database->dataSets_, &dataSet_);
    database->Session().CloseDatabase(*database);
  }
}

void TKRVDataSetContext::Start(bool isSilent) {
  isSilent_ = isSilent || dataSet_.Database().SilentMode;
  InMemory = dataSet_.InMemory();
  DisableTempFiles = dataSet_.Database().DisableTempFiles;
}

TKRVLocalSession& TKRVDataSetContext::GetSessionOf(std::string_view databaseName) {
  TKRVSession& session = dataSet_.Database().Session();
  const std::lock_guard lock(SessionListLock());
  if (session.FindDatabase(databaseName, dataSet_.Owner()) == &dataSet_.Database())
    return GetSession();
  for (TKRVDatabase* database : others_)
    if (EqualIgnoringCase(database->DatabaseName(), databaseName)) return *database->Handle();
  TKRVDatabase& other =
      *others_.emplace_back(&session.OpenDatabase(databaseName, dataSet_.Owner()));
  // The data set may show a table of that database, so it has to close when the database does.
  other.dataSets_.push_back(&dataSet_);
  return *other.Handle();
}

void TKRVDataSetContext::StartTransaction() { dataSet_.Database().StartTransaction(); }
void TKRVDataSetContext::Commit(bool flushBuffers) { dataSet_.Database().Commit(flushBuffers); }
void TKRVDataSetContext::Rollback() { dataSet_.Database().Rollback(); }

void TKRVDataSetContext::RunLongWork(std::string_view what,
                                     const std::function<void(const TProgress&)>& work) {
  static const TKRVNotifyEvent kNoEvent;
  static const TKRVProgressEvent kNoProgressEvent;
  TKRVProgressReport report(dataSet_, kNoEvent, kNoProgressEvent, kNoEvent, what, isSilent_);
  work([&report](int percent) { return report.Show(percent); });
}

}  // namespace krv
