// Whole tables and files that are made, altered, copied and repaired while other threads use them.

#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <filesystem>
#include <memory>
#include <thread>
#include <vector>

#include "cursor.h"
#include "database.h"
#include "dialogs.h"
#include "expect_error.h"
#include "query.h"
#include "retry.h"
#include "table.h"
#include "test_connections.h"

namespace krv {
namespace {

// The other connection has changed purse from 10 to 3 without committing when the backup begins,
// and it changes safe and commits while the backup runs. The copy must show 10 and 0, the amounts
// before the transaction, and the source 3 and 7 afterwards. A copy with 10 and 7 would hold half
// a transaction.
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
  // Progress may be shown many times, but the transaction can be committed once, so std::exchange
  // lets the first call alone finish it.
  bool isFirst = true;
  const auto progress = [&](int) {
    if (std::exchange(isFirst, false)) InOtherThread(goOn);
    return true;
  };
  User source("source", file_), copy("copy", file_ + ".copy");
  std::string errors;
  ASSERT_TRUE(source.Database.CopyDatabase(file_ + ".copy", {}, progress, false, errors)) << errors;
  EXPECT_FALSE(hasWaited_);
  // UNION ALL keeps two equal amounts as two rows, where UNION would show one.
  const std::string sums = "SELECT money FROM purse UNION ALL SELECT money FROM safe";
  copy.Database.Open();
  EXPECT_EQ(copy.Ask(sums), "10 0 ");
  EXPECT_EQ(me_.Ask(sums), "3 7 ");
  copy.Database.Close();
  copy.Database.DeleteDatabase();
}

// A file that is opened by another name counts as opened by another process.
TEST_P(SeparateConnections, ABackupGoesOnBesideOtherProcesses) {
  const std::string otherName = file_ + ".link";
  std::filesystem::create_hard_link(file_, otherName);
  User first("first", otherName), second("second", otherName), source("source", file_);
  first.Database.MultiUser = second.Database.MultiUser = true;
  me_.Database.Close();
  other_.Database.Close();
  // In the first round the file is closed as the backup starts, and the queries in the progress
  // handler open it on the way. In the second round a connection under the other name has it open
  // beforehand.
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

// A backup reads pages whichever table they belong to; other connections must not.
TEST_P(SeparateConnections, ABackupShowsNobodyAnotherTablesRows) {
  // Both tables have the same columns, so a row of heir that is read by way of gone would look
  // like a sound record. The values tell them apart: v is 1 in gone and 2 in heir.
  me_.Run(
      "CREATE TABLE gone (v INTEGER, t CHAR(2000)); INSERT INTO gone VALUES (1, 'a');"
      "CREATE TABLE heir (v INTEGER, t CHAR(2000))");
  TKRVTable list;
  list.SetDatabaseName("me");
  list.SetTableName("gone");
  list.Open();
  const TBookmark place = list.GetBookmark();
  // Deleting the row frees its space, and forty wide rows of the other table are there to take it
  // before the bookmark is used.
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
  // Without this, a backup that showed no progress would pass with nothing checked.
  EXPECT_GT(asked, 0);
  std::filesystem::remove(file_ + ".copy");
}

// Runs `work` in another thread when long work shows its progress for the first time, and goes on.
struct Intrusion : TKRVDialogs {
  explicit Intrusion(std::function<void()> work) : work(std::move(work)) {}
  // A thread that has been started is joinable, which tells the first call from later ones. Those
  // just let the work go on.
  bool ShowProgress(int) override {
    if (!thread.joinable()) {
      thread = std::jthread(work);
      // The pause gives the thread time to reach the table while the work is under way. Waiting
      // here for the thread to end could block for good, as it may need a lock that this work
      // holds.
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return true;
  }
  const std::function<void()> work;
  // std::jthread joins when it is destroyed, so replacing these dialogs by others waits for the
  // thread to end.
  std::jthread thread;
};

// An insert arrives while ALTER TABLE is under way. Whether it is stored before or after the
// change, its row must be in the altered table.
TEST_P(SeparateConnections, ATableThatIsAlteredLosesNoChange) {
  for (const std::string place : {"", "MEMORY "}) {
    me_.Run("CREATE TABLE " + place + "list (v INTEGER); INSERT INTO " + place +
            "list VALUES (1); INSERT INTO " + place + "list VALUES (2)");
    std::atomic<int> inserted = 0;
    SetDialogs(std::make_unique<Intrusion>([&] {
      // The column is named because the table may have one column or two by the time the row is
      // stored.
      other_.Run("INSERT INTO " + place + "list (v) VALUES (3)");
      ++inserted;
    }));
    me_.Run("ALTER TABLE " + place + "list ADD (w INTEGER)");
    SetDialogs(std::make_unique<TKRVDialogs>());  // when the thread has ended
    // Zero would mean that the alteration showed no progress and that no insert came between.
    EXPECT_EQ(inserted, 1);
    EXPECT_EQ(me_.Ask("SELECT v FROM " + place + "list"), "1 2 3 ") << place;
    me_.Run("DROP TABLE " + place + "list");
  }
}

// Each thread makes sure that there is a table, and stores a row in it.
TEST_P(SeparateConnections, ATableThatSeveralMakeAtOnceKeepsTheRowsOfAll) {
  constexpr int kUsers = 4, kTables = 30;
  std::vector<std::unique_ptr<User>> users;
  for (int i = 0; i < kUsers; ++i)
    users.push_back(std::make_unique<User>("user" + std::to_string(i), file_));
  for (const auto& user : users) user->Database.Open();
  // The barrier lets the four threads go on together before each table, so that they reach CREATE
  // TABLE at about the same time.
  std::barrier start(kUsers);
  {
    // The threads end with this block, before the rows are counted. They use users and start by
    // reference, and both outlive the block.
    std::vector<std::jthread> threads;
    // The captured reference leads to the pointer inside users, not to a variable of the loop, so
    // it stays good after the round that started the thread.
    for (const auto& user : users)
      threads.emplace_back([&] {
        for (int i = 0; i < kTables; ++i) {
          const std::string table = "t" + std::to_string(i);
          start.arrive_and_wait();
          // One user makes the table and the other three must find it there. If a late CREATE
          // replaced it, rows already stored would be lost and the count would be below 4.
          user->Run("CREATE TABLE IF NOT EXISTS " + table + " (n INTEGER); INSERT INTO " + table +
                    " VALUES (1)");
        }
      });
  }
  for (int i = 0; i < kTables; ++i)
    EXPECT_EQ(me_.Ask("SELECT COUNT(*) FROM t" + std::to_string(i)), std::to_string(kUsers) + " ");
}

// CreateTable replaces a table that the program has seen, but refuses one that has appeared since
// the program found the name free. The test finds it free in several ways: by Exists, by deleting
// the table, by a failed SELECT and by starting a copy.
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

  // After its own deletion the program takes the name for free, so the table that comes next is
  // again one it has not seen.
  gifts.DeleteTable();
  make();
  EXPECT_KRV_ERROR(gifts.CreateTable(), 30247, "Cannot create table");
  EXPECT_EQ(me_.Ask("SELECT money FROM gifts"), "5 ");

  // The same holds after a statement that found no table.
  other_.Run("DROP TABLE gifts");
  // This new component has looked for nothing itself. What it must respect is that a statement on
  // the same database found no table.
  TKRVTable asked;
  set(asked, "gifts");
  EXPECT_KRV_ERROR(me_.Run("SELECT * FROM gifts"), 10303, "Cannot open table");
  make();
  EXPECT_KRV_ERROR(asked.CreateTable(), 30247, "Cannot create table");
  EXPECT_EQ(me_.Ask("SELECT money FROM gifts"), "5 ");
  // The query just before has shown the table to this database, so the call that was refused now
  // replaces it and the row is gone.
  asked.CreateTable();
  EXPECT_EQ(me_.Ask("SELECT money FROM gifts"), "") << "which the program has seen by then";
  me_.Run("INSERT INTO gifts VALUES (5)");

  EXPECT_TRUE(gifts.Exists());
  gifts.CreateTable();
  EXPECT_EQ(me_.Ask("SELECT money FROM gifts"), "");

  if (!GetParam()) return;  // no other thread has its turn while a table is copied
  // The copy starts with a free name, and the other user takes it at the first progress. The copy
  // must then be refused and leave the other's row 5 in place.
  gifts.DeleteTable();
  bool isFirst = true;
  purse.OnCopyProgress = [&](TComponent&, int, bool&) {
    if (std::exchange(isFirst, false)) InOtherThread(make);
  };
  EXPECT_KRV_ERROR(purse.CopyTable("gifts", "", {}, {}, log), 30448, "Table");
  EXPECT_EQ(me_.Ask("SELECT money FROM gifts"), "5 ");
}

// The definitions that a program has read may be outdated when it restructures the table.
TEST_P(SeparateConnections, ATableIsRestructuredAsItIsThen) {
  // The first member is what the other user does after the definitions were read, empty for
  // nothing. Then comes the change made to those older definitions, and last the columns of the
  // final table in their order, with the values of its one row.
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
  // In the case with x, two names are exchanged: the column read as street is now city and holds
  // a, and the one read as city is now street and holds b. Renaming street to road and deleting
  // city must follow the columns and not the names, which leaves road=a.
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
      // Another column has the name "street" now.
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
    // A clash of the two changes may be reported by error 30625. Whether it is or not, the columns
    // decide: when both users add the column new, new=7 is the other user's column with its value
    // untouched.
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
  // The column old is in none of the definitions used below, so it shows what becomes of a column
  // they don't know.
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
  // These definitions were read from a table in another database. The restructured table takes
  // over their order and their column mail, keeps its row, and has the unknown column old at the
  // end.
  people.RestructureFieldDefs = fresh.RestructureFieldDefs;
  people.RestructureIndexDefs = fresh.RestructureIndexDefs;
  check("mail= id=1 street=a city=b old=5 ");

  // The definitions come from another component; this one has read another table.
  begin(people);
  people.SetTableName("purse");
  // The definitions of purse are read before the name changes to people. The result must have the
  // columns of people and the added one, with no money from purse.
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
      // The flag is set before the work begins, since the work copies a table itself and its
      // progress may come here too.
      if (!hasBegun.exchange(true)) InOtherThread(work);
      return true;
    }
    const std::function<void()> work;
    std::atomic<bool> hasBegun = false;
  };
  std::chrono::microseconds slept{0};
  // The pauses between tries are added up instead of slept, which shows how long somebody would
  // have waited.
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

// Ten rounds of two alterations must get through, although five threads update the table without a
// pause. Threads 0, 2 and 4 use transactions, 1 and 3 single statements.
TEST_P(SeparateConnections, ATableIsAlteredBesideOthersWhoNeverPause) {
  std::atomic<bool> isDone = false;
  std::atomic<int> added = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 5; ++i)
    threads.emplace_back([&, i] {
      User user("user" + std::to_string(i), file_);
      user.Database.Open();
      // The try block is the body of the loop, so a refused update ends one round and not the
      // thread.
      while (!isDone) try {
          if (i % 2 == 0) user.Database.StartTransaction();
          user.Run("UPDATE purse SET money = money + 1");
          if (i % 2 == 0) user.Database.Commit();
          // This is reached once the update is stored for good, so the final amount must be 10
          // plus this number. An update that was lost or stored twice would show there.
          ++added;
        } catch (const EKRVException& error) {
          EXPECT_EQ(error.NativeError, 20273) << error.what();
          // A transaction left open would get in the way of the next StartTransaction. A thread
          // with single statements has none to roll back.
          if (user.Database.InTransaction()) user.Database.Rollback();
        }
    });
  for (int i = 0; i < 10; ++i)
    for (const char* sql :
         {"ALTER TABLE purse ADD (note INTEGER)", "ALTER TABLE purse DROP (note)"})
      EXPECT_NO_THROW(me_.Run(sql)) << sql;
  isDone = true;
  // Clearing the vector joins the threads, so nothing is added any more when the amount is read.
  threads.clear();
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), std::to_string(10 + added) + " ");
}

