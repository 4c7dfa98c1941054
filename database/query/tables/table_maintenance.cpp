#include "table_maintenance.h"

#include <numeric>
#include <optional>

#include "cursor.h"
#include "database_data.h"
#include "unique_name.h"

namespace krv {

namespace {

// What programs left that were killed while they built a table.
void DeleteUnfinishedTables(TKRVLocalSession& session) {
  for (const std::string& name : session.DatabaseData()->GetTablesList()) {
    if (!name.starts_with(TKRVLocalSession::kUnfinishedTable)) continue;
    try {
      TKRVLocalCursor(session, name).DeleteTable();
    } catch (const EKRVException&) {
      // Somebody is at work on it.
    }
  }
}

// A table that nobody sees until it is complete. Then it gets its name in one step, also that of one
// whose place it takes.
class TUnfinishedTable {
 public:
  TUnfinishedTable(TKRVLocalSession& session, std::string_view name,
                   const TKRVTableStructure& structure)
      : cursor_(session, FreeName(session, name)), name_(name) {
    cursor_.Exclusive = true;
    while (!Create(structure)) {
    }
  }
  // Deletes it, or the table whose place it took.
  ~TUnfinishedTable() {
    try {
      if (!isDone_) Delete();
    } catch (const std::exception&) {
      // The next one who builds a table does it.
    }
  }
  TUnfinishedTable(const TUnfinishedTable&) = delete;

  TKRVLocalCursor& Cursor() { return cursor_; }

  void TakeName() {
    TKRVLocalCursor old(*cursor_.Session, name_);
    old.Exclusive = true;
    if (cursor_.Session->TableExists(name_)) old.Open();
    const bool isFirst = !old.IsOpen();
    TakePlaceOf(old);
    isDone_ = isFirst;
  }
  void TakePlaceOf(TKRVLocalCursor& old) { old.ExchangeNames(cursor_); }

  void Delete() {
    isDone_ = true;
    try {
      cursor_.DeleteTable();
    } catch (const std::exception&) {
      if (!IsGone()) throw;
    }
  }

 private:
  static std::string FreeName(TKRVLocalSession& session, std::string_view name) {
    DeleteUnfinishedTables(session);
    constexpr size_t kLongestStart = 200;  // of 255 characters
    const std::string start =
        TKRVLocalSession::kUnfinishedTable + std::string(name.substr(0, kLongestStart)) + "_";
    for (;;) {
      std::string free = MakeUniqueName(start);
      if (!session.TableExists(free)) return free;
    }
  }

  bool IsGone() const { return !cursor_.Session->TableExists(cursor_.TableName); }

  // False when somebody who builds another table took it for a leftover, before it was open.
  bool Create(const TKRVTableStructure& structure) {
    CreateTable(*cursor_.Session, cursor_.TableName, structure, name_);
    try {
      cursor_.Open();
    } catch (const EKRVException&) {
      if (IsGone()) return false;
      cursor_.DeleteTable();
      throw;
    }
    return true;
  }

  TKRVLocalCursor cursor_;
  const std::string name_;
  bool isDone_ = false;
};

// Others don't change a table while it is copied: the copy has no half of their transactions.
class ReadLock {
 public:
  explicit ReadLock(TKRVLocalCursor& cursor) : cursor_(cursor) {
    if (!cursor.LockTable(TKRVTableLockType::Read, 900, 100))
      throw EKRVException::CreateFmt(errors::CopyTableLocked,
                                     "Cannot copy table '%s'. Table is locked", cursor.TableName);
  }
  ~ReadLock() {
    try {
      cursor_.UnlockTable(TKRVTableLockType::Read);
    } catch (const std::exception&) {
      // It ends with the session at the latest.
    }
  }
  ReadLock(const ReadLock&) = delete;

