#include "database.h"

#include <algorithm>
#include <filesystem>

#include "database_error.h"
#include "database_session.h"
#include "engine_data_set.h"
#include "krv_exception.h"
#include "session.h"

namespace krv {

namespace {

constexpr int32_t kWrongPassword = errors::PasswordWrong;

}  // namespace

TKRVDatabase::TKRVDatabase(TComponent* owner)
    : TComponent(owner), sessionName_(SessionNameFor(owner)) {
  auto* session = dynamic_cast<TKRVSession*>(owner);
  session_ = session ? session : &GetSession(sessionName_);
  sessionName_ = session_->SessionName();
  session_->AddDatabase(*this);
}

TKRVDatabase::~TKRVDatabase() {
  CloseFor(true);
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
    DatabaseError("Cannot perform this operation on an open database", this);
  }
  delete other;
}

// Before anything is closed: a component that shares the connection closes with this one. Until `held`
// ends, no other thread begins to work with any of them. With `isLast`, what threads have open and don't
// use at the moment is closed.
void TKRVDatabase::CheckCanClose(TKRVHeldConnections& held, bool isLast) const {
  if (!handle_ || IsInherited()) return;
  if (ownHandle_ && !held.TryToAdd(handle_->Turn))
    DatabaseError("Cannot close a database while an operation uses it", this);
  for (const TKRVDatabase* database : session_->Databases()) {
    const bool closesToo = ownHandle_ && database->handle_ == handle_;
    if (database != this && !closesToo) continue;
    for (const TKRVDataSet* dataSet : database->dataSets_) {
      dataSet->CheckCanCloseDatabase(held);
      if (!isLast && dataSet->OtherUser())
        DatabaseError("Cannot close a database while another thread has a data set open", this);
    }
  }
}

bool TKRVDatabase::IsInherited() const { return handle_ && handle_->IsInherited(); }

// Waits until no other thread uses the connection.
TKRVLocalSession& TKRVDatabase::Hold(TKRVHeldConnections& held) const {
  for (;;) {
    std::shared_ptr<TKRVConnectionLock> turn;
    {
      const std::lock_guard lock(SessionListLock());
      CheckActive();
      turn = handle_->Turn;
    }
    held.Add(turn);
    const std::lock_guard lock(SessionListLock());
    if (handle_ && handle_->Turn == turn) return *handle_;
    held.Release();  // another thread has closed it meanwhile
  }
}

// Makes the component one of the session that it names.
void TKRVDatabase::BindSession(bool activate) {
  TKRVSession* session = activate ? &GetSession(sessionName_) : FindSession(sessionName_);
  if (session && session != session_) {
    session_->RemoveDatabase(*this);
    session_ = session;
    session_->AddDatabase(*this);
    try {
      CheckDuplicateName(databaseName_);
    } catch (...) {
      databaseName_.clear();
      throw;
    }
  }
  if (activate) session_->SetActive(true);
}

// Properties

void TKRVDatabase::SetDatabaseName(std::string_view name) {
  if (name == databaseName_) return;
  CheckClosed();
  const std::lock_guard lock(SessionListLock());
  CheckDuplicateName(name);
  databaseName_ = name;
}

void TKRVDatabase::SetDatabaseFileName(std::string_view name) {
  if (name == fileName_) return;
  Close();
  fileName_ = name;
}

void TKRVDatabase::SetSessionName(std::string_view name) {
  CheckClosed();
  sessionName_ = name;
  BindSession(false);
}

