// An application's connection to one database file. Data sets find it by its DatabaseName.
//
//   TKRVDatabase database;
//   database.SetDatabaseName("orders");
//   database.SetDatabaseFileName("orders.krv");
//   database.Open();
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "component.h"
#include "dialogs.h"
#include "native_errors.h"  // for programs that look at an EKRVException's NativeError
#include "password.h"
#include "table_looks.h"

namespace krv {

class TKRVDataSet;
class TKRVHeldConnections;
class TKRVLocalSession;
class TKRVSession;

// The settings with which a database file is created. After opening, a component has the settings
// of its file. A file that exists gets other ones by CopyDatabase: a password opens a file that has
// none, too, and doesn't encrypt it.
struct TKRVDatabaseSettings {
  int32_t PageSize = 4096;
  int32_t ExtentPageCount = 8;
  int32_t MaxConnections = 500;
  TKRVPassword Password;
};

// Threads may share a component, each with data sets of its own, or have one each. Threads that
// share a component take turns: each statement, and each call of a data set, locks the connection
// until it has ended with the handlers that it calls. Between two calls, other threads may change
// records that an open list has yet to show. There is one transaction at a time, and all threads
// take part in it. No statement changes a record that one of them edits. With MultiUser they can't
// edit two records of one table at once either: a thread that has to needs its own component. A
// handler must not wait for a thread that uses the same connection: that is a deadlock.
//
// Data sets find a component by its name, so components of threads need names of their own, as with
// the thread's number in them, or sessions of their own. Only with HandleShared may several
// components have one name. They share one connection, with its one transaction, until the last of
// them closes. The data sets and the SQL of a thread use the component that this thread has made or
// opened, else one of another thread. Closing a component rolls back a transaction that was begun
// with it, also by SQL. There is one exception: when another thread closes the component, a
// transaction by SQL goes on if the thread that began it could as well have used another component
// that was open then: a second one of its own or, if it had none, any other.
//
// Threads may go on using a shared component that another thread destroys, also at the end of the
// program: their open data sets keep the connection.
//
// A process that was forked off can't use the databases that were open then (ConnectionInherited),
// since both processes would write under the same locks. It may close them, which the other one doesn't
// notice, and open any anew. So a daemon opens its database after forking, and so does each worker.
// Tables in "MEMORY" stay with the process that made them.
class TKRVDatabase : public TComponent {
 public:
  static constexpr std::string_view CurrentVersion = "4.83 ";

  explicit TKRVDatabase(TComponent* owner = nullptr);
  ~TKRVDatabase() override;

  // No other process may open the file meanwhile. When one has it open already, Open is refused only with
  // MultiUser; else this one may just read. Components of this program may use the file in any case.
  bool Exclusive = false;
  // Open sets it, too, when the file can't be written. It stays set for the next opening, until it
  // is cleared.
  bool ReadOnly = false;
  // Other processes may have the file open, too. Without MultiUser, only other components of this
  // program may. These see changes before they are committed, and only one of them changes anything
  // at a time: meanwhile a component of another thread waits, and one of the same thread is
  // refused.
  bool MultiUser = false;
  bool HandleShared = false;      // components of one name and session use one connection
  bool SilentMode = false;        // no questions about repair, no progress
  bool DisableTempFiles = false;  // temporary tables stay in memory
  TKRVDatabaseSettings Settings;

  // Called after a wrong password; sets another one and `retry`. Without a handler, the dialogs
  // ask.
  std::function<void(TKRVDatabase&, bool& retry)> OnPassword;
  // Called when a file was not closed properly, or was cut short; sets whether it shall be
  // repaired. Without a handler, the dialogs ask.
  std::function<void(TKRVDatabase&, bool& repair)> OnNeedRepair;
  const char* RepairQuestion() const;  // in the words of the dialogs
  TKRVNotifyEvent BeforeRepair, AfterRepair;
  TKRVProgressEvent OnRepairProgress;
  // Kept for applications that set them: a file is compacted and its settings are changed by
  // copying it, which reports to the caller of CopyDatabase.
  TKRVNotifyEvent BeforeCompact, AfterCompact, BeforeChangePassword, AfterChangePassword,
      BeforeChangeDatabaseSettings, AfterChangeDatabaseSettings;
  TKRVProgressEvent OnCompactProgress, OnChangePasswordProgress, OnChangeDatabaseSettingsProgress;

