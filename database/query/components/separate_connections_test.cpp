// Threads of one program that use a file at the same time, each with a connection of its own. In each
// test another thread gets its turn exactly where one of them could be hurt.

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <barrier>
#include <filesystem>
#include <thread>
#include <vector>

#include "cursor.h"
#include "database.h"
#include "database_session.h"
#include "dialogs.h"
#include "expect_error.h"
#include "query.h"
#include "retry.h"
#include "table.h"

namespace krv {
namespace {

class SeparateConnections : public testing::TestWithParam<bool> {
 protected:
  struct User {
    explicit User(const std::string& name, const std::string& file) {
      Database.SetDatabaseName(name);
      Database.SetDatabaseFileName(file);
      Database.MultiUser = GetParam();
    }
    void Run(const std::string& sql) {
      TKRVQuery query;
      query.SetDatabaseName(Database.DatabaseName());
      query.SetSQL(sql);
      query.ExecSQL();
    }
    std::string Ask(const std::string& sql) {
      TKRVQuery query;
      query.SetDatabaseName(Database.DatabaseName());
      query.SetSQL(sql);
      query.Open();
      std::string values;
      for (; !query.Eof(); query.Next()) values += query.Fields()[0]->AsString() + " ";
      return values;
    }
    TKRVDatabase Database;
  };

  SeparateConnections() {
    std::filesystem::remove(file_);
    me_.Database.CreateDatabase();
    me_.Database.Open();
    other_.Database.Open();
    me_.Run(
        "CREATE TABLE purse (money INTEGER); INSERT INTO purse VALUES (10);"
        "CREATE TABLE safe (money INTEGER); INSERT INTO safe VALUES (0)");
  }
  ~SeparateConnections() override {
    SleepBetweenTries = sleep_;
    SetDialogs(std::make_unique<TKRVDialogs>());
    me_.Database.Close();
    other_.Database.Close();
    std::filesystem::remove(file_);
  }

  static void InOtherThread(const std::function<void()>& work) {
    std::jthread([&] {
      try {
        work();
      } catch (const std::exception& error) {
        ADD_FAILURE() << error.what();
      }
    }).join();
  }

  // Another thread does so when somebody waits for the first time.
  void WhenSomebodyWaits(const std::function<void()>& work) {
    SleepBetweenTries = [this, work](std::chrono::microseconds pause) {
      if (hasWaited_.exchange(true)) return sleep_(pause);
      InOtherThread(work);
    };
  }

  void NoteWaiting() {
    SleepBetweenTries = [this](std::chrono::microseconds pause) {
      hasWaited_ = true;
      sleep_(pause);
    };
  }

