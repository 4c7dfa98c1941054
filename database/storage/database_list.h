// The databases that this process has open: "MEMORY" and "TEMP" always, and those of files, and of sessions that have a
// "TEMP" of their own, for as long as a session is connected.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "database_data.h"

namespace krv {

class DatabaseDataList {
 public:
  static DatabaseDataList& Instance();

  // Use and UseNew count one more user of the session's database, and EndUse one less. So each file is opened once,
  // by one object. The list is locked for a moment only, and not while a database is opened, closed or waited for.
  TKRVDatabaseData& Use(const TKRVLocalSession& session);
  TKRVDatabaseData* UseNew(const TKRVLocalSession& session);  // null when it has users
  void EndUse(const TKRVDatabaseData& database);

 private:
  template <class T>
  friend T& OfThisProcess();
  DatabaseDataList();

  struct File {
    std::unique_ptr<TKRVDatabaseData> database;
    int users;
  };

  TKRVDatabaseData& Add(const std::string& path, const TKRVLocalSession& session);

  std::unique_ptr<TKRVDatabaseData> memory_, temporary_;
  std::mutex lock_;
  std::vector<File> files_;
};

}  // namespace krv
