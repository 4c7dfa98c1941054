// Rows and transactions that threads share, each with a connection of its own.

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <latch>
#include <thread>

#include "cursor.h"
#include "retry.h"
#include "table.h"
#include "test_connections.h"

namespace krv {
namespace {

// Checks who waits for whom when several connections, mostly in threads of their own, use the same
// tables, and that waits which could never end are given up with an error. The suite runs with
// false and true as its parameter, and some tests skip the value for which their situation doesn't
// arise. A typical test lets one side hold a lock, an edit or a transaction, and learns through
// the SleepBetweenTries hook or hasWaited_ that the other side is waiting. It then lets go or
// provokes a deadlock, and finally compares the stored values, which start as 10 in purse and 0 in
// safe.
INSTANTIATE_TEST_SUITE_P(MultiUser, SeparateConnections, testing::Bool());

TEST_P(SeparateConnections, ATransactionThatNeverEndsIsNamed) {
  if (GetParam()) GTEST_SKIP() << "others change other tables";
  // The transaction has to belong to another thread. One of this thread's own would lead to a
  // different message, which AThreadIsToldThatItWaitsForItself checks.
  InOtherThread([&] {
    other_.Database.StartTransaction();
    other_.Run("UPDATE purse SET money = 0");
  });
  // Without real pauses the tries are used up at once, and the test needn't last as long as the
  // limit.
  SleepBetweenTries = [](auto) {};
  for (const char* sql : {"INSERT INTO safe VALUES (1)", "UPDATE safe SET money = 1"}) {
    // It begins empty for each statement, so one that doesn't throw fails the check below.
    std::string message;
    try {
      me_.Run(sql);
    } catch (const std::exception& error) {
      message = error.what();
    }
    EXPECT_NE(message.find("in a transaction for too long"), std::string::npos) << message;
  }
  // The real pause returns before the rollback, which may have to wait itself.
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
  // With one try, the lock is either free now or the test ends here.
  ASSERT_TRUE(purse.LockTable(TKRVTableLockType::Read, kOneTry));
  // Goes back to the start each time, so that it reads the first record again from the table and
  // not a value left in the buffer.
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
  // The rollback has either begun to wait or, wrongly, finished; the loop ends in both cases. The
  // value must still be the one seen under the same lock, whichever that was.
  EXPECT_EQ(money(), seen);
  // This must come before the join, since the rollback can't finish while the lock is held.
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
  // The Post happens just when the UPDATE below has found the record taken and waits.
  WhenSomebodyWaits([&] { purse.Post(); });
  me_.Run("UPDATE purse SET money = money + 1");
  EXPECT_TRUE(hasWaited_);
  // The edit stores 20 and the statement then adds 1. If it had worked on the old value, there
  // would be 11, or 20 if the edit had overwritten it.
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "21 ");
}

// The edit can only be stored when the transaction ends, and the transaction needs the record: a
// deadlock.
TEST_P(SeparateConnections, ATransactionIsToldAtOnceThatAnEditorWaitsForIt) {
  // The first latch makes sure that the record is being edited before the transaction starts, the
  // second that the transaction has changed the table before the editor posts.
  std::latch isEdited(1), hasChanged(1);
  std::jthread editor([&] {
    TKRVTable purse;
    purse.SetDatabaseName("other");
    purse.SetTableName("purse");
    purse.Open();
    purse.Edit();
    purse.FieldByName("money").SetAsInteger(20);
    isEdited.count_down();
    hasChanged.wait();
    EXPECT_NO_THROW(purse.Post());
  });
  isEdited.wait();
  me_.Database.StartTransaction();
  me_.Run("INSERT INTO purse VALUES (1)");
  hasChanged.count_down();
  const auto start = std::chrono::steady_clock::now();
  EXPECT_THROW(me_.Run("UPDATE purse SET money = money + 1"), EDatabaseError);
  // The error has to come from recognizing the deadlock. Waiting until the patience with an editor
  // runs out would take longer than this.
  EXPECT_LT(std::chrono::steady_clock::now() - start, kLongestWaitForEditor / 2);
  me_.Database.Commit();
  editor.join();
  // The inserted 1 wasn't raised to 2, so the refused UPDATE left nothing behind, while the
  // editor's 20 was stored after the commit.
  EXPECT_EQ(me_.Ask("SELECT money FROM purse ORDER BY money"), "1 20 ");
}

// While a filter's handler runs, other threads open and close databases, change tables and wait for
// one another.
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
    // The filter is still reading purse here, so a change to it has to fail instead of waiting for
    // the handler that makes it.
    EXPECT_THROW(other_.Run("UPDATE purse SET money = 0"), std::exception);
    accept = true;
  });
  purse.SetFiltered(true);
  EXPECT_EQ(purse.FieldByName("money").AsInteger(), 10);
  // The handler may run more than once and adds 1 to safe each time, so the test excludes the old
  // value and doesn't expect a certain new one.
  EXPECT_NE(seen, "0 ");
}