void TKRVDatabase::SetKeepConnection(bool keep) {
  keepConnection_ = keep;
  if (!keep && useCount_ == 0) Close();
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

void TKRVDatabase::Open() {
  std::unique_lock lists(SessionListLock());
  if (closing_) DatabaseError("Cannot use a database while it closes", this);
  if (handle_) return handle_->Turn->RequireOwn();
  if (opening_) DatabaseError("Another thread is opening this database", this);
  CheckDatabaseName();
  BindSession(true);
  if (HandleShared) {
    for (TKRVDatabase* other : session_->Databases()) {
      if (other->ownHandle_ && other->HandleShared &&
          EqualIgnoringCase(other->databaseName_, databaseName_)) {
        handle_ = other->handle_;
        return;
      }
    }
  }
  if (!temporary_ && !std::filesystem::exists(fileName_)) {
    DatabaseError("Database file '" + fileName_ + "' does not exist", this);
  }
  // Only the databases of the process are there without a component that knows their file.
  if (temporary_ && databaseName_ != "MEMORY" && databaseName_ != "TEMP") {
    DatabaseError("No database is named '" + databaseName_ + "'", this);
  }
  for (;;) {
    try {
      Connect(lists);
      break;
    } catch (const EKRVException& error) {
      ownHandle_.reset();
      if (error.NativeError != kWrongPassword ||
          !WhileOpening(lists, [this] { return AskPassword(); }))
        throw;
    }
  }
  handle_ = ownHandle_.get();
  session_->DBNotification(TKRVDatabaseEvent::Opened, *this);
}

// Questions and repairs take long: other threads go on with their databases meanwhile.
bool TKRVDatabase::WhileOpening(std::unique_lock<std::recursive_mutex>& lists,
                                const std::function<bool()>& work) {
  struct Opening {
    bool& is;
    std::unique_lock<std::recursive_mutex>& lists;
    Opening(bool& is, std::unique_lock<std::recursive_mutex>& lists) : is(is), lists(lists) {
      is = true;
      lists.unlock();
    }
    ~Opening() {
      lists.lock();
      is = false;
    }
  } const opening(opening_, lists);
  return work();
}

// Leaves an open connection, and the settings of the file.
void TKRVDatabase::Connect(std::unique_lock<std::recursive_mutex>& lists) {
  const auto connect = [this] {
    ownHandle_ = MakeHandle();
    ownHandle_->SetConnected(true);
    Settings = {ownHandle_->PageSize, ownHandle_->ExtentPageCount, ownHandle_->MaxConnections,
                ownHandle_->Password};
  };
  connect();
  if (ownHandle_->NeedsRepair && !SilentMode) {
    const bool isRepaired = WhileOpening(lists, [this] {
      if (!WantsRepair()) return false;
      ownHandle_.reset();
      RepairBeforeUse();
      return true;
    });
    if (isRepaired) connect();
  }
  ReadOnly = ownHandle_->ReadOnly;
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

void TKRVDatabase::Close() { CloseFor(false); }

void TKRVDatabase::CloseFor(bool isLast) {
  TKRVHeldConnections held(false);
  // A destructor can't refuse: it waits for what others are doing.
  if (isLast && handle_ && !IsInherited()) held.Add(handle_->Turn);
  const std::lock_guard lock(SessionListLock());
  if (!handle_ || closing_) return;
  CheckCanClose(held, isLast);
  // The data sets that close now would close it again.
  closing_ = true;
  const std::unique_ptr<bool, void (*)(bool*)> end(&closing_,
                                                   [](bool* closing) { *closing = false; });
  if (!IsInherited()) session_->DBNotification(TKRVDatabaseEvent::Closed, *this);
  CloseDataSets();
  // Components that share this connection must close too.
  for (TKRVDatabase* other : std::vector(session_->Databases())) {
    if (ownHandle_ && other != this && other->handle_ == handle_) other->Close();
  }
  handle_ = nullptr;
  ownHandle_.reset();
  memoryHandle_.reset();
  useCount_ = 0;
}

TKRVLocalSession& TKRVDatabase::MemoryHandle() {
  constexpr std::string_view kMemory = "MEMORY";
  if (handle_->DatabaseName == kMemory) return *handle_;
  if (!memoryHandle_) {
    auto session = std::make_unique<TKRVLocalSession>();
    session->DatabaseName = kMemory;
    session->SetConnected(true);
    memoryHandle_ = std::move(session);
  }
  return *memoryHandle_;
}

void TKRVDatabase::CloseDataSets() {
  for (TKRVDataSet* dataSet : std::vector(dataSets_)) {
    // Closing one may have ended another.
    if (std::ranges::find(dataSets_, dataSet) != dataSets_.end()) dataSet->Disconnect();
  }
}

// The file

void TKRVDatabase::CreateDatabase() {
  CheckDatabaseName();
  CheckClosed();
  const std::lock_guard lock(SessionListLock());
  BindSession(true);
  MakeHandle()->CreateDatabase();
}

void TKRVDatabase::DeleteDatabase() {
  CheckDatabaseName();
  CheckClosed();
  CheckNotInUse("delete");
  std::error_code error;
  std::filesystem::remove(fileName_, error);
  if (error) DatabaseError("Cannot delete '" + fileName_ + "': " + error.message(), this);
}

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
  const bool wasOpen = Connected();
  Open();
  TKRVHeldConnections held;
  std::vector<std::string> tables = Hold(held).GetTablesList();
  held.Release();
  if (!wasOpen) Close();
  return tables;
}

bool TKRVDatabase::TableExists(std::string_view name) {
  Open();
  TKRVHeldConnections held;
  return Hold(held).TableExists(name);
}

// Transactions

bool TKRVDatabase::InTransaction() const {
  const std::lock_guard lock(SessionListLock());
  return handle_ && !IsInherited() && handle_->InTransaction;
}

void TKRVDatabase::StartTransaction() {
  TKRVHeldConnections held;
  StartTransaction(Hold(held));
}

void TKRVDatabase::StartTransaction(TKRVLocalSession& session) {
  if (session.InTransaction) DatabaseError("Database already in transaction");
  session.StartTransaction();
}

void TKRVDatabase::Commit(bool flushBuffers) {
  TKRVHeldConnections held;
  Hold(held).Commit(flushBuffers);
}

void TKRVDatabase::Rollback() {
  TKRVHeldConnections held;
  Hold(held).Rollback();
}

}  // namespace krv