  const std::string& DatabaseName() const { return databaseName_; }
  void SetDatabaseName(std::string_view name);  // while closed; not "MEMORY" nor "TEMP"
  const std::string& DatabaseFileName() const { return fileName_; }
  void SetDatabaseFileName(std::string_view name);  // closes
  const std::string& SessionName() const { return sessionName_; }
  void SetSessionName(std::string_view name);  // while closed; empty: the default session
  bool KeepConnection() const { return keepConnection_; }
  // Without it, the component closes with its last data set, or at the end of the transaction that
  // it is in then.
  void SetKeepConnection(bool keep);

  bool Connected() const { return handle_ != nullptr; }
  void SetConnected(bool connected) { connected ? Open() : Close(); }
  // Another thread that opens the same file meanwhile waits until this is done, with questions and a repair.
  void Open();
  // Also closes all its data sets. EDatabaseError while the component is in use: an operation is
  // under way, or another thread is in a transaction or has records open, whose fields it may be
  // reading. If another component has the same connection, it takes over the data sets that other
  // threads have open; the destructor leaves these open in any case. Pending edits of detail data
  // sets are stored; if one is refused, everything stays open.
  // When the component is destroyed, an older one with KeepConnection also takes over the data sets of
  // this thread, but for those of the same owner. Any thread may end a transaction by Rollback.
  void Close();
  void CloseDataSets();

  // The following need a closed component. A file that is open anywhere else, also in this program,
  // is neither deleted nor repaired: changes that others store in it would be lost. CreateDatabase
  // replaces a file of that name, with all its data. But when the component found no file as it was
  // given the name, a file that was created since stays: if several programs find no file and
  // create one each, the first one remains. EDatabaseError when the component has just failed to
  // open the file: its data may be needed.
  void CreateDatabase();
  void DeleteDatabase();
  void TruncateDatabaseFile();  // gives unused pages back to the file system

  // Copies every table that can be read into a new file, which then replaces this one. `errors`
  // says what could not be copied; the old file is then kept beside the new one. False when nothing
  // was replaced.
  bool RepairDatabase(std::string& errors);

  // Copies all tables into a new file, which takes the place of one of that name once it is complete
  // and on the disk; a link goes on pointing there. Without `settings` it gets those of this one.
  // With `ignoreErrors`, `errors` collects what couldn't be read, and the file that was there is kept beside the
  // new one; otherwise the first failure is raised. False when `progress` ended it, or no table could be copied.
  // This component must be closed, unless it has HandleShared; others may have the file open and go on
  // working: the copy has what was committed when it began.
  bool CopyDatabase(const std::string& fileName,
                    const std::optional<TKRVDatabaseSettings>& settings,
                    const std::function<bool(int percent)>& progress, bool ignoreErrors,
                    std::string& errors);

  // A closed component is opened for these two; GetTablesList closes it again.
  std::vector<std::string> GetTablesList();
  bool TableExists(std::string_view name);

  // Transactions cover the file: tables in memory and temporary ones keep their changes after a
  // rollback. With HandleShared, StartTransaction opens a closed component.
  // Rollback leaves open data sets as they are: call their Cancel and Refresh. Else a form goes on showing a new order
  // that is gone, and an item that is added to it belongs to the next order, which gets its number.
  void StartTransaction();
  void Commit(bool flushBuffers = false);
  void Rollback();
  bool InTransaction() const;

  TKRVLocalSession* Handle() const { return handle_; }
  TKRVLocalSession& MemoryHandle();  // for the tables of the process; while open
  TKRVSession& Session() const { return *session_; }

