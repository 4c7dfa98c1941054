/*
 * Hands out the database object behind a session and counts the users of those that belong to
 * files. Use and UseNew turn the session's file name into a canonical path and look it up under
 * the lock; a path that is not in the list yet is added with one user. EndUse takes that user off
 * again and, at zero, erases the entry, which destroys the object. So a call of Use, or of UseNew
 * that gave a database, needs its own EndUse.
 */
#include "database_list.h"

#include <algorithm>
#include <filesystem>

#include "file_databases.h"
#include "forks.h"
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

DatabaseDataList& DatabaseDataList::Instance() { return OfThisProcess<DatabaseDataList>(); }

DatabaseDataList::DatabaseDataList()
    : memory_(std::make_unique<TKRVMemoryDatabaseData>()),
      temporary_(std::make_unique<TKRVTemporaryDatabaseData>()) {}

TKRVDatabaseData& DatabaseDataList::Use(const TKRVLocalSession& session) {
  if (session.DatabaseName == "MEMORY") return *memory_;
  if (session.DatabaseName == "TEMP")
    return session.IsAlone ? *std::make_unique<TKRVTemporaryDatabaseData>().release() : *temporary_;
  const std::string path = FullPath(session.DatabaseFileName);
  const std::lock_guard lock(lock_);
  // This finds a file only if its Name is the very path that Add was given.
  const auto found =
      std::ranges::find(files_, path, [](const File& file) { return file.database->Name; });
  if (found == files_.end()) return Add(path, session);
  ++found->users;
  return *found->database;
}

TKRVDatabaseData* DatabaseDataList::UseNew(const TKRVLocalSession& session) {
  if (session.DatabaseName == "MEMORY" || session.DatabaseName == "TEMP") return nullptr;
  const std::string path = FullPath(session.DatabaseFileName);
  const std::lock_guard lock(lock_);
  const auto isSame = [&](const File& file) { return file.database->Name == path; };
  if (std::ranges::any_of(files_, isSame)) return nullptr;
  return &Add(path, session);
}

TKRVDatabaseData& DatabaseDataList::Add(const std::string& path, const TKRVLocalSession& session) {
  files_.push_back({MakeDiskDatabase(path, session), 1});
  return *files_.back().database;
}

void DatabaseDataList::EndUse(const TKRVDatabaseData& database) {
  if (&database == memory_.get() || &database == temporary_.get()) return;
  const std::lock_guard lock(lock_);
  const auto found =
      std::ranges::find(files_, &database, [](const File& file) { return file.database.get(); });
  // Not shared and not in the list, so Use released it to a single session. The pointer takes it
  // back and deletes it at once.
  if (found == files_.end())
    const std::unique_ptr<const TKRVDatabaseData> ofOneSession(&database);
  else if (--found->users == 0)
    files_.erase(found);
}

}  // namespace krv
