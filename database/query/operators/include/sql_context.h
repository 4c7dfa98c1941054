// The context that SQL statements run in (sessions, progress), which the query component
// implements.
#pragma once

#include <functional>
#include <string_view>

#include "session.h"

namespace krv {

class TKRVSQLContext {
 public:
  virtual ~TKRVSQLContext() = default;

  // The session of the query's database, connected.
  virtual TKRVLocalSession& GetSession() = 0;
  // The session of this process's MEMORY database. It lasts longer than a script, for LASTAUTOINC.
  virtual TKRVLocalSession& GetMemorySession() = 0;
  // The session of the database component with that name, as in SELECT … INTO name.table.
  virtual TKRVLocalSession& GetSessionOf(std::string_view databaseName) = 0;

  // Tells the program whether the query's database has this table.
  virtual void NoteLook(std::string_view /*table*/, bool /*isThere*/) {}

  virtual void StartTransaction() = 0;
  virtual void Commit(bool flushBuffers) = 0;
  virtual void Rollback() = 0;

  // Runs long work on a whole table; `what` names it for the user. The work reports its progress,
  // and ends when that returns false.
  using TProgress = std::function<bool(int percent)>;
  virtual void RunLongWork(std::string_view /*what*/,
                           const std::function<void(const TProgress&)>& work) {
    work({});
  }

  bool InMemory = false;          // tables are those of the MEMORY database
  bool DisableTempFiles = false;  // intermediate tables stay in memory
};

}  // namespace krv