 private:
  friend class TKRVDataSet;
  friend class TKRVDataSetContext;
  friend class TKRVSession;
  friend class TKRVTable;

  struct Connection;
  enum class Ending : uint8_t {
    MayBeRefused,       // Close
    ClosesAll,          // also what other threads have open
    LeavesThemToOthers  // the component itself ends
  };

  static bool Await(const std::function<bool()>& isDone,
                    std::unique_lock<std::recursive_mutex>& lists);
  void CheckDatabaseName() const;
  void CheckClosed() const;
  void CheckActive() const;
  void CheckCanClose(TKRVHeldConnections& held, Ending how, bool sharesConnection) const;
  // The caller holds the connection. `isOwn`: the transaction belongs to this component for sure.
  void BeginTransaction(TKRVLocalSession& session, bool isOwn);
  bool HasTransaction() const;
  void CheckTransaction() const;
  void PrepareToClose(TKRVHeldConnections& held, std::unique_lock<std::recursive_mutex>& lists,
                      Ending how);
  TKRVDatabase* FindPartner() const;
  TKRVDatabase& MakeHeir(bool stays);
  void LeaveDataSets(Ending how);
  TKRVLocalSession& Hold(TKRVHeldConnections& held, bool opens = false);
  bool IsInherited() const;
  void CloseFor(Ending how, bool mayWait);
  void ForEachDataSet(const std::function<void(TKRVDataSet&)>& work) const;
  void StoreDetails(bool isLast);
  void CloseDataSets(bool isLast);
  void CloseUnused(bool mayWait);
  void EndTransaction(const std::function<void(TKRVLocalSession&)>& end);
  void CheckDuplicateName(std::string_view name);
  void BindSession(bool activate);
  std::unique_ptr<TKRVLocalSession> MakeHandle() const;
  bool MustAwaitOpening() const;
  bool IsBeingOpenedElsewhere() const;
  void Open(std::unique_lock<std::recursive_mutex>& lists);
  std::unique_ptr<TKRVLocalSession> Connect(std::unique_lock<std::recursive_mutex>& lists);
  std::unique_ptr<TKRVLocalSession> ConnectToFile();
  bool AskPassword();
  bool WantsRepair(bool isOldFormat);
  bool isCutShort_ = false;  // the file that was opened last
  void RepairBeforeUse();
  // Opens this component's file or, if there is a name, that file in its place.
  std::unique_ptr<TKRVLocalSession> OpenForCopy(bool isReplaced, const std::string& fileName = {});
  void CheckNotInUse(std::string_view operation) const;
  [[noreturn]] void RaiseInUse(std::string_view operation) const;
  bool CopyTables(TKRVLocalSession& source, const std::string& fileName,
                  const std::optional<TKRVDatabaseSettings>& settings,
                  const std::function<bool(int percent)>& progress, bool ignoreErrors,
                  std::string& errors);

  std::string databaseName_, fileName_, sessionName_;
  // Why the component doesn't know what is in the file: there was none, or it could not be opened.
  enum class FileUnseen : uint8_t { No, Missed, Refused };
  FileUnseen fileUnseen_ = FileUnseen::No;
  bool keepConnection_ = true;
  bool temporary_ = false;  // made by its session for a data set
  int useCount_ = 0;        // by data sets
  bool closesAfterTransaction_ = false;
  bool closing_ = false, isStoringDetails_ = false;
  bool isEnding_ = false;  // the destructor is running: no thread may open it any more
  int thread_;             // the thread that has made the component, or called its Open since
  TKRVSession* session_;
  std::shared_ptr<Connection> connection_;  // perhaps also of others, with HandleShared
  TKRVLocalSession* handle_ = nullptr;      // its session
  std::vector<TKRVDataSet*> dataSets_;
  TKRVTableLooks looks_;  // of all users of the connection
};

}  // namespace krv
