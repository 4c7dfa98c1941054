/*
 * Gives the SQL of one data set the sessions it works with: its own, and those of other databases
 * that it names. GetSessionOf opens such a database at its first use and remembers it in others_,
 * and running_ holds its connection until End. A later run can lock the remembered connections
 * beforehand with HoldConnections or TryToHoldConnections. Transactions begin and end on the data
 * set's own session only.
 */
#include "data_set_context.h"

#include <algorithm>
#include <mutex>

#include "database.h"
#include "database_session.h"
#include "session.h"

namespace krv {

// Undoes what FindSessionOf has registered. The data set leaves the list first, as a database that
// closes also closes the data sets in its list.
TKRVDataSetContext::~TKRVDataSetContext() {
  if (others_.empty()) return;
  const std::lock_guard lock(SessionListLock());
  for (TKRVDatabase* database : others_) {
    std::erase(database->dataSets_, &dataSet_);
    database->Session().CloseDatabase(*database);
  }
}

void TKRVDataSetContext::Start(bool isSilent) {
  isSilent_ = isSilent || dataSet_.Database().SilentMode;
  InMemory = dataSet_.InMemory();
  DisableTempFiles = dataSet_.Database().DisableTempFiles;
}

// The locks are copied first: a database may end now, and another component take over its
// connection.
void TKRVDataSetContext::HoldConnections(TKRVHeldConnections& held) const {
  if (others_.empty()) return;
  std::vector<std::shared_ptr<TKRVConnectionLock>> turns;
  {
    const std::lock_guard lock(SessionListLock());
    for (const TKRVDatabase* database : others_) turns.push_back(database->Handle()->Turn);
  }
  for (std::shared_ptr<TKRVConnectionLock>& turn : turns) held.Add(std::move(turn));
}

// Stops at the first connection that is in use. Those added before stay in `held`, so after false
// the caller still has to release them.
bool TKRVDataSetContext::TryToHoldConnections(TKRVHeldConnections& held) const {
  return std::ranges::all_of(others_, [&held](const TKRVDatabase* database) {
    return held.TryToAdd(database->Handle()->Turn);
  });
}

void TKRVDataSetContext::ReplaceDatabase(const TKRVDatabase& old, TKRVDatabase& other) {
  std::ranges::replace(others_, const_cast<TKRVDatabase*>(&old), &other);
}

TKRVLocalSession& TKRVDataSetContext::GetSessionOf(std::string_view databaseName) {
  TKRVLocalSession& found = FindSessionOf(databaseName);
  // Waits only after FindSessionOf has unlocked the session list: a thread that uses the
  // connection may need that list to finish.
  running_.Add(found.Turn);
  return found;
}

TKRVLocalSession& TKRVDataSetContext::FindSessionOf(std::string_view databaseName) {
  TKRVSession& session = dataSet_.Database().Session();
  {
    const std::lock_guard lock(SessionListLock());
    // A name that leads to the data set's own database gets the session it already has, not a
    // second connection.
    if (session.FindDatabase(databaseName, dataSet_.Owner()) == &dataSet_.Database())
      return GetSession();
    for (TKRVDatabase* database : others_)
      if (EqualIgnoringCase(database->DatabaseName(), databaseName)) return *database->Handle();
  }
  // The data set may show a table of that database, so it has to close when the database does.
  TKRVLocalSession* found = nullptr;
  session.OpenDatabase(databaseName, dataSet_.Owner(), [&](TKRVDatabase& other) {
    others_.push_back(&other);
    other.dataSets_.push_back(&dataSet_);
    found = other.Handle();
  });
  return *found;
}

void TKRVDataSetContext::NoteLook(std::string_view table, bool isThere) {
  dataSet_.Database().looks_.Note(table, isThere);
}

// The statement holds the connection already, so these don't lock it.
void TKRVDataSetContext::StartTransaction() {
  const TComponent* const owner = dataSet_.Owner();
  TKRVDatabase& database = dataSet_.Database();
  // With a common owner, the transaction counts as the component's own and gets no heirs. Without
  // an owner it doesn't.
  database.BeginTransaction(GetSession(), owner && owner == database.Owner());
}
void TKRVDataSetContext::Commit(bool flushBuffers) { GetSession().Commit(flushBuffers); }
void TKRVDataSetContext::Rollback() { GetSession().Rollback(); }

void TKRVDataSetContext::RunLongWork(std::string_view what,
                                     const std::function<void(const TProgress&)>& work) {
  const TKRVNotifyEvent kNoEvent;
  const TKRVProgressEvent kNoProgressEvent;
  TKRVProgressReport report(dataSet_, kNoEvent, kNoProgressEvent, kNoEvent, what, isSilent_);
  work([&report](int percent) { return report.Show(percent); });
}

}  // namespace krv