// Other processes read the definitions when they open a table, so a change waits until they have
// closed it. An exclusive program needn't wait.
TEST_P(SeparateConnections, AnIndexIsMadeWhenOthersHaveClosedItsTable) {
  // This second amount of 10 is what makes the unique index below impossible.
  me_.Run("INSERT INTO purse VALUES (10)");
  TKRVTable purse;
  purse.SetDatabaseName("other");
  purse.SetTableName("purse");
  // The table is opened in another thread, because nobody waits long for a table that his own
  // thread has open.
  const auto open = [&] { InOtherThread([&] { purse.Open(); }); };
  for (const char* sql : {"CREATE INDEX i ON purse (money)", "DROP INDEX purse.i"}) {
    open();
    hasWaited_ = false;
    // The table is closed as soon as somebody waits for it. If the parameter is false nobody
    // waits, and the statement must succeed with the table still open.
    WhenSomebodyWaits([&] { purse.Close(); });
    me_.Run(sql);
    EXPECT_EQ(hasWaited_, GetParam()) << sql;
    purse.Close();
  }

  open();
  std::chrono::microseconds slept{0};
  SleepBetweenTries = [&](std::chrono::microseconds pause) { slept += pause; };
  const auto createUnique = [&] { me_.Run("CREATE UNIQUE INDEX i ON purse (money)"); };
  // A shared table is refused before the records are read, of which two are alike.
  EXPECT_KRV_ERROR(createUnique(), GetParam() ? 20228 : 30320, "");
  // A shared table is given up with 20228 after pauses of at least five seconds in sum. Otherwise
  // the records are read without such a wait, and the two equal amounts give 30320.
  EXPECT_EQ(slept >= std::chrono::seconds(5), GetParam());
  purse.Close();
  EXPECT_KRV_ERROR(createUnique(), 30320, "Constraint unique");
  // A failure leaves no lock.
  open();
  EXPECT_EQ(other_.Ask("SELECT money FROM purse"), "10 10 ");
  purse.Close();
}

