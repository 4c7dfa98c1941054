// Threads that share a connection, and processes that are forked off from one with an open database.

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <functional>
#include <iostream>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "database.h"
#include "engine_error.h"
#include "native_errors.h"
#include "query.h"
#include "table.h"
#include "test_files.h"

namespace {
bool isForked = false;
}

// The leak sanitizer calls this when the process ends. A forked process has memory of threads that
// only its parent has.
extern "C" [[gnu::visibility("default")]] int __lsan_is_turned_off() { return isForked; }

namespace krv {
namespace {

class SharedConnectionTest : public testing::TestWithParam<bool> {
 protected:
  void SetUp() override {
    Name(database);
    database.CreateDatabase();
    database.Open();
    Run("CREATE TABLE t (id INTEGER PRIMARY KEY, v INTEGER);"
        "INSERT INTO t VALUES (1, 0); INSERT INTO t VALUES (2, 0)");
  }
  void TearDown() override { database.Close(); }

  void Name(TKRVDatabase& named, std::string_view name = "Shared") const {
    named.MultiUser = GetParam();
    named.SetDatabaseFileName(file.path);
    named.SetDatabaseName(name);  // from now on, other threads may find it
  }
  std::unique_ptr<TKRVDatabase> OpenShared(bool keeps = true, TComponent* owner = nullptr) const {
    auto component = std::make_unique<TKRVDatabase>(owner);
    component->HandleShared = true;
    Name(*component);
    component->SetKeepConnection(keeps);
    component->Open();
    return component;
  }
  static void Run(std::string_view sql, TComponent* owner = nullptr) {
    TKRVQuery query(owner);
    query.SetDatabaseName("Shared");
    query.SetSQL(sql);
    query.ExecSQL();
  }
  static int64_t Ask(std::string_view sql) {
    TKRVQuery query;
    query.SetDatabaseName("Shared");
    query.SetSQL(sql);
    query.Open();
    return query.Fields()[0]->AsLargeInt();
  }
  static void Show(TKRVTable& table) {
    table.SetDatabaseName("Shared");
    table.SetTableName("t");
  }

  // Calls `act` in the middle of an operation of this thread: while it looks for a record.
  static void WithinAnOperation(const std::function<void()>& act) {
    TKRVTable table;
    Show(table);
    bool isDone = false;
    table.SetOnFilterRecord([&](TDataSet&, bool&) {
      if (!std::exchange(isDone, true)) act();
    });
    table.SetFiltered(true);
    table.Open();
  }

  // Runs `work` in a forked process. Returns the number of its failed expectations; a process that
  // hangs is ended.
  static int RunForked(const std::function<void()>& work) {
    const pid_t child = fork();
    if (child == 0) {
      isForked = true;
      alarm(60);
      int failures = 1;
      try {
        work();
        failures = testing::Test::HasFailure();
      } catch (const std::exception& error) {
        std::cerr << error.what() << std::endl;
      }
      exit(failures);  // with the destructors of all that is static
    }
    int status = 0;
    waitpid(child, &status, 0);
    return status;
  }

  TestFile file;
  TKRVDatabase database;
};

INSTANTIATE_TEST_SUITE_P(, SharedConnectionTest, testing::Bool(), [](const auto& test) {
  return std::string(test.param ? "OfSeveralUsers" : "OfASingleUser");
});

TEST_P(SharedConnectionTest, ServesOneStatementAtATime) {
  std::atomic<bool> hasBegun = false, isDone = false;
  std::thread other;
  WithinAnOperation([&] {
    other = std::thread([&] {
      hasBegun = true;
      Run("UPDATE t SET v = v + 1");
      isDone = true;
    });
    while (!hasBegun) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    EXPECT_FALSE(isDone);
    EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), 0) << "a handler uses the connection of its operation";
  });
  other.join();
  EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), 2);
}

