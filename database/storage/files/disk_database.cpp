#include "disk_database.h"

#include <algorithm>

#include "disk_table.h"
#include "file_databases.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "process_locks.h"
#include "retry.h"

namespace krv {
namespace {

// The ID of a session that copies a file with a single user, whose other sessions share one ID. The copy begins to read
// only when these have committed. It has an ID of its own because damaged pages are read for it, too.
constexpr TKRVSessionID kCopySession{1};

}  // namespace

TKRVDiskDatabaseData::TKRVDiskDatabaseData(std::string_view fileName,
                                           const TKRVLocalSession& settings)
    : TKRVDatabaseData(fileName),
      password_(settings.Password),
      pageSize_(settings.PageSize),
      pagesPerExtent_(settings.ExtentPageCount),
      maxConnections_(settings.MaxConnections),
      startsIncomplete_(settings.StartsIncomplete) {}

TKRVDiskDatabaseData::~TKRVDiskDatabaseData() { CloseFile(); }

TKRVDiskPageManager& TKRVDiskDatabaseData::Pages() {
  if (!pages_)
    throw EKRVException(errors::DatabaseNotOpened, "Error - database file is not opened.");
  return *pages_;
}

void TKRVDiskDatabaseData::CreateDatabase() {
  const std::lock_guard lock(lock_);
  constexpr int32_t kMostConnections = 100'000'000;  // their locks have to fit in a file
  if (maxConnections_ < 1 || maxConnections_ > kMostConnections)
    throw EKRVException::CreateFmt(
        errors::DatabaseFormatInvalid,
        "Cannot create a database for %d connections. There may be 1 to %d", maxConnections_,
        kMostConnections);
  const auto pages = TKRVDiskPageManager::CreateDatabaseFile(Name, password_, pagesPerExtent_,
                                                             pageSize_, !startsIncomplete_);
  if (startsIncomplete_) pages->SetComplete(false);
  TKRVSystemDirectory::CreateFile(*pages);
  TKRVSystemDirectory directory;
  directory.sessions = TKRVActiveSessionsFile(*pages).CreateFile(maxConnections_);
  directory.tableList = TKRVTableListFile(*pages).CreateFile();
  directory.Save(*pages);
  pages->ApplyChanges(kSystemSession);
}

// Sessions

void TKRVDiskDatabaseData::OpenFile(TKRVLocalSession& session) {
  TKRVDiskPageManager::OpenMode mode{
      .multiUser = session.MultiUser, .exclusive = session.Exclusive, .readOnly = session.ReadOnly};
  pages_ = TKRVDiskPageManager::OpenDatabaseFile(Name, session.Password, mode);
  // If a killed process left a commit unfinished, the next one that opens the file takes it back.
  const bool isWhole = !mode.isUnfinished || pages_->TakeBackUnfinishedCommit();
  needsRepair_ = mode.needsRepair || !isWhole;
  isCutShort_ = mode.isCutShort;
  // A copy that has the file open exclusively can do without a part of its system files.
  if (session.GetIgnorePageOwner() && pages_->IsExclusive())
    pages_->SetCopying(kSystemSession, true);
  try {
    OpenSystemFiles();
  } catch (const EKRVException&) {
    if (!pages_->IsWithoutCommit()) throw;
    throw EKRVException(errors::DatabaseNotMade,
                        "The file has no tables: a program ended while it made the database");
  }

  if (pages_->IsShared())
    use_ = TKRVDatabaseUse::Shared;
  else if (!mode.isInUse && (pages_->IsExclusive() || sessionsFile_->LockAllSlots()))
    use_ = TKRVDatabaseUse::Alone;
  else
    use_ = TKRVDatabaseUse::Onlooker;  // the session slots stay with those who came earlier
  ReadOnly = mode.readOnly || IsOnlooker();
  pages_->SetSoleWriter(!HasOtherWriters() && !ReadOnly);
  Turn.SetNeeded(!IsShared());
  if (IsShared()) locks_.Begin(*pages_);
}

void TKRVDiskDatabaseData::OpenSystemFiles() {
  const TKRVSystemDirectory directory = TKRVSystemDirectory::Load(*pages_);
  sessionsFile_ = std::make_unique<TKRVActiveSessionsFile>(*pages_);
  try {
    sessionsFile_->OpenFile(directory.sessions);
  } catch (const EKRVException&) {
    if (!pages_->IsCopying(kSystemSession)) throw;  // only those who share the file need its slots
  }
  tableList_ = std::make_unique<TKRVTableListFile>(*pages_, directory.tableList);
  recordPageOwners_ = std::make_unique<TKRVRecordPageOwners>(*pages_, *tableList_);
}

// To be called before the first session that may change something, which a copy doesn't.
void TKRVDiskDatabaseData::PrepareForChanges() {
  if (ReadOnly) return;
  pages_->CountPagesInUse();
  if (!needsRepair_ && pages_->MayHaveLostPages()) FreeLostPages();
}

// Frees pages that killed programs had taken for their transactions, and pages of deleted values that nobody reads any
// more.
void TKRVDiskDatabaseData::FreeLostPages() {
  try {
    if (IsShared())
      sessionsFile_->RunAlone([this] { pages_->FreeLostPages(); });
    else
      pages_->FreeLostPages();
  } catch (const EKRVException&) {
    // The pages stay marked as used, until somebody opens the file the next time.
  }
}

void TKRVDiskDatabaseData::CloseFile() {
  lock_.SetWatcher(nullptr);
  tables_.clear();
  locks_.End();
  recordPageOwners_.reset();
  multiUserWanted_.reset();
  tableList_.reset();
  sessionsFile_.reset();
  pages_.reset();
}

void TKRVDiskDatabaseData::ConnectSession(TKRVLocalSession& session) {
  const std::lock_guard lock(lock_);
  const bool isFirst = !pages_;
  if (!isFirst && (session.IsAlone || sessions_[0]->IsAlone))
    throw EKRVException::CreateFmt(errors::DatabaseFileNotOpened,
                                   session.IsAlone
                                       ? "Cannot replace file:'%s'. This program has it open"
                                       : "Cannot open file:'%s'. This program is repairing it",
                                   Name);
  if (!isFirst && !pages_->File().IsNamed())
    throw EKRVException::CreateFmt(errors::DatabaseFileNotOpened,
                                   "Cannot open file:'%s'. It was deleted or replaced while this "
                                   "program has it open. Close it everywhere first",
                                   Name);
  const bool isCopying = session.GetIgnorePageOwner(), wantsMultiUser = session.MultiUser;
  try {
    isFirst ? OpenFile(session) : pages_->CheckPassword(session.Password.Text);
    if (!isCopying && wantsMultiUser != multiUserWanted_.value_or(wantsMultiUser))
      throw EKRVException(
          errors::OtherUserMode,
          "Cannot open database in multi-user and signle-user mode at the same time");
    if (!isCopying && !multiUserWanted_) PrepareForChanges();
    if (IsShared()) {
      const int32_t slot = sessionsFile_->Connect();
      session.SessionID = TKRVSessionID{slot};
      session.LockID = TKRVLockID{slot};
    } else {
      session.SessionID = isCopying ? kCopySession : kOnlySession;
      session.LockID = MakeLockID();
    }
  } catch (...) {
    if (isFirst) CloseFile();
    throw;
  }
  sessions_.push_back(&session);
  if (isCopying)
    pages_->SetCopying(session.SessionID, true);
  else
    multiUserWanted_ = wantsMultiUser;

  session.MultiUser = IsShared();
  session.ReadOnly = ReadOnly;
  session.NeedsRepair = needsRepair_;
  session.IsCutShort = isCutShort_;
  session.IsOldFormat = pages_->IsOldFormat();
  session.Password = pages_->GetPassword();
  session.PageSize = static_cast<int32_t>(pages_->PageSize());
  session.ExtentPageCount = pages_->PagesPerExtent();
  session.MaxConnections = MaxConnections();
}

void TKRVDiskDatabaseData::DisconnectSession(TKRVLocalSession& session) {
  const std::lock_guard lock(lock_);
  if (std::ranges::find(sessions_, &session) == sessions_.end()) return;
  if (session.GetIgnorePageOwner()) pages_->SetCopying(session.SessionID, false);

  // Roll back what the session hasn't committed: the next one with its ID must not find it. Until that is done, nobody
  // else may begin to change something.
  const bool isShared = Turn.IsInTransactionBesides(session.LockID);
  try {
    if (!isShared) Rollback(session.SessionID);
  } catch (const EKRVException&) {
    // A commit failed, and the disk doesn't let it be taken back: the next process that opens the
    // file does that.
  }
  std::erase(sessions_, &session);
  session.InTransaction = false;
  ForgetLocks(session.LockID);
  // The last session keeps its slot until the file is closed. If no slot were taken, other
  // processes would free the pages that are still reserved, as if they were those of a killed
  // program.
  if (sessions_.empty()) return CloseFile();
  if (IsShared()) sessionsFile_->Disconnect(SlotOf(session.SessionID));
}

void TKRVDiskDatabaseData::EndWait(TKRVLockID session) {
  TKRVDatabaseData::EndWait(session);
  if (IsShared()) locks_.EndWait(SlotOf(session));
}

// Short statements

void TKRVDiskDatabaseData::KeepOthersOut() {
  const std::lock_guard lock(lock_);
  if (Pages().AreOthersKeptOut() || !Pages().KeepOthersOut()) return;
  othersKeptOutSince_ = std::chrono::steady_clock::now();
  lock_.SetWatcher(this);
}

// Lets other processes in again before the lock of this object is released. While another thread
// waits for that lock, they are kept out for a moment longer, so that threads can work one after
// the other.
void TKRVDiskDatabaseData::BeforeRelease(bool isAwaited) noexcept {
  constexpr std::chrono::milliseconds kLongest{1};
  if (isAwaited && std::chrono::steady_clock::now() - othersKeptOutSince_ < kLongest) return;
  try {
    locks_.ShowAll();
  } catch (const std::exception&) {
    return;  // until the system has room for these locks
  }
  pages_->LetOthersIn();
  lock_.SetWatcher(nullptr);
}

// Transactions

void TKRVDiskDatabaseData::Commit(TKRVSessionID session, bool flushBuffers) {
  const RecursiveLock::Kept comesBeforeReaders(lock_, RecursiveLock::Purpose::Change);
  const std::lock_guard lock(lock_);
  if (IsShared() || Pages().HasChanges(session)) KeepOthersOut();
  // Short statements of this process are at their end now, and have no locks of tables.
  if (IsShared())
    if (const auto locked = locks_.LockModifiedTables(SlotOf(session)))
      RaiseCommitLocksFailed(*locked);
  AwaitReadersOfChanges();
  if (flushBuffers && Pages().HasChanges(session)) Pages().SecureNextCommit();
  Pages().ApplyChanges(session);
  TKRVDatabaseData::Commit(session, flushBuffers);
  EndTransactionLocks(session);
}

void TKRVDiskDatabaseData::RaiseCommitLocksFailed(int32_t locksPage) {
  const std::lock_guard lock(lock_);
  const std::vector<TKRVTableInfo>& tables = tableList_->Tables();
  const auto table = std::ranges::find(tables, locksPage, &TKRVTableInfo::locksPage);
  throw EKRVException::CreateFmt(
      errors::CommitLocksFailed,
      "Cannot commit changes. Locks of modified tables failed: others have been reading table '%s' "
      "for too long, "
      "as for a report or a backup. Commit again later, or undo the changes with ROLLBACK",
      table == tables.end() ? std::string() : table->name);
}

// Tables that the session hasn't changed are left alone: others may be reading them.
void TKRVDiskDatabaseData::Rollback(TKRVSessionID session) {
  const std::lock_guard lock(lock_);
  AwaitReadersOfChanges();
  const bool isNoted = std::ranges::count(changedTables_, session, &ChangedTable::session) > 0 ||
                       !Pages().HasChanges(session);
  Pages().CancelChanges(session);
  for (const auto& table : tables_)
    if (!isNoted || std::ranges::any_of(changedTables_, [&](const ChangedTable& changed) {
          return changed.session == session && changed.name == table->Name;
        }))
      table->RollbackChanges(session, false);
  EndTransactionLocks(session);
}

void TKRVDiskDatabaseData::EndTransactionLocks(TKRVSessionID session) {
  std::erase_if(changedTables_,
                [=](const ChangedTable& table) { return table.session == session; });
  ++transactionNo_;
  if (IsShared()) locks_.ReleaseTransactionLocks(SlotOf(session));
}

void TKRVDiskDatabaseData::NoteChange(const TKRVLocalSession& session, const std::string& table) {
  const ChangedTable changed{session.SessionID, session.LockID, table};
  if (std::ranges::find(changedTables_, changed) == changedTables_.end())
    changedTables_.push_back(changed);
}

// In a file that isn't shared, all sessions see changes that aren't committed. Statements that read such changes have
// to end before a rollback undoes them, or a commit writes their pages.
void TKRVDiskDatabaseData::AwaitReadersOfChanges() {
  if (IsShared() || changedTables_.empty()) return;
  const TKRVLockID changer = changedTables_[0].lockID;
  // The wait has to end in any case, also when it is broken off, or nobody has the tables open any more: the waiting
  // line must not keep the place of a thread that may end.
  const struct WaitEnd {
    ~WaitEnd() { database.EndWait(changer); }
    TKRVDiskDatabaseData& database;
    TKRVLockID changer;
  } end{*this, changer};
  // In a deadlock, the commit goes on without waiting for the reader. One arises when the handler
  // of a reader's filter waits for this commit.
  bool isInCircle = false;
  RetryUnlocked(kLongestWait, [&] {
    bool areFree = true;
    for (const auto& table : tables_) {
      if (std::ranges::find(changedTables_, table->Name, &ChangedTable::name) ==
              changedTables_.end() ||
          table->Locks().IsFree(changer, TKRVTableLockType::Write))
        continue;
      isInCircle |= table->Locks().Await(changer, TKRVTableLockType::Write, false) ==
                    TKRVThreadWaits::Answer::IsInCircle;
      areFree = false;
    }
    return areFree || isInCircle;
  });
}

// The file has the last ID beside its header. Like that, it may be older than the tables after a
// power failure, so their IDs are looked at, too.
int32_t TKRVDiskDatabaseData::GetNextObjectID() {
  TKRVDiskPageManager& pages = Pages();
  int32_t known = knownDefinitions_.LargestID();
  for (const TKRVTableInfo& table : tableList_->Tables()) known = std::max(known, table.tableID);
  return pages.GetNextObjectID(known);
}

// Opens the file a second time, which holds off commits of this process like those of others. So the lock of this
// object needn't be held meanwhile, and its sessions can go on reading. A file that is open exclusively can't be opened
// again: its sessions go on whenever `goesOn` is asked.
bool TKRVDiskDatabaseData::SaveLastCommit(TKRVStream& copy, const std::function<bool()>& goesOn) {
  if (Pages().IsExclusive()) {
    std::unique_lock lock(lock_);
    return Pages().SaveLastCommit(copy, [&] {
      lock.unlock();
      const bool isWanted = goesOn();
      lock.lock();
      return isWanted;
    });
  }
  TKRVDiskPageManager::OpenMode mode{.multiUser = true, .readOnly = true};
  return TKRVDiskPageManager::OpenDatabaseFile(Name, Pages().GetPassword(), mode)
      ->SaveLastCommit(copy, goesOn);
}

void TKRVDiskDatabaseData::TruncateFreeTail() {
  RequireWritable();
  const std::lock_guard lock(lock_);
  Pages().TruncateFreeTail();
}

// Tables

TKRVDiskDatabaseData::TablesLock::TablesLock(TKRVDiskDatabaseData& database, TKRVTableListUse use)
    : database_(database),
      isNeeded_(use == Changing ||
                !(database.Pages().IsSoleWriter() || database.Pages().AreCommitsHeldOff() ||
                  database.Pages().AreOthersKeptOut())) {
  TKRVDiskPageManager& pages = database.Pages();
  if (database.tablesLocks_ == 0) {
    if (isNeeded_ && !database.tableList_->Lock(use == Changing))
      throw EKRVException(errors::DatabaseTablesLocked, "Database tables are locked");
    try {
      pages.CheckForCommitsOfOthers();
      database.tableList_->Refresh();
    } catch (...) {
      if (isNeeded_) database.tableList_->Unlock();
      throw;
    }
  }
  if (isNeeded_) ++database.tablesLocks_;
}

TKRVDiskDatabaseData::TablesLock::~TablesLock() {
  if (isNeeded_ && --database_.tablesLocks_ == 0) database_.tableList_->Unlock();
}

void TKRVDiskDatabaseData::TablesLock::Commit() const {
  try {
    if (List().Save() > 1) database_.pages_->SecureNextCommit();
    database_.pages_->ApplyChanges(kSystemSession);
  } catch (...) {
    if (database_.pages_->CanRollBack()) Cancel();
    throw;
  }
}

void TKRVDiskDatabaseData::TablesLock::Cancel() const {
  database_.pages_->CancelChanges(kSystemSession);
  List().Load();
}

std::vector<std::string> TKRVDiskDatabaseData::GetTablesList() {
  const std::lock_guard lock(lock_);
  const TablesLock tables(*this, TablesLock::Reading);
  std::vector<std::string> names;
  for (const TKRVTableInfo& table : tables.List().Tables()) names.push_back(table.name);
  return names;
}

void TKRVDiskDatabaseData::OpenTable(std::string_view name, TKRVTableListUse use,
                                     const std::function<void(TKRVTableData*)>& open) {
  const std::lock_guard lock(lock_);
  const TablesLock tables(*this, use);
  if (!tables.List().FindTable(name)) return open(nullptr);
  TKRVTableData* const known = FindTableData(name);
  if (known && !static_cast<TKRVDiskTableData*>(known)->IsCurrent(name))
    known->Name.clear();  // that of another table now
  open(&GetTableData(name));
}

bool TKRVDiskDatabaseData::ExchangeNames(TKRVLocalCursor& first, TKRVLocalCursor& second) {
  const std::lock_guard lock(lock_);
  const TablesLock tables(*this, TablesLock::Changing);
  if (!first.IsOpen()) {
    RequireFreeName(first.TableName);  // else the second one stays open
    second.Close();
    tables.List().RenameTable(second.TableName, first.TableName);
    tables.Commit();
    return true;
  }
  first.Close();
  second.Close();
  tables.List().ExchangeNames(first.TableName, second.TableName);
  pages_->SecureNextCommit();
  tables.Commit();
  try {
    FlushBuffers();
    return true;
  } catch (const EKRVWriteFailure&) {
    return false;
  }
}

std::unique_ptr<TKRVTableData> TKRVDiskDatabaseData::CreateTableData(std::string_view name) {
  return std::make_unique<TKRVDiskTableData>(*this, name);
}

std::unique_ptr<TKRVDatabaseData> MakeDiskDatabase(std::string_view fileName,
                                                   const TKRVLocalSession& settings) {
  return std::make_unique<TKRVDiskDatabaseData>(fileName, settings);
}

}  // namespace krv