  const std::string file_ = testing::TempDir() + "separate_" + std::to_string(getpid()) + ".krv";
  const std::function<void(std::chrono::microseconds)> sleep_ = SleepBetweenTries;
  std::atomic<bool> hasWaited_ = false;
  User me_{"me", file_}, other_{"other", file_};
};
INSTANTIATE_TEST_SUITE_P(MultiUser, SeparateConnections, testing::Bool());

TEST_P(SeparateConnections, ABackupHasWhatWasCommittedAndLetsOthersStore) {
  InOtherThread([&] {
    other_.Database.StartTransaction();
    other_.Run("UPDATE purse SET money = 3");
  });
  NoteWaiting();
  const auto goOn = [&] {
    other_.Run("UPDATE safe SET money = 7");
    other_.Database.Commit();
  };
  bool isFirst = true;
  const auto progress = [&](int) {
    if (std::exchange(isFirst, false)) InOtherThread(goOn);
    return true;
  };
  User source("source", file_), copy("copy", file_ + ".copy");
  std::string errors;
  ASSERT_TRUE(source.Database.CopyDatabase(file_ + ".copy", {}, progress, false, errors)) << errors;
  EXPECT_FALSE(hasWaited_);
  const std::string sums = "SELECT money FROM purse UNION ALL SELECT money FROM safe";
  copy.Database.Open();
  EXPECT_EQ(copy.Ask(sums), "10 0 ");
  EXPECT_EQ(me_.Ask(sums), "3 7 ");
  copy.Database.Close();
  copy.Database.DeleteDatabase();
}

// By another name, a file is opened as by another process.
TEST_P(SeparateConnections, ABackupGoesOnBesideOtherProcesses) {
  const std::string otherName = file_ + ".link";
  std::filesystem::create_hard_link(file_, otherName);
  User first("first", otherName), second("second", otherName), source("source", file_);
  first.Database.MultiUser = second.Database.MultiUser = true;
  me_.Database.Close();
  other_.Database.Close();
  for (const bool isInUse : {false, true}) {
    if (isInUse) first.Database.Open();
    const auto progress = [&](int) {
      EXPECT_EQ(second.Ask("SELECT money FROM purse"), "10 ");
      EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "10 ");
      EXPECT_EQ(other_.Ask("SELECT money FROM purse"), "10 ");
      return true;
    };
    std::string errors;
    EXPECT_TRUE(source.Database.CopyDatabase(file_ + ".copy", {}, progress, false, errors))
        << errors;
    for (User* user : {&first, &second, &me_, &other_}) user->Database.Close();
  }
  std::filesystem::remove(file_ + ".copy");
  std::filesystem::remove(otherName);
}

// It reads pages whichever table they say they are of; others don't.
TEST_P(SeparateConnections, ABackupShowsNobodyAnotherTablesRows) {
  me_.Run(
      "CREATE TABLE gone (v INTEGER, t CHAR(2000)); INSERT INTO gone VALUES (1, 'a');"
      "CREATE TABLE heir (v INTEGER, t CHAR(2000))");
  TKRVTable list;
  list.SetDatabaseName("me");
  list.SetTableName("gone");
  list.Open();
  const TBookmark place = list.GetBookmark();
  std::string takesItsPage = "DELETE FROM gone;";
  for (int i = 0; i < 40; ++i) takesItsPage += "INSERT INTO heir VALUES (2, 'b');";
  other_.Run(takesItsPage);
  int asked = 0;
  const auto progress = [&](int) {
    ++asked;
    EXPECT_THROW(list.GotoBookmark(place), std::exception) << list.FieldByName("v").AsInteger();
    return true;
  };
  User source("source", file_);
  std::string errors;
  EXPECT_TRUE(source.Database.CopyDatabase(file_ + ".copy", {}, progress, false, errors)) << errors;
  EXPECT_GT(asked, 0);
  std::filesystem::remove(file_ + ".copy");
}

// Runs `work` in another thread when long work shows its progress for the first time, and goes on.
struct Intrusion : TKRVDialogs {
  explicit Intrusion(std::function<void()> work) : work(std::move(work)) {}
  bool ShowProgress(int) override {
    if (!thread.joinable()) {
      thread = std::jthread(work);
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return true;
  }
  const std::function<void()> work;
  std::jthread thread;
};

TEST_P(SeparateConnections, ATableThatIsAlteredLosesNoChange) {
  for (const std::string place : {"", "MEMORY "}) {
    me_.Run("CREATE TABLE " + place + "list (v INTEGER); INSERT INTO " + place +
            "list VALUES (1); INSERT INTO " + place + "list VALUES (2)");
    std::atomic<int> inserted = 0;
    SetDialogs(std::make_unique<Intrusion>([&] {
      other_.Run("INSERT INTO " + place + "list (v) VALUES (3)");
      ++inserted;
    }));
    me_.Run("ALTER TABLE " + place + "list ADD (w INTEGER)");
    SetDialogs(std::make_unique<TKRVDialogs>());  // when the thread has ended
    EXPECT_EQ(inserted, 1);
    EXPECT_EQ(me_.Ask("SELECT v FROM " + place + "list"), "1 2 3 ") << place;
    me_.Run("DROP TABLE " + place + "list");
  }
}

// Each makes sure that there is a table, and stores a row in it.
TEST_P(SeparateConnections, ATableThatSeveralMakeAtOnceKeepsTheRowsOfAll) {
  constexpr int kUsers = 4, kTables = 30;
  std::vector<std::unique_ptr<User>> users;
  for (int i = 0; i < kUsers; ++i)
    users.push_back(std::make_unique<User>("user" + std::to_string(i), file_));
  for (const auto& user : users) user->Database.Open();
  std::barrier start(kUsers);
  {
    std::vector<std::jthread> threads;
    for (const auto& user : users)
      threads.emplace_back([&] {
        for (int i = 0; i < kTables; ++i) {
          const std::string table = "t" + std::to_string(i);
          start.arrive_and_wait();
          user->Run("CREATE TABLE IF NOT EXISTS " + table + " (n INTEGER); INSERT INTO " + table +
                    " VALUES (1)");
        }
      });
  }
  for (int i = 0; i < kTables; ++i)
    EXPECT_EQ(me_.Ask("SELECT COUNT(*) FROM t" + std::to_string(i)), std::to_string(kUsers) + " ");
}

TEST_P(SeparateConnections, ATableStaysThatCameAfterALookForIt) {
  const auto make = [&] {
    other_.Run("CREATE TABLE gifts (money INTEGER); INSERT INTO gifts VALUES (5)");
  };
  const auto set = [](TKRVTable& table, std::string_view name) {
    table.SetDatabaseName("me");
    table.SetTableName(name);
    table.FieldDefs = {{.Name = "money", .DataType = ftInteger}};
  };
  TKRVTable gifts, purse;
  set(gifts, "gifts");
  set(purse, "purse");
  std::string log;
  EXPECT_FALSE(gifts.Exists());
  make();
  EXPECT_KRV_ERROR(gifts.CreateTable(), 30247, "Cannot create table");
  purse.Open();
  EXPECT_FALSE(gifts.ImportTable(purse, log));
  purse.Close();
  EXPECT_EQ(me_.Ask("SELECT money FROM gifts"), "5 ");

  gifts.DeleteTable();
  make();
  EXPECT_KRV_ERROR(gifts.CreateTable(), 30247, "Cannot create table");
  EXPECT_EQ(me_.Ask("SELECT money FROM gifts"), "5 ");

  // Or after a statement that found none.
  other_.Run("DROP TABLE gifts");
  TKRVTable asked;
  set(asked, "gifts");
  EXPECT_KRV_ERROR(me_.Run("SELECT * FROM gifts"), 10303, "Cannot open table");
  make();
  EXPECT_KRV_ERROR(asked.CreateTable(), 30247, "Cannot create table");
  EXPECT_EQ(me_.Ask("SELECT money FROM gifts"), "5 ");
  asked.CreateTable();
  EXPECT_EQ(me_.Ask("SELECT money FROM gifts"), "") << "which the program has seen by then";
  me_.Run("INSERT INTO gifts VALUES (5)");

  EXPECT_TRUE(gifts.Exists());
  gifts.CreateTable();
  EXPECT_EQ(me_.Ask("SELECT money FROM gifts"), "");

  if (!GetParam()) return;  // nobody else gets his turn while a table is copied
  gifts.DeleteTable();
  bool isFirst = true;
  purse.OnCopyProgress = [&](TComponent&, int, bool&) {
    if (std::exchange(isFirst, false)) InOtherThread(make);
  };
  EXPECT_KRV_ERROR(purse.CopyTable("gifts", "", {}, {}, log), 30448, "Table");
  EXPECT_EQ(me_.Ask("SELECT money FROM gifts"), "5 ");
}

// What a program has read of a table is old when it asks for another structure.
TEST_P(SeparateConnections, ATableIsRestructuredAsItIsThen) {
  struct Case {
    const char* meanwhile;
    std::function<void(TKRVAdvFieldDefs& fields)> change;
    const char* columns;  // and what they hold
  };
  const auto add = [](TKRVAdvFieldDefs& fields) {
    fields.AddFieldDef("new", AdvancedType::Integer);
  };
  const auto move = [](TKRVAdvFieldDefs& fields) {
    fields.FindByName("street")->Name = "road";
    fields.Delete("city");
  };
  const Case cases[] = {
      {"", add, "id=1 street=a city=b new= "},
      {"ALTER TABLE people ADD (mail VARCHAR(9) DEFAULT 'm')", add,
       "id=1 street=a city=b mail=m new= "},
      {"ALTER TABLE people ADD (mail VARCHAR(9) DEFAULT 'm')", move, "id=1 road=a mail=m "},
      {"ALTER TABLE people ADD (new INTEGER); UPDATE people SET new = 7", add,
       "id=1 street=a city=b new=7 "},
      {"ALTER TABLE people MODIFY (city VARCHAR(40)); UPDATE people SET city = 'a long name of "
       "one'",
       add, "id=1 street=a city=a long name of one new= "},
      {"ALTER TABLE people DROP COLUMN city", add, "id=1 street=a new= "},
      {"ALTER TABLE people RENAME COLUMN street TO x; ALTER TABLE people RENAME COLUMN city TO "
       "street; "
       "ALTER TABLE people RENAME COLUMN x TO city",
       move, "id=1 road=a "},
      {"SELECT * INTO copy FROM people; DROP TABLE people; RENAME TABLE copy TO people", move,
       "id=1 road=a "},
      // Whose column "street" is this?
      {"ALTER TABLE people DROP COLUMN street; ALTER TABLE people RENAME COLUMN city TO street",
       move, "id=1 street=b "},
  };
  for (const auto& [meanwhile, change, columns] : cases) {
    SCOPED_TRACE(meanwhile);
    me_.Run(
        "DROP TABLE people; CREATE TABLE people (id INTEGER PRIMARY KEY, street VARCHAR(9), city "
        "VARCHAR(9)); INSERT INTO people VALUES (1, 'a', 'b')");
    TKRVTable people;
    people.SetDatabaseName("me");
    people.SetTableName("people");
    people.UpdateDefs();
    if (*meanwhile) other_.Run(meanwhile);
    change(people.RestructureFieldDefs);
    std::string log;
    try {
      EXPECT_TRUE(people.RestructureTable(log)) << log;
    } catch (const EKRVException& error) {
      EXPECT_EQ(error.NativeError, 30625) << error.what();
    }
    people.Open();
    std::string found;
    for (const auto& field : people.Fields())
      found += field->FieldName + "=" + field->AsString() + " ";
    EXPECT_EQ(found, columns);
  }
}

TEST_P(SeparateConnections, ATableIsRestructuredByDefinitionsFromElsewhere) {
  User next("next", file_ + ".next");
  next.Database.CreateDatabase();
  next.Database.Open();
  next.Run(
      "CREATE TABLE people (mail VARCHAR(9), id INTEGER PRIMARY KEY, street VARCHAR(9), city "
      "VARCHAR(9))");
  TKRVTable fresh, people;
  fresh.SetDatabaseName("next");
  people.SetDatabaseName("me");
  std::string log;
  const auto begin = [&](TKRVTable& table) {
    me_.Run(
        "DROP TABLE people; CREATE TABLE people (id INTEGER PRIMARY KEY, street VARCHAR(9), city "
        "VARCHAR(9), old INTEGER); INSERT INTO people VALUES (1, 'a', 'b', 5)");
    table.SetTableName("people");
  };
  const auto check = [&](const char* columns) {
    EXPECT_TRUE(people.RestructureTable(log)) << log;
    people.Open();
    std::string found;
    for (const auto& field : people.Fields())
      found += field->FieldName + "=" + field->AsString() + " ";
    EXPECT_EQ(found, columns);
    EXPECT_EQ(people.IndexDefs.size(), 1u) << "the primary key";
    people.Close();
  };

  begin(people);
  fresh.SetTableName("people");
  fresh.UpdateDefs();
  people.RestructureFieldDefs = fresh.RestructureFieldDefs;
  people.RestructureIndexDefs = fresh.RestructureIndexDefs;
  check("mail= id=1 street=a city=b old=5 ");

  // By a component that hasn't read the table, but another one.
  begin(people);
  people.SetTableName("purse");
  people.UpdateDefs();
  people.SetTableName("people");
  people.RestructureFieldDefs.AddFieldDef("new", AdvancedType::Integer);
  check("id=1 street=a city=b old=5 new= ");
  next.Database.Close();
  next.Database.DeleteDatabase();
}

TEST_P(SeparateConnections, ATableIsMadeWhileAnotherOneIsAltered) {
  if (!GetParam()) GTEST_SKIP() << "two threads don't change one file";
  struct Dialogs : TKRVDialogs {
    explicit Dialogs(std::function<void()> work) : work(std::move(work)) {}
    bool ShowProgress(int) override {
      if (!hasBegun.exchange(true)) InOtherThread(work);
      return true;
    }
    const std::function<void()> work;
    std::atomic<bool> hasBegun = false;
  };
  std::chrono::microseconds slept{0};
  SleepBetweenTries = [&](std::chrono::microseconds pause) { slept += pause; };
  bool isMade = false;
  SetDialogs(std::make_unique<Dialogs>([&] {
    other_.Run("SELECT * INTO wallet FROM safe");
    isMade = true;
  }));
  me_.Run("ALTER TABLE purse ADD (note INTEGER)");
  EXPECT_TRUE(isMade);
  EXPECT_LT(slept, std::chrono::seconds(1));
}

TEST_P(SeparateConnections, ATableIsAlteredBesideOthersWhoNeverPause) {
  std::atomic<bool> isDone = false;
  std::atomic<int> added = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 5; ++i)
    threads.emplace_back([&, i] {
      User user("user" + std::to_string(i), file_);
      user.Database.Open();
      while (!isDone) try {
          if (i % 2 == 0) user.Database.StartTransaction();
          user.Run("UPDATE purse SET money = money + 1");
          if (i % 2 == 0) user.Database.Commit();
          ++added;
        } catch (const EKRVException& error) {
          EXPECT_EQ(error.NativeError, 20273) << error.what();
          if (user.Database.InTransaction()) user.Database.Rollback();
        }
    });
  for (int i = 0; i < 10; ++i)
    for (const char* sql :
         {"ALTER TABLE purse ADD (note INTEGER)", "ALTER TABLE purse DROP (note)"})
      EXPECT_NO_THROW(me_.Run(sql)) << sql;
  isDone = true;
  threads.clear();
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), std::to_string(10 + added) + " ");
}