 private:
  TKRVLocalCursor& cursor_;
};

// Where the data of each old field go. One that was dropped has a namesake only if that is new: a
// field that was renamed so brings its own data.
std::vector<int> MatchFields(const TKRVFieldDefs& old, const TKRVAdvFieldDefs& wanted) {
  std::vector<int> fields;
  for (const TKRVFieldDef& field : old) {
    int match = wanted.IndexOfObjectID(field.ObjectID);
    if (match < 0) {
      const TKRVAdvFieldDef* const namesake = wanted.FindByName(field.Name);
      const bool isNew = namesake && old.IndexOfObjectID(namesake->ObjectID) < 0;
      if (isNew) match = wanted.IndexOfName(field.Name);
    }
    fields.push_back(match);
  }
  return fields;
}

}  // namespace

bool CopyTable(TKRVLocalSession& source, std::string_view name, TKRVLocalSession& dest,
               std::string_view newName, const TKRVTableCopyOptions& options, std::string& log) {
  TKRVLocalCursor from(source, name);
  from.Open();
  TKRVTableStructure structure = ReadStructure(from);
  if (!options.CopyIndexes) structure.Indexes.Clear();

  const auto fail = [&](const EKRVException& error) {
    if (!options.IgnoreErrors) throw error;
    log += error.what();
    log += "\r\n";
    return false;
  };
  const std::string& file = dest.DatabaseFileName;
  if (source.DatabaseData() == dest.DatabaseData() && EqualIgnoringCase(name, newName)) {
    return fail(EKRVException::CreateFmt(errors::CopyTableOntoItself,
                                         "Cannot copy table '%s.%s' into it self", file, name));
  }
  if (!options.Overwrite && dest.TableExists(newName)) {
    return fail(EKRVException::CreateFmt(errors::CopyTableExists, "Table '%s.%s' already exists",
                                         file, newName));
  }
  std::optional<TUnfinishedTable> table;
  const auto tryTo = [&](auto work) {
    try {
      work();
      return true;
    } catch (const std::exception& error) {
      if (options.IgnoreErrors && IsWriteFailure(error)) throw;
      return fail(EKRVException::CreateFmt(errors::CopyTableNotCreated,
                                           "Create table '%s.%s' error: '%s'", file, newName,
                                           std::string_view(error.what())));
    }
  };
  if (!tryTo([&] { table.emplace(dest, newName, structure); })) return false;

  bool isEnded = false;
  TKRVCopyOptions copy = options;
  if (options.Progress) {
    copy.Progress = [&](int percent) {
      isEnded = !options.Progress(percent);
      return !isEnded;
    };
  }
  std::vector<int> destFields(from.FieldDefs.GetCount());
  std::iota(destFields.begin(), destFields.end(), 0);
  bool complete;
  {
    const ReadLock unchanged(from);
    TCursorRecords records(from);
    complete = CopyRecords(records, table->Cursor(), destFields, copy, log);
  }
  return !isEnded && tryTo([&] { table->TakeName(); }) && complete;
}

bool RestructureTable(TKRVLocalSession& session, std::string_view name,
                      const TKRVTableStructure& wanted, const TKRVCopyOptions& options,
                      std::string& log) {
  if (session.InTransaction) {
    throw EKRVException::CreateFmt(errors::RestructureInTransaction,
                                   "Cannot perform '%s' operation on a database in transaction",
                                   "RestructureTable");
  }
  std::optional<TUnfinishedTable> table;
  try {
    table.emplace(session, name, wanted);
  } catch (const std::exception& error) {
    log += FormatText("Error restructuring table. Cannot create table due to error: %s\r\n",
                      {std::string_view(error.what())});
    return false;
  }
  TKRVLocalCursor from(session, name);
  from.Exclusive = true;
  from.Open();
  {
    TCursorRecords records(from);
    const std::vector<int> destFields = MatchFields(from.FieldDefs, wanted.Fields);
    if (!CopyRecords(records, table->Cursor(), destFields, options, log)) return false;
  }
  table->TakePlaceOf(from);
  try {
    table->Delete();
  } catch (const std::exception& error) {
    log += FormatText("Error restructuring table. Cannot delete table due to error: %s\r\n",
                      {std::string_view(error.what())});
    return false;
  }
  return true;
}

}  // namespace krv