TEST_P(SharedConnectionTest, LetsAnotherThreadFinishItsEdit) {
  TKRVTable mine, others;
  Show(mine);
  Show(others);
  others.Open();
  others.Edit();
  others.FieldByName("v").SetAsInteger(10);
  std::thread([&] {
    mine.Open();
    mine.Last();
    std::thread posting([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(30));
      others.Post();
    });
    mine.Edit();
    mine.FieldByName("v").SetAsInteger(20);
    mine.Post();
    posting.join();
    mine.Close();
  }).join();
  EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), 30);
}

// Whichever thread has opened the data set, and whichever began to edit.
TEST_P(SharedConnectionTest, ChangesNoRecordThatAnotherThreadEdits) {
  constexpr int kEditedHere = -15;
  TKRVTable edited;
  Show(edited);
  edited.Open();
  std::thread([&] {
    edited.Edit();
    edited.FieldByName("v").SetAsInteger(10);
  }).join();
  const auto expectRefusal = [&] {
    for (const char* sql : {"UPDATE t SET v = 1 WHERE id = 1", "DELETE FROM t"}) {
      try {
        Run(sql);
        ADD_FAILURE() << sql;
      } catch (const EKRVEngineError& error) {
        EXPECT_EQ(error.ErrorCode, kEditedHere) << sql;
      }
    }
  };
  expectRefusal();
  std::thread(expectRefusal).join();
  Run("UPDATE t SET v = 5 WHERE id = 2");
  edited.Post();
  EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), 15);
}

TEST_P(SharedConnectionTest, StaysOpenWhileAnotherThreadUsesIt) {
  const auto close = [&] { database.Close(); };
  WithinAnOperation([&] { std::thread([&] { EXPECT_THROW(close(), EDatabaseError); }).join(); });
  TKRVTable table;
  Show(table);
  table.Open();
  std::thread([&] {
    EXPECT_THROW(close(), EDatabaseError) << "its thread may be reading fields";
  }).join();
  table.Close();
  std::thread([&] { table.Open(); }).join();
  close();
  EXPECT_FALSE(table.Active()) << "its thread has ended";
}

TEST_P(SharedConnectionTest, IsNotForForkedProcesses) {
  TKRVTable table;
  Show(table);
  table.Open();
  TKRVQuery prepared;
  prepared.SetDatabaseName("Shared");
  prepared.SetSQL("UPDATE t SET v = v + 1");
  prepared.SetPrepared(true);
  prepared.ExecSQL();
  TKRVQuery shown;
  shown.SetDatabaseName("Shared");
  shown.SetSQL("SELECT v FROM t");
  shown.Open();
  database.StartTransaction();
  Run("UPDATE t SET v = 5 WHERE id = 1");
  EXPECT_EQ(RunForked([&] {
              constexpr int32_t kRefusal = errors::ConnectionInherited;
              EXPECT_EQ(ErrorOf([] { Run("UPDATE t SET v = 7"); }), kRefusal);
              EXPECT_EQ(ErrorOf([] { Ask("SELECT v FROM t"); }), kRefusal);
              EXPECT_EQ(ErrorOf([&] { prepared.ExecSQL(); }), kRefusal);
              EXPECT_EQ(ErrorOf([&] { table.Next(); }), kRefusal);
              shown.UnPrepare();
              EXPECT_FALSE(shown.Active());
              EXPECT_EQ(ErrorOf([&] { database.Commit(); }), kRefusal);
              EXPECT_FALSE(database.InTransaction());
            }),
            0);
  EXPECT_EQ(RunForked([&] {
              database.Close();
              database.Open();
              EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), 2) << "without the other's transaction";
              table.Open();
              EXPECT_EQ(table.GetRecordCount(), 2);
            }),
            0);
  Run("UPDATE t SET v = 5 WHERE id = 2");
  database.Commit();
  EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), 10);
}

// A lock that another thread has when the process forks stays locked in the new one.
TEST_P(SharedConnectionTest, HoldsUpNoForkedProcess) {
  WithinAnOperation([&] {
    std::thread([&] {
      EXPECT_EQ(RunForked([&] {
                  TKRVDatabase own;
                  Name(own);
                  own.Open();
                  EXPECT_EQ(Ask("SELECT COUNT(*) FROM t"), 2);
                  own.Close();
                  database.Close();
                }),
                0);
    }).join();
  });
}