// The writer, who has waited longer, waits for this very handler.
TEST_P(SeparateConnections, AHandlerSearchesBesideAWaitingWriterByAnyConnection) {
  if (GetParam()) GTEST_SKIP() << "it waits for the writer, but not for long";
  std::atomic<int> waits = 0;
  // The hook runs in whichever thread waits. Pauses of the test's own thread are counted, and
  // those of others show that the writer is waiting.
  SleepBetweenTries = [&, mine = std::this_thread::get_id()](auto pause) {
    if (std::this_thread::get_id() == mine)
      ++waits;
    else
      hasWaited_ = true;
    sleep_(pause);
  };
  const auto search = [](const User& user) {
    TKRVTable purse;
    purse.SetDatabaseName(user.Database.DatabaseName());
    purse.SetTableName("purse");
    purse.SetFilter("money > 0");
    purse.SetFiltered(true);
    purse.Open();
    // Finding 10 also shows that the writer, who wants to store 20, hasn't got through.
    EXPECT_TRUE(purse.Locate("money", {TKRVVariant(10)}));
  };
  User writer("writer", file_);
  TKRVTable purse;
  purse.SetDatabaseName("me");
  purse.SetTableName("purse");
  purse.Open();
  // Declared after the writer and the table, it is destroyed and thus joined before them, once the
  // filter has stopped reading.
  std::jthread writing;
  purse.SetOnFilterRecord([&](TDataSet&, bool& accept) {
    accept = true;
    // The handler can be called again, but one writer is enough, and assigning a second thread
    // would first join the one that waits for this handler.
    if (writing.joinable()) return;
    writing = std::jthread([&] { writer.Run("UPDATE purse SET money = 20"); });
    while (!hasWaited_) std::this_thread::yield();
    InOtherThread([&] { search(other_); });  // its end wakes the writer
    // Gives the writer, woken by the end of that search, time to try again and go back to waiting.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    // Earlier pauses of this thread don't matter; from here on its search must not pause even
    // once.
    waits = 0;
    search(other_);
    EXPECT_EQ(waits, 0);
  });
  purse.SetFiltered(true);
}

// The connections of an exclusive program treat each other like those of a single user.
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
  // Each of the two connections adds 1 by a script and 1 by an edit: 10 + 2 * 2 = 14.
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "14 ");
}

// A thread may have two connections, as for a logger, and would wait for its own transaction.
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
  // The refused statement wanted 2, so the 1 shows that it stored nothing.
  EXPECT_EQ(other_.Ask("SELECT money FROM purse"), "1 ");
}

TEST_P(SeparateConnections, ATransactionThatAnotherThreadEndsIsWaitedFor) {
  me_.Database.StartTransaction();
  me_.Run("UPDATE purse SET money = 1");
  std::jthread heir;
  SleepBetweenTries = [&](std::chrono::microseconds pause) {
    // The exchange lets the first pause alone start the heir, even if the heir comes to wait here
    // as well.
    if (!hasWaited_.exchange(true))
      heir = std::jthread([&] {
        // By working through me_ the heir takes over the transaction that this thread began. From
        // then on this thread waits for somebody else, and the shorter limit for oneself no longer
        // applies.
        me_.Run("UPDATE purse SET money = money + 1");
        std::this_thread::sleep_for(std::chrono::milliseconds(2500));  // longer than for oneself
        me_.Database.Commit();
      });
    sleep_(pause);
  };
  other_.Run("UPDATE purse SET money = money + 1");
  heir.join();
  // The owner stores 1, the heir makes it 2, and the waiting statement adds its 1 after the
  // commit: 3.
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
  // This shows the uncommitted 1, as it goes through the connection that has the transaction.
  // Reading must not make this thread its owner.
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "1 ");
  hasRead = true;
  // If the thread counted as the owner, this would be refused after the limit for oneself. It has
  // to outlast the 2500 ms and then turn 1 into 2.
  other_.Run("UPDATE purse SET money = money + 1");
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "2 ");
}

