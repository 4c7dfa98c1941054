#include "sql_tables.h"

#include "krv_exception.h"

namespace krv {

namespace {

TKRVLocalCursor& Opened(TKRVLocalCursor& cursor, const TKRVTableName& name) {
  try {
    cursor.Open();
  } catch (const std::exception& error) {
    throw EKRVException::CreateFmt(10303, "Cannot open table %s, InMemory = %d: %s", name.TableName,
                                   name.InMemory, error.what());
  }
  return cursor;
}

}  // namespace

TOpenTable::TOpenTable(TKRVLocalSession& session, const TKRVTableName& name)
    : Cursor(session, name.TableName), Record(Opened(Cursor, name)) {}

TKRVLocalSession& TKRVSQLTables::GetSession(const TKRVTableName& name) {
  if (name.InMemory || context_.InMemory) return GetOwnSession("MEMORY");
  if (name.DatabaseName.empty()) return context_.GetSession();
  auto [found, isNew] = files_.try_emplace(name.DatabaseName);
  TKRVLocalSession& session = found->second;
  if (isNew) {
    session.DatabaseName = name.DatabaseName;
    session.DatabaseFileName = name.DatabaseName;
    session.Password.Text = name.Password;
    session.MultiUser = context_.GetSession().MultiUser;
  }
  if (!session.GetConnected()) session.SetConnected(true);
  return session;
}

TKRVLocalSession& TKRVSQLTables::GetOwnSession(const std::string& databaseName) {
  TKRVLocalSession& session = processDatabases_[databaseName];
  if (!session.GetConnected()) {
    session.DatabaseName = databaseName;
    session.SetConnected(true);
  }
  return session;
}

std::unique_ptr<TOpenTable> TKRVSQLTables::Open(const TKRVTableName& name) {
  return std::make_unique<TOpenTable>(GetSession(name), name);
}

TOpenTable& TKRVSQLTables::OpenForInserts(const TKRVTableName& name) {
  if (!inserts_ || insertsName_ != name) {
    inserts_.reset();
    inserts_ = Open(name);
    insertsName_ = name;
  }
  return *inserts_;
}

}  // namespace krv