// A forked process inherits the open file, which would stay locked as long as that process lives.
TEST_P(SharedConnectionTest, IsClosedThoughAForkedProcessLivesOn) {
  int isRunning[2];
  ASSERT_EQ(pipe(isRunning), 0);
  const pid_t child = fork();
  char byte = 0;
  if (child == 0) {
    if (write(isRunning[1], &byte, 1) == 1) pause();
    _exit(0);
  }
  ASSERT_EQ(read(isRunning[0], &byte, 1), 1);
  database.Close();
  database.Exclusive = true;
  database.Open();
  EXPECT_FALSE(database.ReadOnly);
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
  close(isRunning[0]);
  close(isRunning[1]);
}

TEST_P(SharedConnectionTest, NobodyEndsATransactionThatAnotherThreadHasBegun) {
  database.Close();
  database.HandleShared = true;
  for (const bool keeps : {true, false}) {
    std::unique_ptr<TKRVDatabase> reader;
    std::thread([&] { reader = OpenShared(); }).join();
    const auto writer = OpenShared(keeps);
    Run("START TRANSACTION");
    Run("UPDATE t SET v = v + 1 WHERE id = 1");
    std::thread([&] { reader.reset(); }).join();
    std::thread([&] { EXPECT_THROW(writer->Close(), EDatabaseError); }).join();
    Run("UPDATE t SET v = v + 1 WHERE id = 2");
    Run("ROLLBACK");
    EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), 0);
  }
}

// As in a server whose main thread makes a component for each request, or one whose threads leave
// their components to another thread and go on with the next request.
TEST_P(SharedConnectionTest, TransactionsOutlastAComponentThatAnotherThreadCloses) {
  database.Close();
  database.HandleShared = true;
  for (const bool isOwn : {false, true})
    for (const bool isDestroyed : {true, false}) {
      std::unique_ptr<TKRVDatabase> found, other;
      const auto open = [&] {
        found = OpenShared();
        other = OpenShared();
      };
      if (!isOwn) open();
      std::thread([&] {
        if (isOwn) open();
        Run("START TRANSACTION");
        Run("UPDATE t SET v = v + 1 WHERE id = 1");
        std::thread([&] { isDestroyed ? found.reset() : found->Close(); }).join();
        Run("UPDATE t SET v = v + 1 WHERE id = 2");
        Run("ROLLBACK");
      }).join();
      EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), 0);
    }
}

// Otherwise later changes of all threads would belong to the transaction, which nobody commits.
TEST_P(SharedConnectionTest, TransactionsThatARequestLeavesOpenEndWithItsComponent) {
  database.Close();
  database.HandleShared = true;
  database.Open();
  for (const bool isOwned : {false, true}) {
    TComponent module;
    TComponent* const owner = isOwned ? &module : nullptr;
    std::unique_ptr<TKRVDatabase> component, next;
    if (isOwned) component = OpenShared(true, owner);
    std::thread([&] {
      if (!isOwned) component = OpenShared();
      Run("START TRANSACTION", owner);
      Run("UPDATE t SET v = v + 1", owner);
      next = OpenShared();
      std::thread([&] { component.reset(); }).join();
      EXPECT_FALSE(database.InTransaction());
      next.reset();
    }).join();
  }
  EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), 0);
}

