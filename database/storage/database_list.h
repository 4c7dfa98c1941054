// The databases that this process has open: "MEMORY" and "TEMP" always, and those of files for as
// long as a session is connected.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "database_data.h"

namespace krv {

class DatabaseDataList {
 public:
  static DatabaseDataList& Instance();

  // Held while a database is looked for, opened or closed, so that each file has one object.
  std::recursive_mutex& Lock() { return lock_; }

  // The database that a session names. Find: null when it isn't there.
  TKRVDatabaseData* Find(const TKRVLocalSession& session);
  TKRVDatabaseData& FindOrOpen(const TKRVLocalSession& session);
  void RemoveIfUnused(TKRVDatabaseData& database);

 private:
  DatabaseDataList();

  std::unique_ptr<TKRVDatabaseData> memory_, temporary_;
  std::recursive_mutex lock_;
  std::vector<std::unique_ptr<TKRVDatabaseData>> files_;
};

}  // namespace krv