// Other processes read the definitions when they open a table. Where they can't be there, nobody waits.
TEST_P(SeparateConnections, AnIndexIsMadeWhenOthersHaveClosedItsTable) {
  me_.Run("INSERT INTO purse VALUES (10)");
  TKRVTable purse;
  purse.SetDatabaseName("other");
  purse.SetTableName("purse");
  const auto open = [&] { InOtherThread([&] { purse.Open(); }); };
  for (const char* sql : {"CREATE INDEX i ON purse (money)", "DROP INDEX purse.i"}) {
    open();
    hasWaited_ = false;
    WhenSomebodyWaits([&] { purse.Close(); });
    me_.Run(sql);
    EXPECT_EQ(hasWaited_, GetParam()) << sql;
    purse.Close();
  }

  open();
  std::chrono::microseconds slept{0};
  SleepBetweenTries = [&](std::chrono::microseconds pause) { slept += pause; };
  const auto createUnique = [&] { me_.Run("CREATE UNIQUE INDEX i ON purse (money)"); };
  // Before the records are read, of which two are alike.
  EXPECT_KRV_ERROR(createUnique(), GetParam() ? 20228 : 30320, "");
  EXPECT_EQ(slept >= std::chrono::seconds(5), GetParam());
  purse.Close();
  EXPECT_KRV_ERROR(createUnique(), 30320, "Constraint unique");
  // A failure leaves no lock.
  open();
  EXPECT_EQ(other_.Ask("SELECT money FROM purse"), "10 10 ");
  purse.Close();
}

