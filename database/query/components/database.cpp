#include "database.h"

#include <algorithm>
#include <filesystem>
#include <iterator>

#include "database_error.h"
#include "database_session.h"
#include "engine_data_set.h"
#include "held_connections.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "program_end.h"
#include "retry.h"
#include "session.h"
#include "thread_number.h"

namespace krv {

namespace {

constexpr int32_t kWrongPassword = errors::PasswordWrong;

using TListsLock = std::unique_lock<std::recursive_mutex>;  // of SessionListLock()

// Databases that threads are opening now; read and written with SessionListLock().
struct Opening {
  const TKRVDatabase* database;
  int thread;
  bool operator==(const Opening&) const = default;
};

std::vector<Opening>& Openings() {
  static std::vector<Opening>& all = *new std::vector<Opening>;  // also while the program ends
  return all;
}

// Scope guard that adds a database to Openings(). Other threads may use the lists meanwhile.
class OpeningInProgress {
 public:
  OpeningInProgress(const TKRVDatabase& database, TListsLock& lists)
      : lists_(lists), opening_{&database, ThisThread()} {
    if (std::ranges::count(Openings(), opening_) > 0)
      DatabaseError("Cannot open a database while it is being opened", &database);
    Openings().push_back(opening_);
    lists_.unlock();
  }
  ~OpeningInProgress() {
    lists_.lock();
    std::erase(Openings(), opening_);
  }
  OpeningInProgress(const OpeningInProgress&) = delete;

 private:
  TListsLock& lists_;
  const Opening opening_;
};

// Scope guard that keeps a flag true.
class FlagWhile {
 public:
  explicit FlagWhile(bool& flag) : flag_(flag) { flag_ = true; }
  ~FlagWhile() { flag_ = false; }
  FlagWhile(const FlagWhile&) = delete;