// The commit waits for the reader, whose handler waits for the commit: a deadlock.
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
    // Later calls return at once, so the deadlock is set up a single time.
    if (isInHandler.exchange(true)) return;
    while (!hasWaited_) std::this_thread::yield();
    try {
      // It writes to another table than the transaction did, but the commit is already waiting for
      // this reader, so one of the two has to give way.
      me_.Run("UPDATE safe SET money = 1");
    } catch (const std::exception& error) {
      message = error.what();
    }
  });
  const auto start = std::chrono::steady_clock::now();
  purse.SetFiltered(true);
  owner.join();
  EXPECT_NE(message.find("wait for each other"), std::string::npos) << message;
  // Measured after the join, this covers the handler's refusal and also the commit that could then
  // go on.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
}

TEST_P(SeparateConnections, AnEditWaitsForATransactionAsStatementsDo) {
  if (!GetParam()) GTEST_SKIP() << "only Post waits";
  InOtherThread([&] {
    other_.Database.StartTransaction();
    other_.Run("UPDATE purse SET money = 0");
  });
  TKRVTable purse;
  purse.SetDatabaseName("me");
  purse.SetTableName("purse");
  purse.Open();
  std::atomic<int64_t> waited = 0;
  // Adds up the pauses asked for without sleeping, so a long wait passes in a moment. The
  // transaction ends once the sum exceeds twice the limit for an editor, which shows that Edit
  // waits for a transaction longer than that.
  SleepBetweenTries = [&](std::chrono::microseconds pause) {
    waited += pause.count();
    // The rollback may pause through this same hook, and the exchange keeps it from starting
    // another one.
    if (std::chrono::microseconds(waited) > 2 * kLongestWaitForEditor && !hasWaited_.exchange(true))
      InOtherThread([&] { other_.Database.Rollback(); });
  };
  purse.Edit();
  EXPECT_TRUE(hasWaited_);
}

TEST_P(SeparateConnections, ATransactionThatEndsWithItsConnectionTakesNothingAlong) {
  InOtherThread([&] {
    other_.Database.StartTransaction();
    other_.Run("UPDATE purse SET money = 0");
  });
  TKRVLocalCursor purse(*me_.Database.Handle(), "purse");
  purse.Open();
  // This read lock holds up the closing connection, which has to take back its change to purse
  // first.
  ASSERT_TRUE(purse.LockTable(TKRVTableLockType::Read, kOneTry));
  NoteWaiting();
  std::atomic<bool> isClosed = false, isStored = false;
  std::jthread closing([&] {
    other_.Database.Close();
    isClosed = true;
  });
  while (!hasWaited_ && !isClosed) std::this_thread::yield();
  // Reset so that the next loop can look for a wait after the third connection has started.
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
  // The 5 was inserted while the other connection was closing, and must survive the rollback of
  // that connection's transaction.
  EXPECT_EQ(me_.Ask("SELECT money FROM safe"), "0 5 ");
}

// Each of two readers has a table in one file, and wants one in the other; a writer waits in each
// file. New readers let writers go first. These two must not, or there would be a deadlock.
TEST_P(SeparateConnections, ReadersOfTwoFilesArentHeldUpByWriters) {
  if (!GetParam()) GTEST_SKIP() << "two threads don't change one file";
  const std::string secondFile = file_ + ".second";
  {
    // The connections and cursors live in this block, so that they have let go of the second file
    // before it is removed.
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
      // Being thread_local, it counts a thread once however often it pauses, so a count of 2 means
      // two different threads.
      thread_local bool isCounted = false;
      if (!std::exchange(isCounted, true)) ++waiting;
      sleep_(pause);
    };
    // This thread holds purse and the other one bank. Both ask for the second table when a writer
    // waits in each file.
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
    // Had the readers queued behind the writers, nobody could go on: each writer waits for a lock
    // that a reader keeps until it has its second table.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    end(bank);
    end(purse);
    for (std::jthread* thread : {&other, &first, &second}) thread->join();
    // Both writers stored their 1 after the readers let go, and each answer ends with a space.
    EXPECT_EQ(me_.Ask("SELECT money FROM purse") + mine.Ask("SELECT money FROM bank"), "1 1 ");
  }
  std::filesystem::remove(secondFile);
}