TEST_P(SeparateConnections, AnIndexIsMadeAfterALongChange) {
  TKRVLocalCursor purse(*other_.Database.Handle(), "purse");
  InOtherThread([&] {
    purse.Open();
    EXPECT_TRUE(purse.LockTable(TKRVTableLockType::Write));
  });
  std::chrono::microseconds slept{0};
  SleepBetweenTries = [&](std::chrono::microseconds pause) {
    slept += pause;
    if (slept > std::chrono::seconds(20) && purse.IsOpen()) {
      purse.UnlockTable(TKRVTableLockType::Write);
      purse.Close();
    }
  };
  EXPECT_NO_THROW(me_.Run("CREATE INDEX i ON purse (money)"));
}

TEST_P(SeparateConnections, SeveralMakeIndexesOfABusyTableAtOnce) {
  constexpr int kMakers = 3, kReaders = 2;
  std::atomic<int> makers = kMakers;
  std::vector<std::jthread> threads;
  for (int i = 0; i < kMakers + kReaders; ++i)
    threads.emplace_back([&, i] {
      const std::string number = std::to_string(i);
      User user("user" + number, file_);
      user.Database.Open();
      while (i >= kMakers && makers > 0) EXPECT_EQ(user.Ask("SELECT money FROM purse"), "10 ");
      for (int rounds = 0; i < kMakers && rounds < 20; ++rounds) {
        EXPECT_NO_THROW(user.Run("CREATE INDEX i" + number + " ON purse (money)"));
        EXPECT_NO_THROW(user.Run("DROP INDEX purse.i" + number));
      }
      if (i < kMakers) --makers;
    });
}