 private:
  bool& flag_;
};

// Whether another thread is opening such a database. Threads that a fork has left behind don't
// count.
bool IsAnyOpenedElsewhere(auto isMeant) {
  return std::ranges::any_of(Openings(), [&](const Opening& opening) {
    return opening.thread != ThisThread() && IsThreadAlive(opening.thread) &&
           isMeant(*opening.database);
  });
}

}  // namespace

struct TKRVDatabase::Connection {
  explicit Connection(std::unique_ptr<TKRVLocalSession> file) : File(std::move(file)) {}
  std::unique_ptr<TKRVLocalSession> File;
  std::unique_ptr<TKRVLocalSession> Memory;  // for MEMORY tables beside the file's
  // The component with which the last transaction was begun, and the thread that did it.
  const TKRVDatabase* Beginner = nullptr;
  int BeginnerThread = 0;
  // Components that were open then and may be those of the same request, if it was begun by SQL. It
  // goes on with the first of them when another thread closes the beginner.
  std::vector<const TKRVDatabase*> Heirs;
};

// Waits until `isDone`; false when that takes too long. Other threads may use the lists meanwhile.
bool TKRVDatabase::Await(const std::function<bool()>& isDone, TListsLock& lists) {
  return Retry(kLongestWait, isDone, [&lists](std::chrono::microseconds pause) {
    lists.unlock();
    SleepBetweenTries(pause);
    lists.lock();
  });
}

TKRVDatabase::TKRVDatabase(TComponent* owner)
    : TComponent(owner), sessionName_(SessionNameFor(owner)), thread_(ThisThread()) {
  auto* session = dynamic_cast<TKRVSession*>(owner);
  session_ = session ? session : &GetSession(sessionName_);
  sessionName_ = session_->SessionName();
  session_->AddDatabase(*this);
}

TKRVDatabase::~TKRVDatabase() {
  {
    TListsLock lists(SessionListLock());
    isEnding_ = true;
    Await([this] { return !IsBeingOpenedElsewhere(); }, lists);
  }
  CloseFor(Ending::LeavesThemToOthers, true);
  session_->RemoveDatabase(*this);
}

// Checks

void TKRVDatabase::CheckDatabaseName() const {
  if (databaseName_.empty() && !temporary_) DatabaseError("Database name missing", this);
}

void TKRVDatabase::CheckClosed() const {
  if (handle_) DatabaseError("Cannot perform this operation on an open database", this);
}

void TKRVDatabase::CheckActive() const {
  if (!handle_) DatabaseError("Cannot perform this operation on a closed database", this);
}

void TKRVDatabase::CheckDuplicateName(std::string_view name) {
  if (name.empty()) return;
  TKRVDatabase* other = session_->FindDatabase(name);
  if (!other || other == this || (other->HandleShared && HandleShared)) return;
  if (other->IsInherited()) return;
  if (!other->temporary_ || other->useCount_ > 0) {
    DatabaseError(
        "Cannot perform this operation on an open database: another component of the session is "
        "named '" +
            std::string(name) +
            "'. Each needs a name of its own, also those of different threads. With HandleShared, "
            "both may have one name, but then share one transaction: a Rollback also takes back "
            "what the other one has changed",
        this);
  }
  other->CloseFor(Ending::LeavesThemToOthers, false);
  delete other;
}

// Refuses to close during another thread's transaction: the thread would go on with only the second
// half of it.
void TKRVDatabase::CheckTransaction() const {
  const int thread = connection_->BeginnerThread;
  if (HasTransaction() && thread != ThisThread() && IsThreadAlive(thread))
    DatabaseError(
        "Cannot close a database while another thread is in a transaction. Any thread may end this "
        "with Rollback",
        this);
}

// Called before anything is closed. Until `held` ends, no other thread begins to work with the data
// sets.
void TKRVDatabase::CheckCanClose(TKRVHeldConnections& held, Ending how,
                                 bool sharesConnection) const {
  const bool mayBeRefused = how == Ending::MayBeRefused;
  if (mayBeRefused && IsBeingOpenedElsewhere())
    DatabaseError("Cannot close a database while another thread opens it", this);
  if (!handle_ || IsInherited()) return;
  if (!sharesConnection && !held.TryToAdd(handle_->Turn))
    DatabaseError("Cannot close a database while an operation uses it", this);
  if (mayBeRefused) CheckTransaction();
  for (const TKRVDataSet* dataSet : dataSets_) {
    dataSet->CheckCanCloseDatabase(held);
    if (mayBeRefused && dataSet->OtherUser())
      DatabaseError("Cannot close a database while another thread has a data set open", this);
  }
}

bool TKRVDatabase::IsInherited() const { return handle_ && handle_->IsInherited(); }

// Waits until no other thread uses the connection. `opens`: a closed component is opened, also one
// that another thread closes meanwhile.
TKRVLocalSession& TKRVDatabase::Hold(TKRVHeldConnections& held, bool opens) {
  for (;;) {
    if (opens) Open();
    std::shared_ptr<TKRVConnectionLock> turn;
    {
      const std::lock_guard lock(SessionListLock());
      if (opens && !handle_) continue;
      CheckActive();
      turn = handle_->Turn;
    }
    held.Add(turn);
    const std::lock_guard lock(SessionListLock());
    if (handle_ && handle_->Turn == turn) return *handle_;
    held.Release();  // another thread has closed it meanwhile
  }
}

// Moves the component to the session that it names.
void TKRVDatabase::BindSession(bool activate) {
  TKRVSession* session = activate ? &GetSession(sessionName_) : FindSession(sessionName_);
  if (session && session != session_) {
    session_->RemoveDatabase(*this);
    session_ = session;
    try {
      CheckDuplicateName(databaseName_);
    } catch (...) {
      databaseName_.clear();
      session_->AddDatabase(*this);
      throw;
    }
    session_->AddDatabase(*this);
  }
  if (activate) session_->SetActive(true);
}

// Properties

void TKRVDatabase::SetDatabaseName(std::string_view name) {
  if (name == databaseName_) return;
  CheckClosed();
  for (const std::string_view own : {"MEMORY", "TEMP"})
    if (EqualIgnoringCase(name, own))
      DatabaseError("'" + std::string(name) + "' is the name of a database without a file", this);
  const std::lock_guard lock(SessionListLock());
  CheckDuplicateName(name);
  databaseName_ = name;
}

void TKRVDatabase::SetDatabaseFileName(std::string_view name) {
  if (name == fileName_) return;
  Close();
  fileName_ = name;
  fileUnseen_ = std::filesystem::exists(fileName_) ? FileUnseen::No : FileUnseen::Missed;
  looks_ = {};
}

void TKRVDatabase::SetSessionName(std::string_view name) {
  CheckClosed();
  sessionName_ = name;
  BindSession(false);
}

void TKRVDatabase::SetKeepConnection(bool keep) {
  {
    const std::lock_guard lock(SessionListLock());
    keepConnection_ = keep;
  }
  CloseUnused(HandleShared);
}

// Closes a connection that is no longer used. If it is in a transaction, closing would roll that
// back: so it closes at the transaction's end.
void TKRVDatabase::CloseUnused(bool mayWait) {
  {
    const std::lock_guard lock(SessionListLock());
    if (keepConnection_ || useCount_ > 0) return;
    closesAfterTransaction_ = InTransaction();
    if (closesAfterTransaction_) return;
  }
  try {
    CloseFor(Ending::MayBeRefused, mayWait);
  } catch (const EDatabaseError&) {
    // Another thread uses the connection: it stays open until its next use ends.
  }
}

void TKRVDatabase::EndTransaction(const std::function<void(TKRVLocalSession&)>& end) {
  TKRVHeldConnections held;
  end(Hold(held));
  const std::lock_guard lock(SessionListLock());
  if (std::exchange(closesAfterTransaction_, false)) CloseUnused(false);
}

// Opening

std::unique_ptr<TKRVLocalSession> TKRVDatabase::MakeHandle() const {
  auto handle = std::make_unique<TKRVLocalSession>();
  handle->DatabaseName = databaseName_;
  handle->DatabaseFileName = fileName_;
  handle->Password = Settings.Password;
  handle->PageSize = Settings.PageSize;
  handle->ExtentPageCount = Settings.ExtentPageCount;
  handle->MaxConnections = Settings.MaxConnections;
  handle->ReadOnly = ReadOnly;
  handle->Exclusive = Exclusive;
  handle->MultiUser = MultiUser;
  return handle;
}

bool TKRVDatabase::IsBeingOpenedElsewhere() const {
  return IsAnyOpenedElsewhere([this](const TKRVDatabase& other) { return &other == this; });
}

// Whether another thread is opening the same file, and perhaps repairs it, or the connection that this
// component would share.
bool TKRVDatabase::MustAwaitOpening() const {
  return IsAnyOpenedElsewhere([this](const TKRVDatabase& other) {
    return &other == this || (!fileName_.empty() && other.fileName_ == fileName_) ||
           (other.HandleShared && HandleShared && other.session_ == session_ &&
            EqualIgnoringCase(other.databaseName_, databaseName_));
  });
}

void TKRVDatabase::Open() {
  TListsLock lists(SessionListLock());
  const bool wasOpen = Connected();
  Open(lists);
  if (!wasOpen) thread_ = ThisThread();
}

void TKRVDatabase::Open(TListsLock& lists) {
  if (!handle_ && !closing_) {
    CheckDatabaseName();
    BindSession(true);
    if (!Await([this] { return !MustAwaitOpening(); }, lists))
      DatabaseError("Another thread is still opening this database", this);
  }
  if (closing_ && !isStoringDetails_) DatabaseError("Cannot use a database while it closes", this);
  if (handle_) return handle_->Turn->RequireOwn();
  if (HandleShared) {
    for (const TKRVDatabase* other : session_->Databases()) {
      if (other->handle_ && other->HandleShared && !other->IsInherited() &&
          EqualIgnoringCase(other->databaseName_, databaseName_)) {
        connection_ = other->connection_;
        handle_ = other->handle_;
        return;
      }
    }
  }
  if (!temporary_ && !std::filesystem::exists(fileName_)) {
    fileUnseen_ = FileUnseen::Missed;
    throw EDatabaseMissing(WithName("Database file '" + fileName_ + "' does not exist", this));
  }
  // Without a component that knows the file, only the databases of the process are there.
  if (temporary_ && databaseName_ != "MEMORY" && databaseName_ != "TEMP") {
    throw EDatabaseMissing(WithName("No database is named '" + databaseName_ + "'", this));
  }
  try {
    connection_ = std::make_shared<Connection>(Connect(lists));
  } catch (...) {
    // After a failure the program knows neither the file nor its tables, so it may replace none of
    // them.
    fileUnseen_ = FileUnseen::Refused;
    looks_.NoteAll({});
    throw;
  }
  handle_ = connection_->File.get();
  fileUnseen_ = FileUnseen::No;
  session_->DBNotification(TKRVDatabaseEvent::Opened, *this);
}

// Returns an open connection. Waiting for a file, questions and repairs may take long: other
// threads go on with their databases meanwhile.
std::unique_ptr<TKRVLocalSession> TKRVDatabase::Connect(TListsLock& lists) {
  const OpeningInProgress opening(*this, lists);
  for (;;) {
    try {
      auto handle = ConnectToFile();
      if (handle->NeedsRepair && !SilentMode && WantsRepair(handle->IsOldFormat)) {
        handle.reset();
        RepairBeforeUse();
        handle = ConnectToFile();
      }
      ReadOnly = handle->ReadOnly;
      return handle;
    } catch (const EKRVException& error) {
      if (error.NativeError != kWrongPassword || !AskPassword()) throw;
    }
  }
}

// Opens the file, and takes over its settings.
std::unique_ptr<TKRVLocalSession> TKRVDatabase::ConnectToFile() {
  auto handle = MakeHandle();
  handle->SetConnected(true);
  isCutShort_ = handle->IsCutShort;
  Settings = {handle->PageSize, handle->ExtentPageCount, handle->MaxConnections, handle->Password};
  return handle;
}

bool TKRVDatabase::AskPassword() {
  if (OnPassword) {
    bool retry = false;
    OnPassword(*this, retry);
    return retry;
  }
  const auto password = Dialogs().AskPassword(fileName_);
  if (password) Settings.Password.Text = *password;
  return password.has_value();
}

// With HandleShared, other threads may use the connection at any time: Close waits for what they are doing.
void TKRVDatabase::Close() { CloseFor(Ending::MayBeRefused, HandleShared); }

// Another open component with this connection, or null. The oldest comes first.
TKRVDatabase* TKRVDatabase::FindPartner() const {
  for (TKRVDatabase* other : session_->Databases())
    if (other != this && connection_ && other->connection_ == connection_) return other;
  return nullptr;
}

// Makes a component with the same connection. It lives as long as it is used. If it `stays`, it
// lives on, and is found by the name of this one.
TKRVDatabase& TKRVDatabase::MakeHeir(bool stays) {
  auto* const heir = new TKRVDatabase(session_);
  if (stays) heir->databaseName_ = databaseName_;
  heir->keepConnection_ = stays;
  heir->temporary_ = true;
  heir->fileName_ = fileName_;
  heir->SilentMode = true;
  heir->DisableTempFiles = DisableTempFiles;
  heir->connection_ = connection_;
  heir->handle_ = handle_;
  return *heir;
}

// Moves the data sets that other threads use to another component with the same connection. An older
// component of another thread that keeps the connection also gets those of this thread when the component ends, as a
// result may outlive its request, but not those of the same owner. At the end of the program, the other
// component also gets this one's name, as other threads may be about to look for it.
void TKRVDatabase::LeaveDataSets(Ending how) {
  TKRVDatabase* heir = FindPartner();
  const std::vector<TKRVDatabase*>& all = session_->Databases();
  const bool leavesOwn = how == Ending::LeavesThemToOthers && heir && heir->keepConnection_ &&
                         heir->thread_ != thread_ &&
                         std::ranges::find(all, heir) < std::ranges::find(all, this);
  std::vector<TKRVDataSet*> used;
  std::ranges::copy_if(dataSets_, std::back_inserter(used), [&](const TKRVDataSet* dataSet) {
    return dataSet->IsUsedElsewhere() || (leavesOwn && !(Owner() && dataSet->Owner() == Owner()));
  });
  if (!heir && how == Ending::LeavesThemToOthers) {
    const bool stays = IsProgramEnding() && AreOtherThreadsAlive();
    if (stays || !used.empty()) heir = &MakeHeir(stays);
  }
  if (!heir) return;
  for (TKRVDataSet* dataSet : used) {
    dataSets_.erase(std::ranges::find(dataSets_, dataSet));
    heir->dataSets_.push_back(dataSet);
    dataSet->ReplaceDatabase(*this, *heir);
    --useCount_;
    ++heir->useCount_;
  }
}

// Whether the transaction ends with this component.
bool TKRVDatabase::HasTransaction() const {
  if (!handle_->InTransaction || !FindPartner()) return handle_->InTransaction;
  const int thread = connection_->BeginnerThread;
  return connection_->Beginner == this &&
         (connection_->Heirs.empty() || thread == ThisThread() || !IsThreadAlive(thread));
}

// Waits, if necessary, until no other thread uses the connection. Rolls the component's transaction
// back if other components keep the connection. Meanwhile other threads may use the lists, and
// close or open the component.
void TKRVDatabase::PrepareToClose(TKRVHeldConnections& held, TListsLock& lists, Ending how) {
  std::shared_ptr<TKRVConnectionLock> turn;  // is held
  while (handle_ && !IsInherited()) {
    if (handle_->Turn != turn) {
      if (FindPartner() && dataSets_.empty() && !HasTransaction()) return;
      held.Release();
      turn = handle_->Turn;
      lists.unlock();
      held.Add(turn);
    } else {
      if (!FindPartner() || !HasTransaction()) return;
      if (how == Ending::MayBeRefused) CheckTransaction();
      connection_->Beginner = nullptr;
      TKRVLocalSession& session = *handle_;
      lists.unlock();
      try {
        session.Rollback();
      } catch (const std::exception&) {
        // A handler is running: the other components keep the transaction.
      }
    }
    lists.lock();
  }
}

// `mayWait`: for the connection. That could be a deadlock when the caller has locked the lists.
void TKRVDatabase::CloseFor(Ending how, bool mayWait) {
  TKRVHeldConnections held(false);
  // The connection ends last, as a transaction that it rolls back may have to wait for readers.
  std::shared_ptr<Connection> ended;
  TListsLock lists(SessionListLock());
  if (mayWait) PrepareToClose(held, lists, how);
  if (closing_) return;
  if (handle_ && !IsInherited() && how != Ending::ClosesAll) LeaveDataSets(how);
  CheckCanClose(held, how, FindPartner());
  if (!handle_) return;
  const bool isLast = how != Ending::MayBeRefused;
  const FlagWhile closing(closing_);  // the data sets that close now would close it again
  StoreDetails(isLast);
  if (!IsInherited() && !FindPartner()) session_->DBNotification(TKRVDatabaseEvent::Closed, *this);
  CloseDataSets(isLast);
  handle_ = nullptr;
  ended = std::move(connection_);
  std::vector<const TKRVDatabase*>& heirs = ended->Heirs;
  std::erase(heirs, this);
  if (ended->Beginner == this) {
    ended->Beginner = heirs.empty() ? nullptr : heirs.front();
    if (!heirs.empty()) heirs.erase(heirs.begin());
  }
  useCount_ = 0;
  closesAfterTransaction_ = false;
}

TKRVLocalSession& TKRVDatabase::MemoryHandle() {
  constexpr std::string_view kMemory = "MEMORY";
  if (handle_->DatabaseName == kMemory) return *handle_;
  std::unique_ptr<TKRVLocalSession>& memory = connection_->Memory;
  if (!memory) {
    auto session = std::make_unique<TKRVLocalSession>();
    session->DatabaseName = kMemory;
    session->SetConnected(true);
    memory = std::move(session);
  }
  return *memory;
}

// Calls `work` for details before their masters. `work` may destroy data sets.
void TKRVDatabase::ForEachDataSet(const std::function<void(TKRVDataSet&)>& work) const {
  const auto countMasters = [](const TDataSet* dataSet) {
    int count = 0;
    while ((dataSet = dataSet->Master())) ++count;
    return count;
  };
  std::vector<TKRVDataSet*> dataSets = dataSets_;
  std::ranges::stable_sort(dataSets, std::greater(), countMasters);
  for (TKRVDataSet* const dataSet : dataSets)
    if (std::ranges::find(dataSets_, dataSet) != dataSets_.end()) work(*dataSet);
}

// Stores pending edits of details, as when only their master closes. With `isLast`, an edit that
// can't be stored is lost.
void TKRVDatabase::StoreDetails(bool isLast) {
  if (IsInherited()) return;
  const FlagWhile storing(
      isStoringDetails_);  // their own details follow them, which may open queries anew
  ForEachDataSet([isLast](TKRVDataSet& dataSet) {
    if (!dataSet.Active() || !dataSet.Master()) return;
    try {
      dataSet.CheckBrowseMode();
    } catch (const std::exception&) {
      if (!isLast) throw;
    }
  });
}

void TKRVDatabase::CloseDataSets() {
  StoreDetails(false);
  CloseDataSets(false);
}

void TKRVDatabase::CloseDataSets(bool isLast) {
  ForEachDataSet([isLast](TKRVDataSet& dataSet) {
    if (isLast) dataSet.CloseAnyway();
    dataSet.Disconnect();
  });
}

// The file (database_repair.cpp has what makes or deletes a whole one)

void TKRVDatabase::TruncateDatabaseFile() {
  CheckClosed();
  Open();
  try {
    handle_->TruncateDatabaseFile();
  } catch (...) {
    Close();
    throw;
  }
  Close();
}

std::vector<std::string> TKRVDatabase::GetTablesList() {
  TListsLock lists(SessionListLock());
  const bool isOpen = Connected();
  lists.unlock();
  const struct Restored {
    ~Restored() {
      try {
        if (!wasOpen) database.Close();
      } catch (const std::exception&) {
        // Another thread uses the component by now: it stays open.
      }
    }
    TKRVDatabase& database;
    const bool wasOpen;
  } restored{*this, isOpen};
  TKRVHeldConnections held;
  std::vector<std::string> tables = Hold(held, true).GetTablesList();
  looks_.NoteAll(tables);
  return tables;
}

bool TKRVDatabase::TableExists(std::string_view name) {
  TKRVHeldConnections held;
  const bool isThere = Hold(held, true).TableExists(name);
  looks_.Note(name, isThere);
  return isThere;
}

// Transactions

bool TKRVDatabase::InTransaction() const {
  const std::lock_guard lock(SessionListLock());
  return handle_ && !IsInherited() && handle_->InTransaction;
}

void TKRVDatabase::StartTransaction() {
  TKRVHeldConnections held;
  BeginTransaction(Hold(held, HandleShared), true);
}

void TKRVDatabase::BeginTransaction(TKRVLocalSession& session, bool isOwn) {
  if (session.InTransaction) DatabaseError("Database already in transaction");
  session.StartTransaction();
  TListsLock lists(SessionListLock());
  if (handle_ != &session) {
    lists.unlock();
    session.Rollback();
    DatabaseError("Cannot begin a transaction: another thread has closed the database", this);
  }
  connection_->Beginner = this;
  connection_->BeginnerThread = ThisThread();
  connection_->Heirs.clear();
  if (isOwn) return;
  const auto isOfThread = [](const TKRVDatabase* each) { return each->thread_ == ThisThread(); };
  for (const TKRVDatabase* other : session_->Databases())
    if (other != this && other->connection_ == connection_ && isOfThread(other) == isOfThread(this))
      connection_->Heirs.push_back(other);
}

void TKRVDatabase::Commit(bool flushBuffers) {
  EndTransaction([=](TKRVLocalSession& session) { session.Commit(flushBuffers); });
}

void TKRVDatabase::Rollback() {
  EndTransaction([](TKRVLocalSession& session) { session.Rollback(); });
}

}  // namespace krv