// A write lock that lasts for more than 20 seconds of counted pauses must not make CREATE INDEX
// give up.
TEST_P(SeparateConnections, AnIndexIsMadeAfterALongChange) {
  TKRVLocalCursor purse(*other_.Database.Handle(), "purse");
  InOtherThread([&] {
    purse.Open();
    EXPECT_TRUE(purse.LockTable(TKRVTableLockType::Write));
  });
  std::chrono::microseconds slept{0};
  SleepBetweenTries = [&](std::chrono::microseconds pause) {
    slept += pause;
    // Further pauses may follow the release, so IsOpen keeps the cursor from being unlocked and
    // closed twice.
    if (slept > std::chrono::seconds(20) && purse.IsOpen()) {
      purse.UnlockTable(TKRVTableLockType::Write);
      purse.Close();
    }
  };
  EXPECT_NO_THROW(me_.Run("CREATE INDEX i ON purse (money)"));
}

// Threads 0 to 2 make and drop an index of their own twenty times, while threads 3 and 4 read the
// table until the makers have finished.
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
      // The readers stop when this count reaches 0. Without it they would go on, and the
      // destructor of the vector would wait for them forever.
      if (i < kMakers) --makers;
    });
}

// The thread that could close the table is the one that wants the index, so a long wait cannot
// help and the error has to come within four seconds.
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

