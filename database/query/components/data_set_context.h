// The SQL context of a data set: gives its statements and filters the sessions, settings and
// progress of their component.
#pragma once

#include <vector>

#include "engine_data_set.h"
#include "sql_context.h"

namespace krv {

// A context may only be used while its data set holds the database.
class TKRVDataSetContext : public TKRVSQLContext {
 public:
  explicit TKRVDataSetContext(TKRVDataSet& dataSet) : dataSet_(dataSet) {}
  ~TKRVDataSetContext() override;

  // Call this before each run. It takes over the settings of the data set and its database.
  // `isSilent`: the progress of long work isn't shown.
  void Start(bool isSilent);
  void End() { running_.Release(); }

  // Locks the connections of the other databases that the statements use.
  void HoldConnections(TKRVHeldConnections& held) const;
  bool TryToHoldConnections(TKRVHeldConnections& held) const;  // without waiting

  void ReplaceDatabase(const TKRVDatabase& old, TKRVDatabase& other);  // see TKRVDataSet

  TKRVLocalSession& GetSession() override { return dataSet_.Handle(); }
  TKRVLocalSession& GetMemorySession() override { return dataSet_.Database().MemoryHandle(); }
  TKRVLocalSession& GetSessionOf(std::string_view databaseName) override;
  void NoteLook(std::string_view table, bool isThere) override;
  void StartTransaction() override;
  void Commit(bool flushBuffers) override;
  void Rollback() override;
  void RunLongWork(std::string_view what,
                   const std::function<void(const TProgress&)>& work) override;

 private:
  TKRVLocalSession& FindSessionOf(std::string_view databaseName);

  TKRVDataSet& dataSet_;
  bool isSilent_ = true;
  std::vector<TKRVDatabase*> others_;  // opened by GetSessionOf
  TKRVHeldConnections running_;        // their connections, while statements run
};

}  // namespace krv
