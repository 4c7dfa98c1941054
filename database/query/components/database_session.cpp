#include "database_session.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <thread>

#include "code_page.h"
#include "database.h"
#include "database_error.h"
#include "engine_data_set.h"
#include "forks.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "program_end.h"
#include "thread_number.h"

namespace krv {

namespace {

struct SessionList {
  std::vector<TKRVSession*> sessions;
  std::vector<bool> autoNumbers;  // taken
};

SessionList& List() {
  static SessionList& list = *new SessionList;  // also while the program ends
  return list;
}

std::vector<TKRVSession*> OtherSessionsOf(const TComponent* owner, const TKRVSession* self) {
  std::vector<TKRVSession*> others;
  if (!owner) return others;
  for (TComponent* component : owner->Components()) {
    auto* session = dynamic_cast<TKRVSession*>(component);
    if (session && session != self) others.push_back(session);
  }
  return others;
}

// Locks the lists while the process forks, so that the new process gets them whole. This doesn't
// wait long for the lock: its holder may be waiting for this thread, which would be a deadlock.
thread_local bool isHeldToFork = false;

void HoldListsToFork() {
  constexpr int kTries = 100;
  for (int i = 0; i < kTries && !isHeldToFork; ++i) {
    if (i > 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    isHeldToFork = SessionListLock().try_lock();
  }
}

void GoOnAfterFork() {
  if (std::exchange(isHeldToFork, false)) SessionListLock().unlock();
}

}  // namespace

std::recursive_mutex& SessionListLock() {
  static const int isWatched =
      pthread_atfork(HoldListsToFork, GoOnAfterFork, [] { isHeldToFork = false; });
  static_cast<void>(isWatched);
  return OfThisProcess<std::recursive_mutex>();
}

// Closes what the program has left open, if no other thread may still be using that.
struct ProgramEnd {
  ~ProgramEnd() {
    if (AreOtherThreadsAlive()) return;
    try {
      CloseAll();
    } catch (const std::exception&) {
      // The files are left as after a kill, for the next program that opens them.
    }
  }
};

TKRVSession& DefaultSession() {
  const std::lock_guard lock(SessionListLock());
  static TKRVSession& session = *new TKRVSession;  // other threads may look for it to the very end
  static const ProgramEnd end;
  if (session.SessionName().empty()) session.SetSessionName("Default");
  return session;
}

TKRVSession* FindSession(std::string_view name) {
  if (name.empty()) return &DefaultSession();
  const std::lock_guard lock(SessionListLock());
  DefaultSession();  // joins the list on first use
  for (TKRVSession* session : List().sessions) {
    if (EqualIgnoringCase(session->SessionName(), name)) return session;
  }
  return nullptr;
}

TKRVSession& GetSession(std::string_view name) {
  if (TKRVSession* session = FindSession(name)) return *session;
  throw EKRVException::CreateFmt(errors::SessionNameInvalid, "Invalid session name '%s'", name);
}

void CloseAll() {
  const std::lock_guard lock(SessionListLock());
  const std::vector<TKRVSession*>& sessions = List().sessions;
  for (size_t i = sessions.size(); i-- > 0;)
    if (sessions[i]->Active()) sessions[i]->Deactivate(true);
}

TKRVSession::TKRVSession(TComponent* owner) : TComponent(owner) {
  for (const TKRVSession* other : OtherSessionsOf(owner, this)) {
    if (other->AutoSessionName()) {
      DatabaseError("Cannot add a session to the form or data-module while session '" +
                        other->Name() + "' has AutoSessionName enabled",
                    this);
    }
  }
  const std::lock_guard lock(SessionListLock());
  List().sessions.push_back(this);
}

TKRVSession::~TKRVSession() {
  const std::lock_guard lock(SessionListLock());
  try {
    Deactivate(true);
  } catch (const std::exception&) {
    // Other threads still use the databases, as when the program ends before them.
  }
  SetAutoSessionName(false);
  // Databases that outlive their session go over to the default one.
  while (!databases_.empty()) {
    databases_.back()->sessionName_.clear();
    try {
      databases_.back()->BindSession(false);
    } catch (const EDatabaseError&) {
      // The default session has another database of that name: this one is there without its name.
    }
  }
  std::erase(List().sessions, this);
}

void TKRVSession::CheckInactive() const {
  if (active_) DatabaseError("Cannot perform this operation on an active session", this);
}

void TKRVSession::SetActive(bool active) {
  const std::lock_guard lock(SessionListLock());
  if (active == active_) return;
  if (!active) return Deactivate(false);
  if (OnStartup) OnStartup(*this);
  if (sessionName_.empty()) DatabaseError("Session name missing", this);
  if (this != &DefaultSession()) DefaultSession().SetActive(true);
  active_ = true;
}

void TKRVSession::Deactivate(bool isLast) {
  const auto how = isLast ? TKRVDatabase::Ending::ClosesAll : TKRVDatabase::Ending::MayBeRefused;
  TKRVHeldConnections held;
  for (const TKRVDatabase* database : databases_) database->CheckCanClose(held, how, false);
  for (size_t i = databases_.size(); i-- > 0;) {
    TKRVDatabase* const database = databases_[i];
    database->CloseFor(how, false);
    if (database->temporary_) delete database;
  }
  active_ = false;
}

void TKRVSession::SetSessionName(std::string_view name) {
  if (autoSessionName_) {
    DatabaseError("Cannot modify SessionName while AutoSessionName is enabled", this);
  }
  CheckInactive();
  const std::lock_guard lock(SessionListLock());
  for (const TKRVSession* session : List().sessions) {
    if (!name.empty() && session != this && EqualIgnoringCase(session->sessionName_, name)) {
      DatabaseError("Duplicate session name '" + std::string(name) + "'", this);
    }
  }
  sessionName_ = name;
}

void TKRVSession::SetAutoSessionName(bool automatic) {
  if (automatic == autoSessionName_) return;
  const std::lock_guard lock(SessionListLock());
  std::vector<bool>& taken = List().autoNumbers;
  if (automatic) {
    CheckInactive();
    if (!OtherSessionsOf(Owner(), this).empty()) {
      DatabaseError(
          "Cannot enable AutoSessionName property with more than one session on a form or "
          "data-module",
          this);
    }
    CheckCanRename();
    autoNumber_ = 0;
    TakeAutoName(Name());
  } else {
    taken[static_cast<size_t>(autoNumber_)] = false;
  }
  autoSessionName_ = automatic;
  if (automatic) UpdateAutoSessionName();
}

void TKRVSession::SetName(std::string_view name) {
  const std::lock_guard lock(SessionListLock());
  if (autoSessionName_ && name != Name()) {
    CheckCanRename();
    List().autoNumbers[static_cast<size_t>(autoNumber_)] = false;
    TakeAutoName(name);
  }
  TComponent::SetName(name);
  if (autoSessionName_) UpdateAutoSessionName();
}

// Throws while a data set or database of the same owner is open: these use the session's name, and
// can't change it then.
void TKRVSession::CheckCanRename() const {
  if (!Owner()) return;
  for (TComponent* component : Owner()->Components()) {
    const auto* const dataSet = dynamic_cast<TKRVDataSet*>(component);
    const auto* const database = dynamic_cast<TKRVDatabase*>(component);
    if (dataSet && dataSet->Active())
      DatabaseError("Cannot perform this operation on an open dataset", dataSet);
    if (database) database->CheckClosed();
  }
}

// Takes a name with the first free number, from the present one on, that no other session has.
void TKRVSession::TakeAutoName(std::string_view name) {
  std::vector<bool>& taken = List().autoNumbers;
  const auto isNameTaken = [&] {
    return std::ranges::any_of(List().sessions, [&](const TKRVSession* session) {
      return session != this && EqualIgnoringCase(session->sessionName_, sessionName_);
    });
  };
  for (;; ++autoNumber_) {
    const auto number = static_cast<size_t>(autoNumber_);
    if (number == taken.size()) taken.push_back(false);
    sessionName_ = std::string(name) + "_" + std::to_string(autoNumber_ + 1);
    if (taken[number] || isNameTaken()) continue;
    taken[number] = true;
    return;
  }
}

void TKRVSession::UpdateAutoSessionName() {
  if (!Owner()) return;
  for (TComponent* component : Owner()->Components()) {
    if (auto* dataSet = dynamic_cast<TKRVDataSet*>(component))
      dataSet->SetSessionName(sessionName_);
    if (auto* database = dynamic_cast<TKRVDatabase*>(component)) {
      database->SetSessionName(sessionName_);
    }
  }
}

std::string SessionNameFor(const TComponent* owner) {
  for (const TKRVSession* session : OtherSessionsOf(owner, nullptr)) {
    if (session->AutoSessionName()) return session->SessionName();
  }
  return "";
}

TKRVDatabase& TKRVSession::OpenDatabase(std::string_view databaseName, const TComponent* owner,
                                        const std::function<void(TKRVDatabase&)>& use) {
  for (;;) {
    std::unique_lock lists(SessionListLock());
    SetActive(true);
    TKRVDatabase* database = nullptr;
    // While this thread waits, the component that it has found may end.
    const auto isFree = [&] {
      database = FindDatabase(databaseName, owner);
      return !database || database->Connected() || !database->MustAwaitOpening();
    };
    if (!TKRVDatabase::Await(isFree, lists))
      DatabaseError("Another thread is still opening this database", database);
    if (database && !database->Connected() && !database->temporary_) {
      database->Open(lists);
      continue;  // another thread may have closed it already
    }
    std::unique_ptr<TKRVDatabase> made;
    if (!database) {
      made = std::make_unique<TKRVDatabase>(this);
      database = made.get();
      database->databaseName_ = databaseName;
      database->keepConnection_ = KeepConnections;
      database->temporary_ = true;
      database->SilentMode = true;
    }
    database->Open();
    ++database->useCount_;
    made.release();  // ends with its last use, or with the session
    if (use) use(*database);
    return *database;
  }
}

void TKRVSession::CloseDatabase(TKRVDatabase& database) {
  const std::lock_guard lock(SessionListLock());
  if (database.useCount_ > 0) --database.useCount_;
  if (database.useCount_ > 0 || database.keepConnection_ || database.closing_) return;
  if (!database.temporary_) return database.CloseUnused(false);
  try {
    database.CloseFor(TKRVDatabase::Ending::LeavesThemToOthers, false);
  } catch (const EDatabaseError&) {
    return;  // another thread uses it: it stays open until its next use ends
  }
  delete &database;
}

TKRVDatabase* TKRVSession::FindDatabase(std::string_view name, const TComponent* owner) const {
  const std::lock_guard lock(SessionListLock());
  // A component that is open in the process which forked this one is the last choice: its error
  // says that it can't be used.
  TKRVDatabase* inherited = nullptr;
  const auto isNamed = [name, &inherited](TKRVDatabase* database) {
    if (!EqualIgnoringCase(database->DatabaseName(), name)) return false;
    if (database->isEnding_ && !database->Connected()) return false;
    if (!database->IsInherited()) return true;
    if (!database->temporary_) inherited = database;
    return false;
  };
  for (TKRVDatabase* database : databases_) {
    if (owner && database->Owner() == owner && database->HandleShared && isNamed(database)) {
      return database;
    }
  }
  // Components that share a name also share the connection. The thread's own component is the best
  // choice, as no other thread closes it. The next best is an open one, or one that always opens
  // when it is used.
  const auto rank = [](const TKRVDatabase& database) {
    if (database.thread_ == ThisThread()) return 2 + database.Connected();
    return int{database.Connected() || !database.keepConnection_};
  };
  TKRVDatabase* best = nullptr;
  for (TKRVDatabase* database : databases_) {
    if ((database->DatabaseName().empty() && !database->temporary_) || !isNamed(database)) continue;
    if (!best || rank(*database) > rank(*best)) best = database;
  }
  return best ? best : inherited;
}

void TKRVSession::AddDatabase(TKRVDatabase& database) {
  const std::lock_guard lock(SessionListLock());
  databases_.push_back(&database);
  DBNotification(TKRVDatabaseEvent::Added, database);
}

void TKRVSession::RemoveDatabase(TKRVDatabase& database) {
  const std::lock_guard lock(SessionListLock());
  std::erase(databases_, &database);
  DBNotification(TKRVDatabaseEvent::Removed, database);
}

}  // namespace krv