TEST_P(SharedConnectionTest, MayCloseWhileAnotherThreadWaitsToBeginATransaction) {
  database.Close();
  database.HandleShared = true;
  database.Open();
  const auto closing = OpenShared();
  TKRVDatabase other;
  Name(other, "Other");
  other.Open();
  other.StartTransaction();
  std::thread waiting([&] {
    try {
      closing->StartTransaction();  // with several users, this doesn't wait
    } catch (const EDatabaseError&) {
    }
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(30));
  closing->Close();
  other.Rollback();
  waiting.join();
  EXPECT_FALSE(database.InTransaction());
}

TEST_P(SharedConnectionTest, ResultsOutlastTheComponentOfTheirThreadWhereAnOlderOneStays) {
  database.Close();
  database.HandleShared = true;
  database.Open();
  TKRVQuery query;
  query.SetDatabaseName("Shared");
  query.SetSQL("SELECT * FROM t");
  std::thread([&] {
    const auto own = OpenShared();
    query.Open();
  }).join();
  EXPECT_TRUE(query.Active());
  database.Close();
  EXPECT_FALSE(query.Active());
}

TEST_P(SharedConnectionTest, ResultsCloseWithTheirComponentInAProgramOfOneThread) {
  database.Close();
  database.HandleShared = true;
  const auto newer = OpenShared();
  TKRVQuery query;
  query.SetDatabaseName("Shared");
  query.SetSQL("SELECT * FROM t");
  query.Open();
  database.Open();
  newer->Close();
  EXPECT_FALSE(query.Active());
}

// A worker may keep a query from request to request, and close its component between them.
TEST_P(SharedConnectionTest, WorkersOpenTheirQueriesAnewWhileAnOlderComponentStays) {
  database.Close();
  database.HandleShared = true;
  database.Open();
  std::thread([&] {
    const auto own = OpenShared();
    TKRVQuery query;
    query.SetDatabaseName("Shared");
    query.SetSQL("SELECT * FROM t");
    for (int request = 0; request < 3; ++request) {
      own->Open();
      int rows = 0;
      for (query.Open(); !query.Eof(); query.Next()) ++rows;
      EXPECT_EQ(rows, 2);
      own->Close();
    }
    // One that doesn't stay open begins transactions all the same, and backs the file up.
    own->SetKeepConnection(false);
    for (int request = 0; request < 3; ++request) {
      EXPECT_EQ(Ask("SELECT COUNT(*) FROM t"), 2);
      own->StartTransaction();
      Run("UPDATE t SET v = v + 1 WHERE id = 1");
      own->Commit();
      const TestFile copy;
      std::string problems;
      EXPECT_TRUE(own->CopyDatabase(copy.path, {}, {}, false, problems)) << problems;
    }
  }).join();
  EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), 3);
}

TEST_P(SharedConnectionTest, ThreadsOpenAndCloseOneComponent) {
  database.Close();
  database.HandleShared = true;
  std::vector<std::jthread> threads;
  for (const bool keeps : {true, false}) {
    database.SetKeepConnection(keeps);
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([&, i] {
        for (int request = 0; request < 100; ++request) {
          try {
            if (keeps) database.Open();
            if (i == 0) {
              Run("UPDATE t SET v = v + 1; START TRANSACTION");
              Run("ROLLBACK");
            } else if (i == 1) {
              EXPECT_EQ(database.GetTablesList(), std::vector<std::string>{"t"});
              database.SetKeepConnection(keeps);
            } else {
              EXPECT_TRUE(database.TableExists("t"));
            }
            if (keeps) database.Close();
          } catch (const EDatabaseError& error) {
            EXPECT_TRUE(keeps) << error.what();  // another thread uses the component
          }
        }
      });
    threads.clear();
  }
  EXPECT_GT(Ask("SELECT SUM(v) FROM t"), 0);
}

// A server may handle each request in a thread of its own.
TEST_P(SharedConnectionTest, ServesComponentsOfThreadsThatComeAndGo) {
  constexpr int kThreads = 4, kRequests = 50;
  database.Close();
  database.HandleShared = true;
  std::vector<std::jthread> threads;
  for (int i = 0; i < kThreads; ++i)
    threads.emplace_back([&, i] {
      for (int request = 0; request < kRequests; ++request) {
        TKRVDatabase own;
        own.HandleShared = true;
        Name(own);
        own.Open();
        Run("INSERT INTO t VALUES (" + std::to_string(1000 * (i + 1) + request) + ", 1)");
        EXPECT_GE(Ask("SELECT COUNT(*) FROM t"), 3 + request);
      }
    });
  threads.clear();
  EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), kThreads * kRequests);
}