// Statements of a script that follow each other share the locks of a file. One that works elsewhere
// for long doesn't keep them.
TEST_P(SeparateConnections, AScriptLetsOthersReadWhatItNoLongerNeeds) {
  std::string rows =
      "CREATE TABLE MEMORY notes (note VARCHAR(20)); INSERT INTO MEMORY notes VALUES ('a note');";
  // Each pass doubles the rows, so there are 2^17 = 131,072 in the end, enough to keep the second
  // statement busy for a while.
  for (int i = 0; i < 17; ++i) rows += "INSERT INTO MEMORY notes SELECT note FROM MEMORY notes;";
  me_.Run(rows);
  for (const bool isLive : {false, true}) {
    // The rounds store different values, so a look that still finds the 11 of the first isn't
    // counted in the second.
    const std::string money = isLive ? "12" : "11";
    std::atomic<bool> isDone = false;
    int looks = 0;  // since the first statement
    std::jthread other([&] {
      while (!isDone) looks += other_.Ask("SELECT money FROM purse") == money + " ";
    });
    TKRVQuery script;
    script.SetDatabaseName("me");
    script.RequestLive = isLive;
    // UPPER makes 'A NOTE', in which a T follows an A, so every row matches and has to be sorted.
    script.SetSQL("UPDATE purse SET money = " + money +
                  "; SELECT note FROM MEMORY notes WHERE UPPER(note) LIKE '%A%T%' ORDER BY note");
    script.Open();
    isDone = true;
    other.join();
    // A single look could fall between the end of the script and isDone. More than one shows that
    // purse was readable while the SELECT still ran.
    EXPECT_GT(looks, 1) << isLive;
  }
  me_.Run("DROP TABLE MEMORY notes");
}

// The transaction's owner would wait for the connection, and its holder for the end of the
// transaction: a deadlock.
TEST_P(SeparateConnections, ATransactionThatNeedsABusyConnectionIsNotWaitedFor) {
  std::string message;
  std::atomic<bool> hasChanged = false;
  std::jthread owner([&] {
    me_.Database.StartTransaction();
    me_.Run("UPDATE purse SET money = 1");
    hasChanged = true;
    while (!hasWaited_) std::this_thread::yield();
    // The connection is busy with the UPDATE that waits for this very transaction, so the answer
    // comes after that statement has given up.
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
  // The owner's 1 was committed, and the statement that gave up didn't store its 2.
  EXPECT_EQ(me_.Ask("SELECT money FROM purse"), "1 ");
}

TEST_P(SeparateConnections, AQueryIsStillTrueWhenItsRowsAreInserted) {
  constexpr int kTimes = 40;
  me_.Run("CREATE TABLE bills (number INTEGER PRIMARY KEY); INSERT INTO bills VALUES (0)");
  const auto work = [](User& user) {
    for (int i = 0; i < kTimes; ++i) {
      // Both forms read the highest number and insert the next one. If another connection could
      // insert in between, the number would be taken and the primary key would refuse it.
      user.Run(i % 2 ? "INSERT INTO bills SELECT MAX(number) + 1 FROM bills"
                     : "INSERT INTO bills VALUES ((SELECT MAX(number) + 1 FROM bills))");
      const std::string money = std::to_string(i);
      // Both connections try the same values, so the second to come must see the row of the first.
      // The value 0 is in safe from the start.
      user.Run("INSERT INTO safe SELECT " + money +
               " FROM purse WHERE NOT EXISTS (SELECT * FROM safe WHERE money = " + money + ")");
    }
  };
  std::jthread thread([&] { InOtherThread([&] { work(other_); }); });
  work(me_);
  thread.join();
  // Two connections with 40 inserts each, counted up from 0, end at 80 without a gap.
  EXPECT_EQ(me_.Ask("SELECT MAX(number) FROM bills"), std::to_string(2 * kTimes) + " ");
  // The values 0 to 39 are there once each, which makes 40 rows.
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
  // The filter isn't switched on. FindFirst uses it all the same, while the table goes on showing
  // its other records.
  table.SetFilter("id = 2");
  int found = 0;
  // Makes at least 2000 tries and goes on until there are 20 finds, but stops at 100,000 on a
  // machine where the threads seldom meet.
  for (int i = 0; i < 2000 || (found < 20 && i < 100000); ++i) {
    // Finding nothing is normal, as the record comes and goes.
    if (!(i % 2 ? table.FindFirst() : table.Locate("id", {2}))) continue;
    ++found;
    // The record may be deleted right after it was found, yet its own value must be shown and not
    // the 1 or 3 of another.
    ASSERT_EQ(table.FieldByName("id").AsInteger(), 2);
  }
  isDone = true;
  thread.join();
  EXPECT_GT(found, 0);
}

}  // namespace
}  // namespace krv
