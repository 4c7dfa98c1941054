#include "table_maintenance.h"

#include <numeric>

#include "cursor.h"
#include "database_data.h"
#include "unique_name.h"

namespace krv {

namespace {

std::string FreeTableName(TKRVLocalSession& session, std::string_view prefix) {
  for (;;) {
    std::string name = MakeUniqueName(prefix);
    if (!session.TableExists(name)) return name;
  }
}

// What programs left that were killed while they restructured a table.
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
  try {
    CreateTable(dest, newName, structure);
  } catch (const std::exception& error) {
    if (options.IgnoreErrors && IsWriteFailure(error)) throw;
    return fail(EKRVException::CreateFmt(errors::CopyTableNotCreated,
                                         "Create table '%s.%s' error: '%s'", file, newName,
                                         std::string_view(error.what())));
  }

  TKRVLocalCursor to(dest, newName);
  to.Exclusive = true;
  to.Open();
  std::vector<int> destFields(from.FieldDefs.GetCount());
  std::iota(destFields.begin(), destFields.end(), 0);
  const ReadLock unchanged(from);
  TCursorRecords records(from);
  return CopyRecords(records, to, destFields, options, log);
}

bool RestructureTable(TKRVLocalSession& session, std::string_view name,
                      const TKRVTableStructure& wanted, const TKRVCopyOptions& options,
                      std::string& log) {
  if (session.InTransaction) {
    throw EKRVException::CreateFmt(errors::RestructureInTransaction,
                                   "Cannot perform '%s' operation on a database in transaction",
                                   "RestructureTable");
  }
  // The new table is built under another name and takes the old one's when it is complete.
  DeleteUnfinishedTables(session);
  const std::string otherName = FreeTableName(
      session, TKRVLocalSession::kUnfinishedTable + ("OLD_" + std::string(name) + "_"));
  TKRVLocalCursor other(session, otherName);
  other.Exclusive = true;
  // Until it is open, somebody who restructures another table may take it for a leftover.
  const auto isGone = [&] { return !session.TableExists(otherName); };
  const auto isCreated = [&] {
    CreateTable(session, otherName, wanted, name);
    try {
      other.Open();
    } catch (const EKRVException&) {
      if (isGone()) return false;
      other.DeleteTable();
      throw;
    }
    return true;
  };
  try {
    while (!isCreated()) {
    }
  } catch (const std::exception& error) {
    log += FormatText("Error restructuring table. Cannot create table due to error: %s\r\n",
                      {std::string_view(error.what())});
    return false;
  }

  bool complete = false;
  try {
    TKRVLocalCursor from(session, name);
    from.Exclusive = true;
    from.Open();
    std::vector<int> destFields;
    for (const TKRVFieldDef& field : from.FieldDefs) {
      const int sameField = wanted.Fields.IndexOfObjectID(field.ObjectID);
      destFields.push_back(sameField >= 0 ? sameField : wanted.Fields.IndexOfName(field.Name));
    }
    {
      TCursorRecords records(from);
      complete = CopyRecords(records, other, destFields, options, log);
    }
    if (complete) from.ExchangeNames(other);
  } catch (...) {
    other.DeleteTable();
    throw;
  }
  try {
    other.DeleteTable();  // the old one, or what there is of the new one
  } catch (const std::exception& error) {
    if (isGone()) return complete;
    log += FormatText("Error restructuring table. Cannot delete table due to error: %s\r\n",
                      {std::string_view(error.what())});
    return false;
  }
  return complete;
}

}  // namespace krv