TEST_P(SeparateConnections, NobodyWaitsLongForATableThatHisThreadHasOpen) {
  if (!GetParam()) GTEST_SKIP() << "nobody waits";
  TKRVTable purse;
  purse.SetDatabaseName("other");
  purse.SetTableName("purse");
  purse.Open();
  const auto start = std::chrono::steady_clock::now();
  EXPECT_KRV_ERROR(me_.Run("CREATE INDEX i ON purse (money)"), 20228, "");
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
}

TEST_P(SeparateConnections, OfTwoWhoWantATableForThemselvesOneGivesUpAtOnce) {
  if (!GetParam()) GTEST_SKIP() << "nobody waits";
  std::atomic<int> opened = 0, refused = 0;
  const auto start = std::chrono::steady_clock::now();
  const auto work = [&](const std::string& database) {
    TKRVTable purse;
    purse.SetDatabaseName(database);
    purse.SetTableName("purse");
    purse.Open();
    ++opened;
    while (opened < 2) std::this_thread::yield();
    try {
      purse.AddIndex({.Name = "of_" + database, .Fields = "money"});
    } catch (const EKRVException& error) {
      EXPECT_EQ(error.NativeError, 20228) << error.what();
      ++refused;
    }
  };
  std::jthread other(work, "other");
  std::jthread(work, "me").join();
  other.join();
  EXPECT_EQ(refused, 1);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
}

TEST_P(SeparateConnections, ATransactionThatNeverEndsIsNamed) {
  if (GetParam()) GTEST_SKIP() << "others change other tables";
  InOtherThread([&] {
    other_.Database.StartTransaction();
    other_.Run("UPDATE purse SET money = 0");
  });
  SleepBetweenTries = [](auto) {};
  for (const char* sql : {"INSERT INTO safe VALUES (1)", "UPDATE safe SET money = 1"}) {
    std::string message;
    try {
      me_.Run(sql);
    } catch (const std::exception& error) {
      message = error.what();
    }
    EXPECT_NE(message.find("in a transaction for too long"), std::string::npos) << message;
  }
  SleepBetweenTries = sleep_;
  InOtherThread([&] { other_.Database.Rollback(); });
}

TEST_P(SeparateConnections, ARollbackWaitsForWhoeverReadsWhatItTakesBack) {
  InOtherThread([&] {
    other_.Database.StartTransaction();
    other_.Run("UPDATE purse SET money = 0");
  });
  TKRVLocalCursor purse(*me_.Database.Handle(), "purse");
  purse.Open();
  const OwnedRecord record = purse.AllocRecordBuffer();
  purse.RecordBuffer = record.get();
  ASSERT_TRUE(purse.LockTable(TKRVTableLockType::Read, kOneTry));
  const auto money = [&] {
    purse.SetToBegin();
    purse.GetRecord(TKRVGetMode::Next);
    TKRVVariant value;
    purse.GetFieldValue(value, 0);
    return value.GetAsInteger();
  };
  const int32_t seen = money();
  NoteWaiting();
  std::atomic<bool> isDone = false;
  std::jthread rollback([&] {
    other_.Database.Rollback();
    isDone = true;
  });
  while (!hasWaited_ && !isDone) std::this_thread::yield();
  EXPECT_EQ(money(), seen);
  purse.UnlockTable(TKRVTableLockType::Read);
  rollback.join();
  EXPECT_EQ(money(), 10);
}

TEST_P(SeparateConnections, AnEditEndsBesideAStatementThatNeedsItsRecord) {
  TKRVTable purse;
  InOtherThread([&] {
    purse.SetDatabaseName("other");
    purse.SetTableName("purse");
    purse.Open();
    purse.Edit();
    purse.FieldByName("money").SetAsInteger(20);
  });
  WhenSomebodyWaits([&] { purse.Post(); });
  me_.Run("UPDATE purse SET money = money + 1");
  EXPECT_TRUE(hasWaited_);
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "21 ");
}

// Others open and close databases, change tables and wait for one another.
TEST_P(SeparateConnections, AFiltersHandlerDoesWhatItLikes) {
  TKRVTable purse;
  purse.SetDatabaseName("me");
  purse.SetTableName("purse");
  purse.Open();
  std::string seen;
  purse.SetOnFilterRecord([&](TDataSet&, bool& accept) {
    InOtherThread([&] {
      User third("third", file_);
      third.Database.Open();
      third.Run("UPDATE safe SET money = money + 1");
    });
    seen = other_.Ask("SELECT money FROM safe");
    EXPECT_THROW(other_.Run("UPDATE purse SET money = 0"), std::exception);
    accept = true;
  });
  purse.SetFiltered(true);
  EXPECT_EQ(purse.FieldByName("money").AsInteger(), 10);
  EXPECT_NE(seen, "0 ");
}

