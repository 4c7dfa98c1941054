#include "table_maintenance.h"

#include <numeric>
#include <optional>

#include "cursor.h"
#include "database_data.h"
#include "native_errors.h"
#include "table_read_lock.h"
#include "unfinished_table.h"

namespace krv {

namespace {

// The records of a table, which is locked from the first question about them until the copy has its name.
class LockedRecords final : public TCursorRecords {
 public:
  explicit LockedRecords(TKRVLocalCursor& cursor) : TCursorRecords(cursor), cursor_(cursor) {}
  int64_t GetRecordCount() override {
    lock_.emplace(cursor_);
    return TCursorRecords::GetRecordCount();
  }

 private:
  TKRVLocalCursor& cursor_;
  std::optional<TTableReadLock> lock_;
};

// Reports an error: with IgnoreErrors in the log, else by throwing it.
bool Fail(const EKRVException& error, const TKRVCopyOptions& options, std::string& log) {
  if (!options.IgnoreErrors) throw error;
  log += error.what();
  log += "\r\n";
  return false;
}

}  // namespace

bool CopyTable(TKRVLocalSession& source, std::string_view name, TKRVLocalSession& dest,
               std::string_view newName, const TKRVTableCopyOptions& options, std::string& log) {
  TKRVLocalCursor from(source, name);
  from.Open();
  TKRVTableStructure structure = ReadStructure(from);
  if (!options.CopyIndexes) structure.Indexes.Clear();
  if (source.DatabaseData() == dest.DatabaseData() && EqualIgnoringCase(name, newName)) {
    return Fail(EKRVException::CreateFmt(errors::CopyTableOntoItself,
                                         "Cannot copy table '%s.%s' into it self",
                                         dest.DatabaseFileName, name),
                options, log);
  }
  LockedRecords records(from);
  return MakeTableOf(records, structure, dest, newName, options, log);
}

bool MakeTableOf(TRecordSource& records, const TKRVTableStructure& structure,
                 TKRVLocalSession& dest, std::string_view newName,
                 const TKRVTableCopyOptions& options, std::string& log,
                 const std::function<void()>& closeSources, TKRVLocalCursor* replaced) {
  const std::string& file = dest.DatabaseFileName;
  const auto refuse = [&] {
    return Fail(EKRVException::CreateFmt(errors::CopyTableExists, "Table '%s.%s' already exists",
                                         file, newName),
                options, log);
  };
  if (!options.Overwrite && dest.TableExists(newName)) return refuse();
  std::optional<TUnfinishedTable> table;
  const auto tryTo = [&](auto work) {
    try {
      work();
      return true;
    } catch (const std::exception& error) {
      if (options.IgnoreErrors && IsWriteFailure(error)) throw;
      return Fail(
          EKRVException::CreateFmt(errors::CopyTableNotCreated, "Create table '%s.%s' error: '%s'",
                                   file, newName, std::string_view(error.what())),
          options, log);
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
  std::vector<int> destFields(structure.Fields.GetCount());
  std::iota(destFields.begin(), destFields.end(), 0);
  const bool complete = CopyRecords(records, table->Cursor(), destFields, copy, log);
  if (isEnded) return false;
  if (closeSources) closeSources();
  bool isNamed = true;
  const auto name = [&] {
    if (replaced)
      table->TakePlaceOf(*replaced);
    else
      isNamed = table->TakeName(options.Overwrite);
  };
  if (!tryTo(name)) return false;
  return isNamed ? complete : refuse();  // another user has made a table of that name meanwhile
}

bool RestructureTable(TKRVLocalSession& session, std::string_view name,
                      const TWantedStructure& wanted, const TKRVCopyOptions& options,
                      std::string& log) {
  if (session.InTransaction) {
    throw EKRVException::CreateFmt(errors::RestructureInTransaction,
                                   "Cannot perform '%s' operation on a database in transaction",
                                   "RestructureTable");
  }
  TKRVLocalCursor from(session, name);
  from.Exclusive = from.IsReplaced = true;
  from.Open();
  const TKRVTableStructure structure = wanted(from);
  std::optional<TUnfinishedTable> table;
  try {
    table.emplace(session, name, structure);
  } catch (const std::exception& error) {
    log += FormatText("Error restructuring table. Cannot create table due to error: %s\r\n",
                      {std::string_view(error.what())});
    return false;
  }
  {
    TCursorRecords records(from);
    std::vector<int> destFields;
    for (const TKRVFieldDef& field : from.FieldDefs)
      destFields.push_back(structure.Fields.IndexOfObjectID(field.ObjectID));
    if (!CopyRecords(records, table->Cursor(), destFields, options, log)) return false;
  }
  table->TakePlaceOf(from);
  return true;
}

}  // namespace krv
