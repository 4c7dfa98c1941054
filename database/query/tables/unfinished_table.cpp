#include "unfinished_table.h"

#include "beyond_memory_limit.h"
#include "database_data.h"
#include "native_errors.h"
#include "retry.h"
#include "unique_name.h"
#include "utf8.h"

namespace krv {

namespace {

// Deletes the unfinished tables of programs that were killed. A table that is in use is still being
// built: waiting for it may take long, or be a deadlock, if its builder needs a table that this
// session has open.
void DeleteUnfinishedTables(TKRVLocalSession& session) {
  for (const std::string& name : session.DatabaseData()->GetTablesList()) {
    if (!name.starts_with(TKRVLocalSession::kUnfinishedTable)) continue;
    try {
      TKRVLocalCursor(session, name).DeleteTable(kOneTry);
    } catch (const EKRVException&) {
      // The table is in use: it stays.
    }
  }
}

std::string FreeName(TKRVLocalSession& session, std::string_view name) {
  DeleteUnfinishedTables(session);
  constexpr size_t kLongestStart = 200;  // of 255 characters
  const std::string start =
      TKRVLocalSession::kUnfinishedTable + std::string(FirstCharacters(name, kLongestStart)) + "_";
  for (;;) {
    std::string free = MakeUniqueName(start);
    if (!session.TableExists(free)) return free;
  }
}

}  // namespace

TUnfinishedTable::TUnfinishedTable(TKRVLocalSession& session, std::string_view name,
                                   const TKRVTableStructure& structure)
    : cursor_(session, FreeName(session, name)), name_(name) {
  cursor_.Exclusive = true;
  while (!Create(structure)) cursor_.TableName = FreeName(session, name);
}

TUnfinishedTable::~TUnfinishedTable() {
  const TKRVBeyondMemoryLimit mayFinish;
  try {
    if (!isDone_) cursor_.DeleteTable();
  } catch (const std::exception&) {
    // A destructor can't report this: the unfinished table may stay in the file.
  }
}

// False when another program has just taken the name, or has deleted the table as a leftover before
// it was open.
bool TUnfinishedTable::Create(const TKRVTableStructure& structure) {
  if (!CreateTable(*cursor_.Session, cursor_.TableName, structure, name_)) return false;
  try {
    cursor_.Open();
  } catch (const EKRVException&) {
    if (IsGone()) return false;
    cursor_.DeleteTable();
    throw;
  }
  return true;
}

bool TUnfinishedTable::TakeName(bool replaces) {
  TKRVLocalCursor old(*cursor_.Session, name_);
  old.Exclusive = true;
  for (;;) {
    const bool isFirst = !replaces || !old.OpenIfThere();
    try {
      TakePlaceOf(old);
      isDone_ |= isFirst;
      return true;
    } catch (const EKRVException& error) {
      if (!isFirst || error.NativeError != errors::TableExists) throw;
    }
    if (!replaces) return false;
  }
}

}  // namespace krv