// What they stored would be lost with the old file.
TEST_P(SeparateConnections, NobodyElseOpensAFileThatIsRepaired) {
  me_.Database.Close();
  other_.Database.Close();
  int refused = 0;
  me_.Database.OnRepairProgress = [&](TComponent&, int, bool&) {
    InOtherThread([&] {
      try {
        other_.Database.Open();
      } catch (const std::exception& error) {
        EXPECT_NE(std::string_view(error.what()).find("repair"), std::string_view::npos)
            << error.what();
        ++refused;
      }
    });
  };
  std::string errors;
  ASSERT_TRUE(me_.Database.RepairDatabase(errors)) << errors;
  EXPECT_GT(refused, 0);
  other_.Database.Open();
  EXPECT_EQ(other_.Ask("SELECT money FROM purse"), "10 ");
}

TEST_P(SeparateConnections, AFileThatIsRepairedAsItOpensStopsNobody) {
  const std::string damaged = file_ + ".damaged";
  {
    TKRVLocalSession session;
    session.DatabaseFileName = damaged;
    session.StartsIncomplete = true;
    session.CreateDatabase();
  }
  User third("third", damaged);
  third.Database.OnNeedRepair = [](TKRVDatabase&, bool& repair) { repair = true; };
  std::string seen;
  third.Database.OnRepairProgress = [&](TComponent&, int, bool&) {
    InOtherThread([&] { seen = other_.Ask("SELECT money FROM purse"); });
  };
  third.Run("CREATE TABLE t (v INTEGER)");
  EXPECT_EQ(seen, "10 ");
  third.Database.Close();
  std::filesystem::remove(damaged);
}

TEST_P(SeparateConnections, AFileThatTwoThreadsOpenIsRepairedOnce) {
  const std::string damaged = file_ + ".damaged";
  {
    TKRVLocalSession session;
    session.DatabaseFileName = damaged;
    session.StartsIncomplete = true;
    session.CreateDatabase();
  }
  std::atomic<int> questions = 0;
  User third("third", damaged), fourth("fourth", damaged);
  for (User* user : {&third, &fourth})
    user->Database.OnNeedRepair = [&](TKRVDatabase&, bool& repair) {
      ++questions;
      std::this_thread::sleep_for(std::chrono::milliseconds(30));
      repair = true;
    };
  std::jthread first([&] { third.Run("CREATE TABLE t (v INTEGER)"); });
  fourth.Run("CREATE TABLE u (v INTEGER)");
  first.join();
  EXPECT_EQ(questions, 1);
  EXPECT_EQ(third.Ask("SELECT COUNT(*) FROM u"), "0 ");
  third.Database.Close();
  fourth.Database.Close();
  std::filesystem::remove(damaged);
}

// Among themselves they are like those of a single user.
TEST_P(SeparateConnections, ThoseOfAnExclusiveProgramTakeTurns) {
  me_.Database.Close();
  other_.Database.Close();
  me_.Database.Exclusive = other_.Database.Exclusive = true;
  other_.Database.Open();
  for (User* user : {&me_, &other_})
    InOtherThread([&] {
      user->Run("START TRANSACTION; UPDATE purse SET money = money + 1; COMMIT");
      TKRVTable purse;
      purse.SetDatabaseName(user->Database.DatabaseName());
      purse.SetTableName("purse");
      user->Database.StartTransaction();
      purse.Open();
      purse.Edit();
      purse.FieldByName("money").SetAsInteger(purse.FieldByName("money").AsInteger() + 1);
      purse.Post();
      purse.Close();
      user->Database.Commit();
    });
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "14 ");
}

// As a logger that has a connection of its own.
TEST_P(SeparateConnections, AThreadIsToldThatItWaitsForItself) {
  me_.Database.StartTransaction();
  me_.Run("UPDATE purse SET money = 1");
  std::string message;
  try {
    other_.Run("UPDATE purse SET money = 2");
  } catch (const std::exception& error) {
    message = error.what();
  }
  EXPECT_NE(message.find("Another connection of this program is in a transaction"),
            std::string::npos)
      << message;
  me_.Database.Commit();
  EXPECT_EQ(other_.Ask("SELECT money FROM purse"), "1 ");
}

TEST_P(SeparateConnections, ATransactionThatAnotherThreadEndsIsWaitedFor) {
  me_.Database.StartTransaction();
  me_.Run("UPDATE purse SET money = 1");
  std::jthread heir;
  SleepBetweenTries = [&](std::chrono::microseconds pause) {
    if (!hasWaited_.exchange(true))
      heir = std::jthread([&] {
        me_.Run("UPDATE purse SET money = money + 1");
        std::this_thread::sleep_for(std::chrono::milliseconds(2500));  // longer than for oneself
        me_.Database.Commit();
      });
    sleep_(pause);
  };
  other_.Run("UPDATE purse SET money = money + 1");
  heir.join();
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "3 ");
}

TEST_P(SeparateConnections, WhoHasReadThroughAConnectionDoesNotHaveItsTransaction) {
  std::atomic<bool> hasChanged = false, hasRead = false;
  std::jthread owner([&] {
    me_.Database.StartTransaction();
    me_.Run("UPDATE purse SET money = 1");
    hasChanged = true;
    while (!hasRead) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::milliseconds(2500));  // longer than for oneself
    me_.Database.Commit();
  });
  while (!hasChanged) std::this_thread::yield();
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "1 ");
  hasRead = true;
  other_.Run("UPDATE purse SET money = money + 1");
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "2 ");
}

