#include "database_list.h"

#include <algorithm>
#include <filesystem>

#include "file_databases.h"
#include "memory_database.h"
#include "temporary_database.h"

namespace krv {
namespace {

// The canonical path, so that one file never gets two handles in a process: its byte locks would
// conflict.
std::string FullPath(const std::string& fileName) {
  std::error_code error;
  const auto path = std::filesystem::weakly_canonical(fileName, error);
  return error ? fileName : path.string();
}

}  // namespace

// It is never destroyed: sessions that end with the program still find it.
DatabaseDataList& DatabaseDataList::Instance() {
  static DatabaseDataList& list = *new DatabaseDataList;
  return list;
}

DatabaseDataList::DatabaseDataList()
    : memory_(std::make_unique<TKRVMemoryDatabaseData>()),
      temporary_(std::make_unique<TKRVTemporaryDatabaseData>()) {}

TKRVDatabaseData* DatabaseDataList::Find(const TKRVLocalSession& session) {
  const std::lock_guard lock(lock_);
  if (session.DatabaseName == "MEMORY") return memory_.get();
  if (session.DatabaseName == "TEMP") return temporary_.get();
  const auto found =
      std::ranges::find(files_, FullPath(session.DatabaseFileName), &TKRVDatabaseData::Name);
  return found == files_.end() ? nullptr : found->get();
}

TKRVDatabaseData& DatabaseDataList::FindOrOpen(const TKRVLocalSession& session) {
  const std::lock_guard lock(lock_);
  if (TKRVDatabaseData* found = Find(session)) return *found;
  return *files_.emplace_back(MakeDiskDatabase(FullPath(session.DatabaseFileName), session));
}

void DatabaseDataList::RemoveIfUnused(TKRVDatabaseData& database) {
  const std::lock_guard lock(lock_);
  if (database.HasSessions()) return;
  std::erase_if(files_, [&](const auto& owned) { return owned.get() == &database; });
}

}  // namespace krv