// Each of the two has the table open and needs the other to close it, so waiting alone would not
// end. One gives up, its table is closed as work returns, and the other can make its index.
TEST_P(SeparateConnections, OfTwoWhoWantATableForThemselvesOneGivesUpAtOnce) {
  if (!GetParam()) GTEST_SKIP() << "nobody waits";
  std::atomic<int> opened = 0, refused = 0;
  const auto start = std::chrono::steady_clock::now();
  const auto work = [&](const std::string& database) {
    TKRVTable purse;
    purse.SetDatabaseName(database);
    purse.SetTableName("purse");
    purse.Open();
    // Both must have the table open before either asks for its index, or the first could be done
    // before the second begins.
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

// Changes that others store in the old file would be lost.
TEST_P(SeparateConnections, NobodyElseOpensAFileThatIsRepaired) {
  me_.Database.Close();
  other_.Database.Close();
  int refused = 0;
  // At each progress the other connection tries to open the file, and the message has to name the
  // repair as the cause.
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
    // The session leaves a file that needs a repair when it is opened. The block ends the session
    // before anybody else opens the file.
    session.StartsIncomplete = true;
    session.CreateDatabase();
  }
  User third("third", damaged);
  third.Database.OnNeedRepair = [](TKRVDatabase&, bool& repair) { repair = true; };
  std::string seen;
  third.Database.OnRepairProgress = [&](TComponent&, int, bool&) {
    InOtherThread([&] { seen = other_.Ask("SELECT money FROM purse"); });
  };
  // This statement opens the file, which brings the question, the repair and its progress. If no
  // progress came, seen would stay empty.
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
      // The pause keeps the question open long enough for the other thread to arrive at the same
      // file. That thread must not ask again.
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

TEST_P(SeparateConnections, ATableThatTwoDropIsGone) {
  for (int i = 0; i < 30; ++i) {
    me_.Run("CREATE TABLE t (id INTEGER)");
    std::jthread thread(
        [&] { InOtherThread([&] { other_.Run("TRUNCATE TABLE t; DROP TABLE t"); }); });
    // The statements of both sides may mix in different orders. IF EXISTS lets this side accept
    // that the other one was faster.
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
    // This needs the table u, so it also checks that one of the two renames has succeeded.
    me_.Run("DROP TABLE u");
  }
}

TEST_P(SeparateConnections, ATableThatIsMadeOfItselfLosesNoRow) {
  std::atomic<bool> isDone = false;
  int stored = 0;
  std::jthread thread([&] {
    InOtherThread([&] {
      // At least ten rows are stored even if the copying is done sooner, so that there is
      // something to lose.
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
  // The table starts with an amount of 0 and each insert adds 1, so the sum equals the number of
  // inserts. A row stored in the old table after it was copied would be missing.
  EXPECT_EQ(me_.Ask("SELECT SUM(money) FROM safe"), std::to_string(stored) + " ");
}

// The source stays locked until the new table has its name. Otherwise another user could change the
// source, and miss the new table or see it replaced after all.
TEST_P(SeparateConnections, ATableIsMadeBeforeItsSourceChanges) {
  me_.Run("CREATE TABLE made (money INTEGER)");
  TKRVLocalCursor made(*other_.Database.Handle(), "made"),
      purse(*other_.Database.Handle(), "purse");
  TKRVTable table;
  table.SetDatabaseName("me");
  table.SetTableName("purse");
  std::string log;
  TKRVTableCopyOptions options;
  options.Overwrite = true;
  for (const auto& copy : {std::function([&] { me_.Run("SELECT * INTO made FROM purse"); }),
                           std::function([&] { table.CopyTable("made", "", {}, options, log); })}) {
    SetDialogs(std::make_unique<Intrusion>([&] { made.Open(); }));  // the copy has to wait for it
    hasWaited_ = false;
    // While the copy waits to replace made, the source must still refuse a write lock. The cursor
    // on made is closed last, because that lets the copy go on and release the source.
    WhenSomebodyWaits([&] {
      purse.Open();
      EXPECT_FALSE(purse.LockTable(TKRVTableLockType::Write, kOneTry));
      purse.Close();
      made.Close();
    });
    copy();
    EXPECT_TRUE(hasWaited_);
    EXPECT_EQ(me_.Ask("SELECT money FROM made"), "10 ");
  }
}

// An imported table has no half of a transaction.
TEST_P(SeparateConnections, NobodyChangesATableThatIsImported) {
  TKRVTable purse, copy;
  purse.SetDatabaseName("me");
  purse.SetTableName("purse");
  copy.SetDatabaseName("me");
  copy.SetTableName("copy");
  TKRVQuery live;
  live.SetDatabaseName("me");
  live.SetSQL("SELECT * FROM purse");
  live.RequestLive = true;
  int asked = 0;
  copy.OnImportProgress = [&](auto&, int, bool&) {
    ++asked;
    InOtherThread([&] {
      TKRVLocalCursor changed(*other_.Database.Handle(), "purse");
      changed.Open();
      // With a single try the lock is refused at once. Waiting for it could hold up the import
      // that has to end first.
      EXPECT_FALSE(changed.LockTable(TKRVTableLockType::Write, kOneTry));
    });
  };
  for (TKRVDataSet* const source :
       {static_cast<TKRVDataSet*>(&purse), static_cast<TKRVDataSet*>(&live)}) {
    source->Open();
    source->ReadOnly = true;  // as of a connection that only reads
    std::string log;
    EXPECT_TRUE(copy.ImportTable(*source, log)) << log;
    source->Close();
  }
  EXPECT_GE(asked, 2);
}

}  // namespace
}  // namespace krv