// The commit waits for the reader, and its handler for the commit.
TEST_P(SeparateConnections, AHandlerThatWritesBesideACommitGivesUpAtOnce) {
  if (GetParam()) GTEST_SKIP() << "others change other tables";
  std::atomic<bool> hasChanged = false, isInHandler = false;
  std::jthread owner([&] {
    other_.Database.StartTransaction();
    other_.Run("UPDATE purse SET money = 1");
    hasChanged = true;
    while (!isInHandler) std::this_thread::yield();
    other_.Database.Commit();
  });
  while (!hasChanged) std::this_thread::yield();
  NoteWaiting();
  TKRVTable purse;
  purse.SetDatabaseName("me");
  purse.SetTableName("purse");
  purse.Open();
  std::string message;
  purse.SetOnFilterRecord([&](TDataSet&, bool& accept) {
    accept = true;
    if (isInHandler.exchange(true)) return;
    while (!hasWaited_) std::this_thread::yield();
    try {
      me_.Run("UPDATE safe SET money = 1");
    } catch (const std::exception& error) {
      message = error.what();
    }
  });
  const auto start = std::chrono::steady_clock::now();
  purse.SetFiltered(true);
  owner.join();
  EXPECT_NE(message.find("wait for each other"), std::string::npos) << message;
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
}

TEST_P(SeparateConnections, AnEditWaitsNoLongerForATransactionThanForARecord) {
  if (!GetParam()) GTEST_SKIP() << "only Post waits";
  InOtherThread([&] {
    other_.Database.StartTransaction();
    other_.Run("UPDATE purse SET money = 0");
  });
  TKRVTable purse;
  purse.SetDatabaseName("me");
  purse.SetTableName("purse");
  purse.Open();
  const auto start = std::chrono::steady_clock::now();
  EXPECT_THROW(purse.Edit(), EDatabaseError);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
  other_.Database.Rollback();
  purse.Edit();
}

TEST_P(SeparateConnections, ATransactionThatEndsWithItsConnectionTakesNothingAlong) {
  InOtherThread([&] {
    other_.Database.StartTransaction();
    other_.Run("UPDATE purse SET money = 0");
  });
  TKRVLocalCursor purse(*me_.Database.Handle(), "purse");
  purse.Open();
  ASSERT_TRUE(purse.LockTable(TKRVTableLockType::Read, kOneTry));
  NoteWaiting();
  std::atomic<bool> isClosed = false, isStored = false;
  std::jthread closing([&] {
    other_.Database.Close();
    isClosed = true;
  });
  while (!hasWaited_ && !isClosed) std::this_thread::yield();
  hasWaited_ = false;
  std::jthread storing([&] {
    User third("third", file_);
    third.Run("INSERT INTO safe VALUES (5)");
    isStored = true;
  });
  while (!hasWaited_ && !isStored) std::this_thread::yield();
  purse.UnlockTable(TKRVTableLockType::Read);
  closing.join();
  storing.join();
  purse.Close();
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "10 ");
  EXPECT_EQ(me_.Ask("SELECT money FROM safe"), "0 5 ");
}

// In each file a writer waits for a reader, who waits in the other one. New readers let writers go first, but
// these two aren't new.
TEST_P(SeparateConnections, ReadersOfTwoFilesArentHeldUpByWriters) {
  if (!GetParam()) GTEST_SKIP() << "two threads don't change one file";
  const std::string secondFile = file_ + ".second";
  {
    User mine("mine", secondFile), others("others", secondFile);
    mine.Database.CreateDatabase();
    mine.Run("CREATE TABLE bank (money INTEGER); INSERT INTO bank VALUES (10)");
    others.Database.Open();
    TKRVLocalCursor purse(*me_.Database.Handle(), "purse"), bank(*mine.Database.Handle(), "bank");
    TKRVLocalCursor samePurse(*other_.Database.Handle(), "purse"),
        sameBank(*others.Database.Handle(), "bank");
    const auto read = [](TKRVLocalCursor& cursor) {
      cursor.Open();
      EXPECT_TRUE(cursor.LockTable(TKRVTableLockType::Read));
    };
    const auto end = [](TKRVLocalCursor& cursor) {
      cursor.UnlockTable(TKRVTableLockType::Read);
      cursor.Close();
    };
    std::atomic<bool> hasRead = false;
    std::atomic<int> waiting = 0;
    SleepBetweenTries = [&](std::chrono::microseconds pause) {
      thread_local bool isCounted = false;
      if (!std::exchange(isCounted, true)) ++waiting;
      sleep_(pause);
    };
    read(purse);
    std::jthread other([&] {
      read(sameBank);
      hasRead = true;
      while (waiting < 2) std::this_thread::yield();
      read(samePurse);
      end(samePurse);
      end(sameBank);
    });
    while (!hasRead) std::this_thread::yield();
    const auto write = [](const std::string& name, const std::string& file, const char* sql) {
      User writer(name, file);
      writer.Run(sql);
    };
    std::jthread first(write, "first", file_, "UPDATE purse SET money = 1");
    std::jthread second(write, "second", secondFile, "UPDATE bank SET money = 1");
    while (waiting < 2) std::this_thread::yield();
    const auto start = std::chrono::steady_clock::now();
    read(bank);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    end(bank);
    end(purse);
    for (std::jthread* thread : {&other, &first, &second}) thread->join();
    EXPECT_EQ(me_.Ask("SELECT money FROM purse") + mine.Ask("SELECT money FROM bank"), "1 1 ");
  }
  std::filesystem::remove(secondFile);
}

