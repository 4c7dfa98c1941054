// The sessions of a program: each knows the database components that its data sets use, and opens
// one where the application made none.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "component.h"

namespace krv {

class TKRVDatabase;

enum class TKRVDatabaseEvent : uint8_t { Opened, Closed, Added, Removed };

class TKRVSession : public TComponent {
 public:
  explicit TKRVSession(TComponent* owner = nullptr);
  ~TKRVSession() override;

  bool KeepConnections = true;  // of databases that the session itself opens: also while unused
  std::function<void(TKRVSession&)> OnStartup;
  std::function<void(TKRVDatabaseEvent, TKRVDatabase&)> OnDBNotify;

  // An inactive session has no open database. Opening one activates the session.
  bool Active() const { return active_; }
  void SetActive(bool active);

  // Data sets and databases name their session. No two sessions have the same name.
  const std::string& SessionName() const { return sessionName_; }
  void SetSessionName(std::string_view name);  // while inactive

  // Names the session after the component, and everything on its form after the session.
  bool AutoSessionName() const { return autoSessionName_; }
  void SetAutoSessionName(bool automatic);
  void SetName(std::string_view name) override;

  // OpenDatabase counts one more use of the database of that name, and opens it if need be;
  // CloseDatabase counts one less. `use` is called before another thread can close the database.
  TKRVDatabase& OpenDatabase(std::string_view databaseName, const TComponent* owner = nullptr,
                             const std::function<void(TKRVDatabase&)>& use = {});
  void CloseDatabase(TKRVDatabase& database);

  // Prefers components of `owner` that share their handle, then those of this thread. Null when
  // there is none of that name.
  TKRVDatabase* FindDatabase(std::string_view name, const TComponent* owner = nullptr) const;
  const std::vector<TKRVDatabase*>& Databases() const { return databases_; }

  // Called by database components.
  void AddDatabase(TKRVDatabase& database);
  void RemoveDatabase(TKRVDatabase& database);
  void DBNotification(TKRVDatabaseEvent event, TKRVDatabase& database) {
    if (OnDBNotify) OnDBNotify(event, database);
  }

 private:
  friend void CloseAll();

  void CheckInactive() const;
  void Deactivate(bool isLast);
  void CheckCanRename() const;
  void TakeAutoName(std::string_view name);
  void UpdateAutoSessionName();

  bool active_ = false;
  std::string sessionName_;
  bool autoSessionName_ = false;
  int autoNumber_ = -1;
  std::vector<TKRVDatabase*> databases_;
};

// The session named "Default" is always there.
TKRVSession& DefaultSession();

// Sessions are found by name, in any case; an empty name is the default session.
TKRVSession* FindSession(std::string_view name);  // null when there is none
TKRVSession& GetSession(std::string_view name);   // SessionNameInvalid when there is none

// Deactivates all sessions, the last one first, which closes their databases and data sets, as at
// the end of a program. This includes those that other threads have open but don't use at the
// moment. The session components themselves belong to their creators.
void CloseAll();

// The name that components of this owner start with: that of a session with AutoSessionName, or
// none.
std::string SessionNameFor(const TComponent* owner);

// The lock of the lists of sessions, and of their databases and data sets; docs/architecture.md has
// the lock order. Handlers of filters may need this lock: they run without any lock of a database.
std::recursive_mutex& SessionListLock();

}  // namespace krv