// A thread without a component of its own finds one, and waits while another thread opens its file.
TEST_P(SharedConnectionTest, MayEndWhileAThreadWaitsForIt) {
  const TestFile locked;
  TKRVDatabase opening;
  auto ending = std::make_unique<TKRVDatabase>();
  for (TKRVDatabase* const each : {&opening, ending.get()}) {
    each->SetDatabaseName(each == &opening ? "Opening" : "Ending");
    each->SetDatabaseFileName(locked.path);
    each->MultiUser = GetParam();
  }
  opening.Settings.Password.Text = "secret";
  opening.CreateDatabase();
  opening.Settings.Password.Text.clear();
  std::thread waiting;
  opening.OnPassword = [&](TKRVDatabase&, bool& retry) {
    waiting = std::thread([] {
      TKRVTable table;
      table.SetDatabaseName("Ending");
      table.SetTableName("t");
      EXPECT_THROW(table.Open(), EDatabaseMissing);
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    ending.reset();
    opening.Settings.Password.Text = "secret";
    retry = true;
  };
  opening.Open();
  waiting.join();
}

TEST_P(SharedConnectionTest, GetsRowsOfOtherDatabasesThoughItsComponentsComeAndGo) {
  database.Close();
  database.SetDatabaseName("");
  const TestFile other;
  TKRVDatabase source;
  source.SetDatabaseName("Source");
  source.SetDatabaseFileName(other.path);
  source.CreateDatabase();
  source.Open();
  TKRVQuery query;
  query.SetDatabaseName("Source");
  query.SetSQL("CREATE TABLE s (v INTEGER); INSERT INTO s VALUES (1)");
  query.ExecSQL();
  std::atomic<bool> isDone = false;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 3; ++i)
    threads.emplace_back([&] {
      while (!isDone) OpenShared();
    });
  for (int i = 0; i < 150; ++i) {
    query.SetSQL("SELECT * INTO Shared.copy" + std::to_string(i) + " FROM s");
    try {
      query.ExecSQL();
    } catch (const EDatabaseMissing&) {
      // There is no component at the moment.
    } catch (const std::exception& error) {
      ADD_FAILURE() << error.what();
    }
  }
  isDone = true;
}

TEST_P(SharedConnectionTest, StaysUntilItsLastComponentCloses) {
  database.Close();
  database.HandleShared = true;
  auto first = std::make_unique<TKRVDatabase>(), second = std::make_unique<TKRVDatabase>();
  for (TKRVDatabase* const each : {first.get(), second.get()}) {
    each->HandleShared = true;
    Name(*each);
    each->Open();
  }
  second->StartTransaction();
  Run("INSERT INTO t VALUES (3, 5)");
  first.reset();
  Run("INSERT INTO t VALUES (4, 5)");
  EXPECT_TRUE(second->InTransaction());
  second->Rollback();
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM t"), 2);

  database.Open();
  second->StartTransaction();
  Run("UPDATE t SET v = 9");
  second.reset();
  EXPECT_FALSE(database.InTransaction()) << "nobody else would end it";
  EXPECT_EQ(Ask("SELECT SUM(v) FROM t"), 0);
}

TEST_P(SharedConnectionTest, LetsThreadsGoOnToTheEndOfTheProgram) {
  const auto leave = [this](bool endsBefore) {
    alarm(60);
    static std::optional<TKRVDatabase> component;
    TKRVDatabase& common = component.emplace();
    common.SetDatabaseName("Common");
    common.SetDatabaseFileName(file.path);
    common.MultiUser = GetParam();
    common.Open();
    std::atomic<int> done = 0;
    for (int i = 0; i < 3; ++i)
      std::thread([&] {
        for (;;) {
          TKRVQuery query;
          query.SetDatabaseName("Common");
          query.SetSQL("SELECT * FROM t");
          try {
            for (query.Open(); !query.Eof(); query.Next()) ++done;
          } catch (const EDatabaseError&) {
            if (!endsBefore) throw;
          }
        }
      }).detach();
    while (done < 50) std::this_thread::yield();
    if (endsBefore) component.reset();
    std::exit(0);
  };
  database.Close();
  for (int i = 0; i < 10; ++i) EXPECT_EXIT(leave(i % 2), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace krv