// Its owner would wait for the connection, and whoever has that for the end of the transaction.
TEST_P(SeparateConnections, ATransactionThatNeedsABusyConnectionIsNotWaitedFor) {
  std::string message;
  std::atomic<bool> hasChanged = false;
  std::jthread owner([&] {
    me_.Database.StartTransaction();
    me_.Run("UPDATE purse SET money = 1");
    hasChanged = true;
    while (!hasWaited_) std::this_thread::yield();
    EXPECT_EQ(other_.Ask("SELECT COUNT(*) FROM safe"), "1 ");
    me_.Database.Commit();
  });
  while (!hasChanged) std::this_thread::yield();
  NoteWaiting();
  const auto start = std::chrono::steady_clock::now();
  try {
    other_.Run("UPDATE purse SET money = 2");
  } catch (const std::exception& error) {
    message = error.what();
  }
  EXPECT_NE(message.find("wait for each other"), std::string::npos) << message;
  owner.join();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "1 ");
}

TEST_P(SeparateConnections, AQueryIsStillTrueWhenItsRowsAreInserted) {
  constexpr int kTimes = 40;
  me_.Run("CREATE TABLE bills (number INTEGER PRIMARY KEY); INSERT INTO bills VALUES (0)");
  const auto work = [](User& user) {
    for (int i = 0; i < kTimes; ++i) {
      user.Run(i % 2 ? "INSERT INTO bills SELECT MAX(number) + 1 FROM bills"
                     : "INSERT INTO bills VALUES ((SELECT MAX(number) + 1 FROM bills))");
      const std::string money = std::to_string(i);
      user.Run("INSERT INTO safe SELECT " + money +
               " FROM purse WHERE NOT EXISTS (SELECT * FROM safe WHERE money = " + money + ")");
    }
  };
  std::jthread thread([&] { InOtherThread([&] { work(other_); }); });
  work(me_);
  thread.join();
  EXPECT_EQ(me_.Ask("SELECT MAX(number) FROM bills"), std::to_string(2 * kTimes) + " ");
  EXPECT_EQ(me_.Ask("SELECT COUNT(*) FROM safe"), std::to_string(kTimes) + " ");
}

TEST_P(SeparateConnections, ARecordThatWasFoundIsTheOneThatIsShown) {
  me_.Run("CREATE TABLE t (id INTEGER); INSERT INTO t VALUES (1); INSERT INTO t VALUES (3)");
  std::atomic<bool> isDone = false;
  std::jthread thread([&] {
    InOtherThread([&] {
      while (!isDone) other_.Run("INSERT INTO t VALUES (2); DELETE FROM t WHERE id = 2");
    });
  });
  TKRVTable table;
  table.SetDatabaseName("me");
  table.SetTableName("t");
  table.Open();
  table.SetFilter("id = 2");
  int found = 0;
  for (int i = 0; i < 2000 || (found < 20 && i < 100000); ++i) {
    if (!(i % 2 ? table.FindFirst() : table.Locate("id", {2}))) continue;
    ++found;
    ASSERT_EQ(table.FieldByName("id").AsInteger(), 2);
  }
  isDone = true;
  thread.join();
  EXPECT_GT(found, 0);
}

TEST_P(SeparateConnections, ATableThatTwoDropIsGone) {
  for (int i = 0; i < 30; ++i) {
    me_.Run("CREATE TABLE t (id INTEGER)");
    std::jthread thread(
        [&] { InOtherThread([&] { other_.Run("TRUNCATE TABLE t; DROP TABLE t"); }); });
    me_.Run("TRUNCATE TABLE t; DROP TABLE IF EXISTS t");
    thread.join();
    ASSERT_FALSE(me_.Database.TableExists("t"));
  }
}

TEST_P(SeparateConnections, ATableThatAnotherOneHasRenamedIsMissing) {
  const auto rename = [](User& user) {
    try {
      user.Run("RENAME TABLE t TO u");
    } catch (const std::exception& error) {
      EXPECT_NE(std::string(error.what()).find("not"), std::string::npos) << error.what();
    }
  };
  for (int i = 0; i < 50; ++i) {
    me_.Run("CREATE TABLE t (id INTEGER)");
    std::jthread thread([&] { rename(other_); });
    rename(me_);
    thread.join();
    me_.Run("DROP TABLE u");
  }
}

TEST_P(SeparateConnections, ATableThatIsMadeOfItselfLosesNoRow) {
  std::atomic<bool> isDone = false;
  int stored = 0;
  std::jthread thread([&] {
    InOtherThread([&] {
      for (; !isDone || stored < 10; ++stored) other_.Run("INSERT INTO safe VALUES (1)");
    });
  });
  for (int i = 0; i < 20; ++i) {
    TKRVQuery query;
    query.SetDatabaseName("me");
    query.SetSQL("SELECT * INTO safe FROM safe");
    query.ExecSQL();
  }
  isDone = true;
  thread.join();
  EXPECT_EQ(me_.Ask("SELECT SUM(money) FROM safe"), std::to_string(stored) + " ");
}

}  // namespace
}  // namespace krv
